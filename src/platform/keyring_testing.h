#pragma once

#include "platform/session_bus_testing.h"

#include <sys/types.h>

namespace pelisto::platform::testing {

// A keyring of its own for a test, unlocked and empty, on a session bus of its own.
class TestKeyring {
public:
    TestKeyring();
    TestKeyring(const TestKeyring&) = delete;
    TestKeyring& operator=(const TestKeyring&) = delete;
    ~TestKeyring();

    // As when the person locks it. They close each window that asks them to open it again.
    void lock();
    int windows() const;  // that they have closed

    // It ends with the next such window still open.
    void end_when_it_asks();

    // Where it keeps everything.
    std::filesystem::path folder() const { return bus_.folder() / ".local/share/keyrings"; }

    // It answers nobody any more.
    void fall_silent();

private:
    TestBus bus_;
    pid_t process_ = 0;
};

}  // namespace pelisto::platform::testing
