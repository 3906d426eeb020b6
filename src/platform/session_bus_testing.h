#pragma once

#include "base/testing.h"

#include <cstdio>

namespace pelisto::platform::testing {

// A session bus of its own for a test, with nobody on it: from now on this process finds no other.
class TestBus {
public:
    // First runs a piece of shell on it, in an empty folder, and whatever that starts lives as long as the
    // bus.
    explicit TestBus(const char* first = "");
    TestBus(const TestBus&) = delete;
    TestBus& operator=(const TestBus&) = delete;
    ~TestBus();

private:
    pelisto::testing::TestFolder folder_;
    std::FILE* session_;  // ends when this is closed, or with our process
};

}  // namespace pelisto::platform::testing
