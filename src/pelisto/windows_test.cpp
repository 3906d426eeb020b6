/*
 * Runs the launcher against a shell script and follows that through a named pipe for each mode and
 * a log of the arguments of each start. Reading a pipe blocks the whole thread, loop included,
 * which works because the script needs nothing from the loop once it runs.
 */
#include "pelisto/windows.h"

#include "async/stream.h"
#include "base/file.h"
#include "base/testing.h"
#include "platform/child_testing.h"

#include <csignal>

#include <gtest/gtest.h>
#include <sys/syscall.h>

namespace pelisto::program {
namespace {

using async::Task;
using platform::testing::LifeLine;

// Stands for the desktop application: tells its process by a line named after its mode, and stays. It says
// when it is asked to come forward.
constexpr std::string_view kApplication = R"(#!/bin/bash
echo "$*" >> "$0.log"
rm -f "$0.$2.silence"
exec 9> "$0.$2"
trap 'echo forward >&9' URG
echo $$ >&9
mkfifo "$0.$2.silence"
while true; do read; done <> "$0.$2.silence"
)";

struct Desk {
    Desk() {
        EXPECT_TRUE(create_file(application, kApplication));
        std::filesystem::permissions(application, std::filesystem::perms::owner_all);
    }

    // Sends one request and turns its outcome into text, so that a test can compare success, the
    // error and a missing reply alike.
    Task<std::string> ask(bool popup) {
        auto [reply, answer] = async::one_shot<Result<void, std::string>>();
        co_await requests.first.send(daemon::UiRequest{.reply = std::move(reply), .popup = popup});
        const auto shown = co_await answer;
        co_return !shown ? "no answer" : *shown ? "shown" : shown->error();
    }
    std::string log() const { return read_file(application.string() + ".log", 1000).value_or(""); }

    testing::TestFolder folder;
    std::filesystem::path application = folder / "application";
    std::pair<async::Sender<daemon::UiRequest>, async::Receiver<daemon::UiRequest>> requests =
        async::queue<daemon::UiRequest>(16);
};

Task<> open_and_close() {
    Desk desk;
    LifeLine main_window(desk.application.string() + ".desktop");
    LifeLine small_window(desk.application.string() + ".popup");
    // Only the receiving end moves away: the sender stays in the Desk, so the launcher doesn't
    // take the queue for finished.
    auto launcher = async::start(windows(std::move(desk.requests.second), desk.application));

    EXPECT_EQ(co_await desk.ask(false), "shown");
    // The first line is the script's process number, needed below to end it from outside.
    const std::string process = main_window.read();
    EXPECT_EQ(co_await desk.ask(false), "shown");
    EXPECT_EQ(main_window.read(), "forward\n");
    EXPECT_EQ(co_await desk.ask(true), "shown");
    EXPECT_NE(small_window.read(), "");
    // Two starts for three requests: the second one only signalled.
    EXPECT_EQ(desk.log(), "--mode desktop\n--mode popup\n");

    EXPECT_EQ(co_await desk.ask(true), "shown");
    EXPECT_EQ(small_window.read(), "forward\n") << "or it closes, if the person sees it";

    const pid_t person_closes = std::stoi(process);
    // Opened before the kill, while the number surely belongs to this process; it becomes readable
    // when the process ends.
    async::Stream end(static_cast<int>(::syscall(SYS_pidfd_open, person_closes, 0)));
    ::kill(person_closes, SIGTERM);
    co_await end.readable();
    // This end of file also closes the reading side, so the read after the next request opens the
    // pipe anew and waits for the new process.
    EXPECT_EQ(main_window.read(), "");
    EXPECT_EQ(co_await desk.ask(false), "shown");
    EXPECT_NE(main_window.read(), "");
    EXPECT_EQ(desk.log(), "--mode desktop\n--mode popup\n--mode desktop\n");

    launcher.stop();
    // A window that still ran would keep its pipe open, and the read would hang rather than fail.
    EXPECT_EQ(main_window.read() + small_window.read(), "") << "both are closed";
}

TEST(Windows, OpenAndCloseAsTheDaemonAsks) {
    async::Loop().run(open_and_close());
}

Task<std::string> ask_without(std::optional<std::filesystem::path> application) {
    Desk desk;
    auto launcher = async::start(windows(std::move(desk.requests.second), std::move(application)));
    co_return co_await desk.ask(false);
}

TEST(Windows, TellWhyTheyCannotOpen) {
    const testing::LogCapture log;
    async::Loop loop;
    EXPECT_EQ(loop.run(ask_without(std::nullopt)), "Masaüstü uygulamasının yolu yapılandırılmamış.");
    // Here exec fails in the new process, and its reason travels back through Child::start.
    EXPECT_EQ(loop.run(ask_without("/nowhere/pelisto-desktop")), "No such file or directory");
    EXPECT_EQ(log.lines().size(), 2);
}

}  // namespace
}  // namespace pelisto::program
