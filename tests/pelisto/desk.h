#pragma once

#include "async/line_stream.h"
#include "async/task.h"
#include "base/json.h"
#include "base/testing.h"
#include "platform/child.h"

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace pelisto::testing {

// Empty where there is no such text.
std::string text(const json::Value& document, std::string_view key);

// A pipe with a name, to read what other programs write.
async::LineStream open_pipe(const std::filesystem::path& path);

// A program that runs, and what it prints.
struct Program {
    platform::Child process;
    async::LineStream output;

    async::Task<std::string> line();
    async::Task<> line_with(std::string text);
};

// Pelisto on the desk of a person, in a folder of its own.
class Desk {
public:
    // `program` is the edition that is installed there, `cloud` the host of the small one.
    Desk(const std::filesystem::path& program, const std::string& cloud);

    Program start(std::vector<std::string> arguments) { return start("exec", std::move(arguments)); }

    // All that it prints, then its exit status.
    async::Task<std::string> run(std::vector<std::string> arguments, std::string how = "echo_status");

    // The same for a command of the shell, which finds this edition as "$pelisto".
    async::Task<std::string> shell(std::string command);

    // The state document once it is so, from whichever daemon answers.
    async::Task<json::Value> state(std::function<bool(const json::Value&)> holds);
    // Once it has that status. Any status without a name.
    async::Task<json::Value> state(const std::string& status);

    // Whoever serves the local channel.
    void signal_daemon(int signal) const;

    const TestFolder& folder() const { return folder_; }

private:
    Program start(const std::string& how, std::vector<std::string> arguments);
    async::Task<std::string> all_of(Program program);

    TestFolder folder_;
    std::string program_ = folder_ / "installed/pelisto";
    std::string environment_;
    int programs_ = 0;

public:
    const std::string data = folder_ / "data";
    const std::string socket = folder_ / "run/pelisto.sock";
};

}  // namespace pelisto::testing
