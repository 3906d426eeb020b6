#pragma once

#include "base/testing.h"
#include "platform/session_bus.h"

#include <cstdio>
#include <filesystem>
#include <string>

struct sd_bus_vtable;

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

    const std::filesystem::path& folder() const { return folder_.path(); }

private:
    pelisto::testing::TestFolder folder_;
    std::FILE* session_;  // ends when this is closed, or with our process
};

// A program on that bus, played by a test.
class TestService {
public:
    // What can be called there gets `self`.
    TestService(const char* path, const char* interface, const sd_bus_vtable* members, void* self);

    // Others find it by its name from now on, or no longer.
    async::Task<> appear(std::string name);
    async::Task<> vanish(std::string name);

    SessionBus& bus() { return bus_; }

private:
    SessionBus bus_;
    BusSlot object_;
};

}  // namespace pelisto::platform::testing
