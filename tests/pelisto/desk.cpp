/*
 * Installs a copy of the program in a folder of its own and drives it there as a real process,
 * with an environment that points its socket, settings and cloud at the test. A program that is
 * started writes to a named pipe of its own; `run` and `shell` read that pipe up to the line with
 * the exit status. `state` and `signal_daemon` go through the local socket instead, so they reach
 * whichever process serves it at that moment, even after another one has taken over.
 */
#include "tests/pelisto/desk.h"

#include "async/async.h"
#include "async/stream.h"
#include "base/file.h"
#include "platform/local_socket.h"
#include "tests/cloud/configuration.h"

#include <csignal>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/inotify.h>
#include <sys/socket.h>
#include <sys/stat.h>

namespace pelisto::testing {

using async::Task;

std::string text(const json::Value& document, std::string_view key) {
    const json::Value* value = document.find(key);
    const auto* text = value ? value->as<std::string>() : nullptr;
    return text ? *text : "";
}

// The path must be free, as mkfifo fails on a name that is already there.
async::LineStream open_pipe(const std::filesystem::path& path) {
    EXPECT_EQ(::mkfifo(path.c_str(), 0600), 0);
    // Open for writing, too, so that it doesn't end before a program begins.
    return async::LineStream(async::Stream(::open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC)));
}

Task<std::string> Program::line() {
    const auto line = co_await output.read_line();
    co_return line.value_or("");
}

// Drops lines up to and including the first that contains `text`. The reader holds the pipe open
// for writing as well, so the exit of the program doesn't end the output: if the text doesn't
// come, this goes on waiting.
Task<> Program::line_with(std::string text) {
    std::string next;
    while (!next.contains(text)) next = co_await line();
}

Desk::Desk(const std::filesystem::path& program, const std::string& cloud) {
    // `run` has to be there before a daemon is, because `state` watches it for the socket.
    for (const char* name : {"installed", "bin", "run"}) std::filesystem::create_directory(folder_ / name);
    std::filesystem::copy_file(program, program_);
    EXPECT_TRUE(
        create_file(folder_ / "installed/firebase-web-config.json", small_cloud::web_configuration()));
    EXPECT_TRUE(create_file(folder_ / "installed/google-oauth-client.json",
                            small_cloud::client_configuration(cloud)));

    // In the browser's place: hands the page to the test.
    EXPECT_TRUE(create_file(folder_ / "bin/xdg-open",
                            "#!/bin/sh\necho \"$1\" > '" + (folder_ / "page").string() + "'\n"));
    std::filesystem::permissions(folder_ / "bin/xdg-open", std::filesystem::perms::owner_all);

    // The shell reads this text. Single quotes keep a path with spaces in one piece, while `$PATH`
    // stands outside them to be expanded. `bin` comes first, so its xdg-open is found before one
    // of the system.
    environment_ = "export PATH='" + (folder_ / "bin").string() + "':\"$PATH\" PELISTO_SOCKET='" + socket +
                   "' XDG_CONFIG_HOME='" + (folder_ / "settings").string() +
                   "' FIREBASE_AUTH_EMULATOR_HOST=" + cloud + " FIRESTORE_EMULATOR_HOST=" + cloud + "; ";
}

// `how` names a shell function from the script in `start`, which gets the program and its
// arguments as its own arguments.
Task<std::string> Desk::run(std::vector<std::string> arguments, std::string how) {
    co_return co_await all_of(start(how, std::move(arguments)));
}

Task<std::string> Desk::shell(std::string command) {
    // `start` appends the path of the program to the script, so the command is wrapped in a
    // function that takes this path as its first argument. The status is that of the last command
    // in it.
    co_return co_await all_of(start("shell() { pelisto=$1; " + command + "; echo \"= $?\"; }; shell", {}));
}

// Joins the lines with newlines and stops at the one with the status: a program that prints "a"
// and succeeds gives "a\n= 0", a silent one "= 0". The output must end in a newline, or the status
// sticks to the last line and isn't recognised.
Task<std::string> Desk::all_of(Program program) {
    std::string printed;
    for (;;) {
        const std::string line = co_await program.line();
        if (line.starts_with("Could not chdir to home directory")) continue;  // a shell of who has none
        printed += line;
        if (line.starts_with("= ")) co_return printed;
        printed += '\n';
    }
}

Task<json::Value> Desk::state(const std::string& status) {
    // The lambda copies the status, as it is still called after this function has returned.
    return state([status](const json::Value& document) {
        return status.empty() || text(document, "status") == status;
    });
}

Task<json::Value> Desk::state(std::function<bool(const json::Value&)> holds) {
    // The watch begins before the first attempt to connect, so a socket that appears between a
    // failed attempt and the wait still wakes it.
    async::Stream new_files(::inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    ::inotify_add_watch(new_files.descriptor(), (folder_ / "run").c_str(), IN_CREATE);
    for (;;) {
        auto connection = platform::connect_to_local_socket(socket);
        if (!connection) {
            co_await new_files.readable();
            co_await async::yield();  // there is a socket, or will be at once
            continue;
        }
        async::LineStream lines(std::move(*connection));
        co_await lines.write("{\"op\":\"subscribe\"}\n");
        for (;;) {
            const auto line = co_await lines.read_line();
            // The daemon went away before a document matched; connect again, perhaps to its
            // successor.
            if (!line) break;
            auto document = json::read_text<json::Value>(*line).value();
            if (holds(document)) co_return document;
        }
    }
}

// Asks the kernel which process is at the other end of the socket, so a caller needn't know which
// program serves it. The assertions return before the kill, which with a pid of 0 would hit the
// process group of the test itself.
void Desk::signal_daemon(int signal) const {
    const auto connection = platform::connect_to_local_socket(socket);
    ucred daemon{};
    socklen_t size = sizeof daemon;
    ASSERT_TRUE(connection);
    ASSERT_EQ(::getsockopt(connection->descriptor(), SOL_SOCKET, SO_PEERCRED, &daemon, &size), 0);
    ::kill(daemon.pid, signal);
}

// The pipe is made and opened before the shell starts, since opening it for writing would
// otherwise block until somebody reads. With "exec" the program takes the place of the shell, so
// signals and exit status are its own.
Program Desk::start(const std::string& how, std::vector<std::string> arguments) {
    const std::string pipe = folder_ / ("output" + std::to_string(++programs_));
    async::LineStream output = open_pipe(pipe);
    const std::string script =
        "echo_status() { \"$@\"; echo \"= $?\"; }; full_disk() { \"$@\" >/dev/full; echo \"= $?\"; }; " +
        environment_ + "exec >" + pipe + " 2>&1; " + how;
    // After `-c` and the script, `sh` takes the next word as `$0` and the rest as `$@`. So
    // {"sign-in"} with "echo_status" runs echo_status with the path of the program and sign-in,
    // without quoting any argument by hand.
    arguments.insert(arguments.begin(), {"-c", script + R"( "$0" "$@")", program_});
    return {platform::Child::start("sh", arguments).value(), std::move(output)};
}

}  // namespace pelisto::testing
