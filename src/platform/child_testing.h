#pragma once

#include <algorithm>
#include <string>
#include <utility>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

namespace pelisto::platform::testing {

// A pipe with a name, by which a process tells that it lives: it ends with the last process that writes.
class LifeLine {
public:
    explicit LifeLine(std::string path) : path_(std::move(path)) {
        EXPECT_EQ(::mkfifo(path_.c_str(), 0600), 0);
    }
    ~LifeLine() { close(); }

    const std::string& path() const { return path_; }

    // What the process has written, or nothing once it has ended. Waits for the process at the first call,
    // and for the next one after an end.
    std::string read() {
        if (descriptor_ < 0) descriptor_ = ::open(path_.c_str(), O_RDONLY);
        char text[100];
        const ssize_t size = ::read(descriptor_, text, sizeof text);
        if (size <= 0) close();
        return {text, static_cast<std::size_t>(std::max<ssize_t>(size, 0))};
    }

private:
    void close() {
        if (descriptor_ >= 0) ::close(std::exchange(descriptor_, -1));
    }

    std::string path_;
    int descriptor_ = -1;
};

}  // namespace pelisto::platform::testing
