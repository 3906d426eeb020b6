/*
 * Starts a keyring daemon on a private session bus and steers it through shell commands, D-Bus
 * messages and signals. The constructor asks the bus for the daemon's process number, which the
 * signals need. Files in the bus folder link the prompter service to the tests: it writes
 * "windows" and reads "doomed".
 */
#include "platform/keyring_testing.h"

#include "base/file.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>

#include <gtest/gtest.h>

namespace pelisto::platform::testing {
namespace {

// The service stands in for the program that asks for the password.
constexpr const char* kUnlock = R"(
    cat >services/org.gnome.keyring.SystemPrompter.service <<'END'
[D-BUS Service]
Name=org.gnome.keyring.SystemPrompter
Exec=/bin/sh -c "echo >>windows; kill -9 $(cat doomed); exit 1"
END
    printf password | gnome-keyring-daemon --unlock --components=secrets >/dev/null
    gdbus wait --session --timeout 60 org.freedesktop.secrets)";

constexpr const char* kLock =
    "dbus-send --session --print-reply --dest=org.freedesktop.secrets /org/freedesktop/secrets "
    "org.freedesktop.Secret.Service.Lock array:objpath:/org/freedesktop/secrets/collection/login >/dev/null";

constexpr const char* kProcess =
    "dbus-send --session --print-reply=literal --dest=org.freedesktop.DBus / "
    "org.freedesktop.DBus.GetConnectionUnixProcessID string:org.freedesktop.secrets";

}  // namespace

TestKeyring::TestKeyring() : bus_(kUnlock) {
    std::FILE* answer = ::popen(kProcess, "re");
    EXPECT_EQ(std::fscanf(answer, " uint32 %d", &process_), 1);
    ::pclose(answer);
}

// It would outlive its bus for a moment, and write into the folder that is being removed.
TestKeyring::~TestKeyring() {
    // Signal to process 0 would reach the whole process group of the test, so a number that was
    // never read is skipped.
    if (process_ != 0) ::kill(process_, SIGKILL);
}

void TestKeyring::lock() {
    EXPECT_EQ(std::system(kLock), 0);
}

int TestKeyring::windows() const {
    // Each prompt appends one bare newline, so the size is the count: three prompts make 3 bytes.
    // No file yet means 0.
    return static_cast<int>(read_file(bus_.folder() / "windows", 1000).value_or("").size());
}

void TestKeyring::end_when_it_asks() {
    // The prompter reads this file when it starts, so the daemon lives on until the next prompt.
    EXPECT_TRUE(replace_file(bus_.folder() / "doomed", std::to_string(process_)));
}

void TestKeyring::fall_silent() {
    EXPECT_EQ(::kill(process_, SIGSTOP), 0);
}

}  // namespace pelisto::platform::testing
