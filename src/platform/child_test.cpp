/*
 * Starts real shells and checks what they are given, how their end is told and which of them
 * outlive their starter. Where a life matters, the shell holds a named pipe open as descriptor 9:
 * an empty read then proves that it has ended, while a wrong survivor makes the test hang.
 * Programs that should go on wait at a second pipe for a word, and repeat it to show that they
 * still run.
 */
#include "platform/child.h"

#include "async/async.h"
#include "async/line_stream.h"
#include "base/file.h"
#include "base/testing.h"
#include "platform/child_testing.h"

#include <csignal>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>

namespace pelisto::platform {
namespace {

using async::Loop;
using async::Task;
using pelisto::testing::TestFolder;
using testing::LifeLine;

// The last exec replaces the shell, so that one process alone holds the pipe; a separate sleep
// would keep it open after the shell was killed.
const std::string kLive = "exec 9>\"$1\"; echo alive >&9; exec sleep 1000";
const std::string kGoOn = R"(exec 9>"$1"; echo alive >&9; read word < "$2"; echo $word >&9)";

Task<int> ended(Child& child) {
    co_return co_await child.ended();
}

TEST(Child, GetsItsArgumentsAsTheyAreAndNoneOfOurDescriptors) {
    const TestFolder folder;
    const std::string output = folder / "output";
    const int ours = ::dup(0);  // without the mark that closes it
    Loop loop;
    // The first word after the script becomes $0, here the output file, and the others become
    // "$@".
    auto child = Child::start("sh", {"-c", R"(printf '%s|' "$@" $(ls /proc/self/fd) > "$0"; exit 3)", output,
                                     "two words", "$(id); \"'*", ""});
    ASSERT_TRUE(child) << child.error().message();
    EXPECT_EQ(loop.run(ended(*child)), 3);
    // The process has been waited for already, so this is the status that was kept.
    EXPECT_EQ(child->status(), 3);
    // The two bars in a row are the empty argument. Our duplicate would show as one more number at
    // the end.
    EXPECT_EQ(read_file(output, 1000), "two words|$(id); \"'*||0|1|2|3|");  // 3 is what ls itself has opened
    ::close(ours);
}

TEST(Child, TellsHowItEndedWhoeverHasStartedUs) {
    // With this signal ignored the kernel keeps no exit status, and the result would be 1 instead
    // of 3 if starting a process did not restore the default.
    std::signal(SIGCHLD, SIG_IGN);  // as some launchers leave their programs
    Loop loop;
    auto child = Child::start("sh", {"-c", "exit 3"});
    ASSERT_TRUE(child);
    EXPECT_EQ(loop.run(ended(*child)), 3);
    // Here the 3 passes through two processes: the watcher waits for the program and exits with
    // the same status.
    child = Child::watch_detached("sh", {"-c", "exit 3"});
    ASSERT_TRUE(child);
    EXPECT_EQ(loop.run(ended(*child)), 3);
}

TEST(Child, ThatCannotStartIsAnError) {
    const TestFolder folder;
    ASSERT_TRUE(create_file(folder / "text", "no program"));
    Loop loop;
    EXPECT_EQ(Child::start(folder / "none", {}).error(), std::errc::no_such_file_or_directory);
    EXPECT_EQ(Child::start(folder / "text", {}).error(), std::errc::permission_denied);
    // The failing exec happens in the second process, which still holds the pipe that reports the
    // reason.
    EXPECT_EQ(start_detached("pelisto-has-no-such-program", {}).error(),
              std::errc::no_such_file_or_directory);
}

Task<> read_output() {
    // cat ends only because its standard input is empty; otherwise the line after it would never
    // come.
    auto child = Child::start_with_output("sh", {"-c", "cat; echo \"$1\"; exit 3", "sh", "two words"});
    EXPECT_TRUE(child);
    async::LineStream output(std::move(child->output));
    EXPECT_EQ(co_await output.read_line(), "two words");
    EXPECT_EQ((co_await output.read_line()).error(), async::LineError::Incomplete);
    EXPECT_EQ(co_await child->process.ended(), 3);
    EXPECT_EQ(Child::start_with_output("pelisto-has-no-such-program", {}).error(),
              std::errc::no_such_file_or_directory);
}

TEST(Child, CanBeReadAndHasNothingToReadItself) {
    Loop().run(read_output());
}

TEST(Child, EndsWhenItIsKilledOrDropped) {
    const TestFolder folder;
    LifeLine killed(folder / "killed");
    LifeLine dropped(folder / "dropped");
    Loop loop;
    auto one = Child::start("sh", {"-c", kLive, "sh", killed.path()});
    auto other = Child::start("sh", {"-c", kLive, "sh", dropped.path()});
    ASSERT_TRUE(one && other);
    // Waiting for the word ensures that the pipe was opened before the kill; a later read would
    // otherwise wait for a writer that never comes.
    EXPECT_EQ(killed.read(), "alive\n");
    EXPECT_EQ(dropped.read(), "alive\n");
    EXPECT_EQ(one->status(), std::nullopt);

    one->kill();
    // A signal counts from 128, so SIGKILL, 9, gives 137.
    EXPECT_EQ(loop.run(ended(*one)), 128 + SIGKILL);
    EXPECT_EQ(other->status(), std::nullopt);
    *one = std::move(*other);  // the one that runs has a new owner, and ends with it
    // The move swaps the two, so the status of the killed process went to the other object.
    EXPECT_EQ(one->status(), std::nullopt);
    // Putting an error in its place destroys the Child, which kills the process.
    one = std::unexpected(std::error_code());
    EXPECT_EQ(dropped.read(), "");
}

TEST(Child, CanStandForWhatGoesOnAlone) {
    const TestFolder folder;
    LifeLine detached(folder / "detached");
    const std::string go = folder / "go";
    ASSERT_EQ(::mkfifo(go.c_str(), 0600), 0);
    Loop loop;
    auto child = Child::watch_detached("sh", {"-c", "exit 3"});
    ASSERT_TRUE(child);
    EXPECT_EQ(loop.run(ended(*child)), 3);
    EXPECT_EQ(Child::watch_detached("pelisto-has-no-such-program", {}).error(),
              std::errc::no_such_file_or_directory);

    child = Child::watch_detached("sh", {"-c", kGoOn, "sh", detached.path(), go});
    EXPECT_EQ(detached.read(), "alive\n");
    // Kills the watcher only: the program is a process of its own and isn't tied to it.
    child = std::unexpected(std::error_code());
    // Opening waits until the shell opens its side for reading.
    const int gate = ::open(go.c_str(), O_WRONLY);
    EXPECT_EQ(::write(gate, "still\n", 6), 6);
    ::close(gate);
    EXPECT_EQ(detached.read(), "still\n");
}

TEST(Child, DiesWithAKilledProcessUnlessItWasDetached) {
    const TestFolder folder;
    LifeLine tied(folder / "tied");
    LifeLine detached(folder / "detached");
    const std::string go = folder / "go";
    ASSERT_EQ(::mkfifo(go.c_str(), 0600), 0);
    // The fork plays a daemon. SIGKILL lets it run no destructor, so only the kernel's tie to the
    // parent can end the first shell.
    const pid_t daemon = ::fork();
    if (daemon == 0) {
        Loop loop;
        const auto child = Child::start("sh", {"-c", kLive, "sh", tied.path()});
        if (!child || !start_detached("sh", {"-c", kGoOn, "sh", detached.path(), go})) ::_exit(1);
        ::pause();
    }
    EXPECT_EQ(tied.read(), "alive\n");
    EXPECT_EQ(detached.read(), "alive\n");
    ::kill(daemon, SIGKILL);
    ::waitpid(daemon, nullptr, 0);
    EXPECT_EQ(tied.read(), "");

    const int gate = ::open(go.c_str(), O_WRONLY);
    EXPECT_EQ(::write(gate, "still\n", 6), 6);
    ::close(gate);
    EXPECT_EQ(detached.read(), "still\n");
}

}  // namespace
}  // namespace pelisto::platform
