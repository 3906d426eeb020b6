#include "platform/keyring_testing.h"

#include "base/file.h"

#include <array>
#include <csignal>
#include <cstdlib>
#include <string>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

namespace pelisto::platform::testing {
namespace {

// Says where the bus is once the keyring is open, and lives until its input ends.
constexpr const char* kSession = R"(exec env -i PATH="$PATH" HOME="$PWD" XDG_RUNTIME_DIR="$PWD" \
    dbus-run-session -- sh -c '
        printf password | gnome-keyring-daemon --unlock --components=secrets >/dev/null
        gdbus wait --session --timeout 60 org.freedesktop.secrets
        echo "$DBUS_SESSION_BUS_ADDRESS" >address
        exec cat')";

// In place of the program that asks for the password.
constexpr const char* kWindow = R"([D-BUS Service]
Name=org.gnome.keyring.SystemPrompter
Exec=/bin/sh -c "echo >>windows; exit 1"
)";

constexpr const char* kLock =
    "dbus-send --session --print-reply --dest=org.freedesktop.secrets /org/freedesktop/secrets "
    "org.freedesktop.Secret.Service.Lock array:objpath:/org/freedesktop/secrets/collection/login >/dev/null";

constexpr const char* kProcess =
    "dbus-send --session --print-reply=literal --dest=org.freedesktop.DBus / "
    "org.freedesktop.DBus.GetConnectionUnixProcessID string:org.freedesktop.secrets";

// A text that somebody writes into a pipe with a name. Empty if that takes too long.
std::string wait_for_line(int pipe) {
    pollfd event{.fd = pipe, .events = POLLIN, .revents = 0};
    ::poll(&event, 1, 60'000);
    std::array<char, 1000> text{};
    const ssize_t size = ::read(pipe, text.data(), text.size());
    return {text.data(), static_cast<std::size_t>(std::max<ssize_t>(size, 1)) - 1};
}

}  // namespace

TestKeyring::TestKeyring() {
    const auto services = folder_ / "dbus-1/services";
    std::filesystem::create_directories(services);
    EXPECT_TRUE(create_file(services / "org.gnome.keyring.SystemPrompter.service", kWindow));
    const std::string address = folder_ / "address";
    EXPECT_EQ(::mkfifo(address.c_str(), 0600), 0);
    const int reader = ::open(address.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    session_ = ::popen(("cd '" + folder_.path().string() + "' && " + kSession).c_str(), "we");
    const std::string bus = wait_for_line(reader);
    ::close(reader);
    EXPECT_NE(bus, "") << "no session bus has started";
    ::setenv("DBUS_SESSION_BUS_ADDRESS", bus.c_str(), 1);
}

TestKeyring::~TestKeyring() {
    if (silent_ != 0) ::kill(silent_, SIGKILL);
    ::pclose(session_);
}

void TestKeyring::lock() {
    EXPECT_EQ(std::system(kLock), 0);
}

int TestKeyring::windows() const {
    return static_cast<int>(read_file(folder_ / "windows", 1000).value_or("").size());
}

void TestKeyring::fall_silent() {
    std::FILE* answer = ::popen(kProcess, "re");
    EXPECT_EQ(std::fscanf(answer, " uint32 %d", &silent_), 1);
    ::pclose(answer);
    EXPECT_EQ(::kill(silent_, SIGSTOP), 0);
}

}  // namespace pelisto::platform::testing
