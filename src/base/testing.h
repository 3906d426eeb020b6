#pragma once

#include <filesystem>
#include <functional>
#include <memory>
#include <string>
#include <vector>

// What tests of all rooms need.
namespace pelisto::inline base::testing {

// An empty folder of its own for a test, removed with all that is in it.
class TestFolder {
public:
    TestFolder();
    TestFolder(const TestFolder&) = delete;
    TestFolder& operator=(const TestFolder&) = delete;
    ~TestFolder();

    const std::filesystem::path& path() const { return path_; }
    std::filesystem::path operator/(std::string_view name) const { return path_ / name; }

    // Names of all that is in it, sorted.
    std::vector<std::string> names() const;

private:
    std::filesystem::path path_;
};

// While it lives, nothing can be created, renamed or removed in the folder; its files can still be read.
class UnwritableFolder {
public:
    explicit UnwritableFolder(std::filesystem::path path);
    UnwritableFolder(const UnwritableFolder&) = delete;
    UnwritableFolder& operator=(const UnwritableFolder&) = delete;
    ~UnwritableFolder();

private:
    std::filesystem::path path_;
};

// While it lives, no file of this process can grow, as on a full disk.
class FullDisk {
public:
    FullDisk();
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;
    ~FullDisk();

private:
    unsigned long limit_;
};

// While it lives, each file that is to be put on the disk is first asked for, from any thread: whether the
// disk fails then.
class FailingDisk {
public:
    explicit FailingDisk(std::function<bool()> fails);
    FailingDisk(const FailingDisk&) = delete;
    FailingDisk& operator=(const FailingDisk&) = delete;
    ~FailingDisk();
};

// Collects the lines of the log, of all levels, in place of standard error.
class LogCapture {
public:
    LogCapture();
    LogCapture(const LogCapture&) = delete;
    LogCapture& operator=(const LogCapture&) = delete;
    ~LogCapture();

    std::vector<std::string> lines() const;
    bool contains(std::string_view text) const;

private:
    struct State;
    std::shared_ptr<State> state_;
};

}  // namespace pelisto::inline base::testing
