#pragma once

#include "platform/session_bus_testing.h"

namespace pelisto::platform::testing {

// A keyring of its own for a test, unlocked and empty, on a session bus of its own: from now on this process
// finds no other.
class TestKeyring {
public:
    TestKeyring();
    TestKeyring(const TestKeyring&) = delete;
    TestKeyring& operator=(const TestKeyring&) = delete;
    ~TestKeyring();

    // As when the person locks it. They close each window that asks them to open it again.
    void lock();
    int windows() const;  // that they have closed

    // It answers nobody any more.
    void fall_silent();

private:
    TestBus bus_;
    int silent_ = 0;  // the process that answers nobody
};

}  // namespace pelisto::platform::testing
