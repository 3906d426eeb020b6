/*
 * Runs a keyring daemon for tests through shell commands: one starts it unlocked, the other asks
 * it to lock its login collection.
 */
#include "platform/vault_testing.h"

#include <cstdlib>

#include <gtest/gtest.h>

namespace pelisto::platform::testing {
namespace {

// The wait, of up to 60 seconds, keeps a test from calling before the service is on the bus.
constexpr const char* kUnlock = R"(
    printf password | gnome-keyring-daemon --unlock --components=secrets >/dev/null
    gdbus wait --session --timeout 60 org.freedesktop.secrets)";

// With --print-reply the command waits for the service's answer before it ends.
constexpr const char* kLock =
    "dbus-send --session --print-reply --dest=org.freedesktop.secrets /org/freedesktop/secrets "
    "org.freedesktop.Secret.Service.Lock array:objpath:/org/freedesktop/secrets/collection/login >/dev/null";

}  // namespace

TestKeyring::TestKeyring() : bus_(kUnlock) {}

void TestKeyring::lock() {
    EXPECT_EQ(std::system(kLock), 0);
}

}  // namespace pelisto::platform::testing
