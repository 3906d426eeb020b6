#pragma once

#include "platform/session_bus_testing.h"

namespace pelisto::platform::testing {

// A keyring of its own for a test, unlocked and empty, on a session bus of its own.
class TestKeyring {
public:
    TestKeyring();

    // As when the person locks it, and nobody is there to open it again.
    void lock();

private:
    TestBus bus_;
};

}  // namespace pelisto::platform::testing
