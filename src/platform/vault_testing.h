#pragma once

#include "base/testing.h"

#include <cstdio>

namespace pelisto::platform::testing {

// A keyring of its own for a test, unlocked and empty, on a session bus of its own: from now on this process
// finds no other.
class TestKeyring {
public:
    TestKeyring();
    TestKeyring(const TestKeyring&) = delete;
    TestKeyring& operator=(const TestKeyring&) = delete;
    ~TestKeyring();

    // As when the person locks it, and nobody is there to open it again.
    void lock();

private:
    pelisto::testing::TestFolder folder_;
    std::FILE* session_;  // ends when this is closed, or with our process
};

}  // namespace pelisto::platform::testing
