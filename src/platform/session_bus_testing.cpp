/*
 * Gives a test a private D-Bus session and lets it play a service there. The TestBus constructor
 * writes a configuration and a named pipe into its folder, starts the script there and blocks
 * until the script sends the bus address through the pipe. It then puts that address into this
 * process's environment. So a TestBus has to exist before a TestService, whose constructor
 * connects at once.
 */
#include "platform/session_bus_testing.h"

#include "base/file.h"

#include <array>
#include <cstdlib>
#include <string>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/stat.h>
#include <systemd/sd-bus.h>
#include <unistd.h>

namespace pelisto::platform::testing {
namespace {

// The bus makes its socket inside the folder. It starts services from the folder's own list alone,
// so nothing installed on the machine appears on it unasked.
std::string configuration(const std::string& folder) {
    return "<busconfig><type>session</type><listen>unix:dir=" + folder + "</listen><servicedir>" + folder +
           R"(/services</servicedir><policy context="default"><allow own="*"/><allow eavesdrop="true"/>)"
           R"(<allow send_destination="*" eavesdrop="true"/></policy></busconfig>)";
}

// Says where the bus is once the first commands are done, and lives until its input ends. What the bus says
// of its own limits is for nobody.
constexpr const char* kSession =
    R"(exec 2>/dev/null env -i PATH="$PATH" HOME="$PWD" XDG_RUNTIME_DIR="$PWD" FIRST="$FIRST" \
    dbus-run-session --config-file=bus.conf -- sh -c '
        eval "$FIRST"
        echo "$DBUS_SESSION_BUS_ADDRESS" >address
        exec cat')";

// A text that somebody writes into a pipe with a name. Empty if that takes too long.
std::string wait_for_line(int pipe) {
    pollfd event{.fd = pipe, .events = POLLIN, .revents = 0};
    ::poll(&event, 1, 60'000);
    std::array<char, 1000> text{};
    const ssize_t size = ::read(pipe, text.data(), text.size());
    // The last byte is the newline of echo: "abc" arrives as 4 bytes and gives 3 characters. The
    // end of input (0) and an error (-1) are both raised to 1 and so give the empty text.
    return {text.data(), static_cast<std::size_t>(std::max<ssize_t>(size, 1)) - 1};
}

constexpr BusMethod bus_method(const char* name) {
    return {"org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", name};
}

async::Task<> expect_answer(SessionBus& bus, BusMessage question) {
    const auto answer = co_await bus.ask(std::move(question));
    EXPECT_TRUE(answer);
}

}  // namespace

TestBus::TestBus(const char* first) {
    EXPECT_TRUE(make_folder(folder_ / "services"));
    EXPECT_TRUE(replace_file(folder_ / "bus.conf", configuration(folder_.path())));
    const std::string address = folder_ / "address";
    EXPECT_EQ(::mkfifo(address.c_str(), 0600), 0);
    // Without O_NONBLOCK this would wait for a writer, and there is none before the script runs.
    // It also makes the read after a timeout return at once.
    const int reader = ::open(address.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    ::setenv("FIRST", first, 1);
    // We hold the writing end of the script's input, on which its cat waits. The "e" keeps that
    // end from programs this process starts later, which would otherwise keep the bus alive.
    session_ = ::popen(("cd '" + folder_.path().string() + "' && " + kSession).c_str(), "we");
    ::unsetenv("FIRST");
    const std::string bus = wait_for_line(reader);
    ::close(reader);
    EXPECT_NE(bus, "") << "no session bus has started";
    ::setenv("DBUS_SESSION_BUS_ADDRESS", bus.c_str(), 1);
}

// Closing the pipe ends the cat and with it the session, and pclose waits for that. The
// environment variable keeps the old address.
TestBus::~TestBus() {
    ::pclose(session_);
}

// sd-bus keeps the pointers to members and self, so both have to outlive this service.
TestService::TestService(const char* path, const char* interface, const sd_bus_vtable* members, void* self)
    : bus_(SessionBus::open().value()) {
    sd_bus_slot* slot = nullptr;
    EXPECT_GE(sd_bus_add_object_vtable(bus_.handle(), &slot, path, interface, members, self), 0);
    object_.reset(slot);
}

// The name is a copy held by the coroutine, so the caller's string may be gone by the time the
// task runs.
async::Task<> TestService::appear(std::string name) {
    BusMessage question = bus_.call(bus_method("RequestName"));
    sd_bus_message_append(question.get(), "su", name.c_str(), 0);
    co_await expect_answer(bus_, std::move(question));
}

async::Task<> TestService::vanish(std::string name) {
    BusMessage question = bus_.call(bus_method("ReleaseName"));
    sd_bus_message_append(question.get(), "s", name.c_str());
    co_await expect_answer(bus_, std::move(question));
}

}  // namespace pelisto::platform::testing
