/*
 * Leads one installation through its life: a start without any setup, the creation of its
 * settings, signing in through the browser, restarts, a takeover after a kill, and an end while
 * the keyring is silent. Every step builds on the state that the former ones left in the data
 * folder, the keyring and the cloud, so their order can't be changed. Programs are judged by their
 * output and exit status, the daemon by its state document, and the cloud by the requests that it
 * logged.
 */
#include "async/async.h"
#include "platform/keyring_testing.h"
#include "tests/cloud/http.h"
#include "tests/pelisto/desk.h"

#include <csignal>

#include <gmock/gmock.h>

namespace pelisto {
namespace {

using async::Task;
using testing::Desk;
using testing::open_pipe;
using testing::Program;
using testing::text;

Task<> from_the_first_start_on() {
    platform::testing::TestKeyring keyring;
    small_cloud::SmallCloud cloud;
    const small_cloud::HttpServer server(cloud);
    Desk desk(PELISTO_PROGRAM, server.host());
    async::LineStream browser = open_pipe(desk.folder() / "page");

    // Nothing is set up.
    std::filesystem::create_directory(desk.data);
    // The daemon doesn't exit for want of desktop.json but serves the error as its state, so other
    // programs can show the reason.
    Program daemon = desk.start({"daemon", desk.data});
    EXPECT_THAT(co_await daemon.line(), ::testing::StartsWith("INFO pelisto: Pelisto starts version="));
    EXPECT_EQ(co_await daemon.line(),
              "Pelisto · Masaüstü oturumu başlatılamadı. Local setup: desktop.json cannot be opened");
    json::Value state = co_await desk.state("error");
    EXPECT_EQ(text(state, "message"), "Local setup: desktop.json cannot be opened");
    EXPECT_EQ(co_await desk.run({"sign-in"}),
              "Pelisto · Google istemcisi bu kurulumda yapılandırılmadı.\n= 1");
    desk.signal_daemon(SIGINT);
    EXPECT_EQ(co_await daemon.process.ended(), 0);

    EXPECT_EQ(co_await desk.run({"init", desk.data}), desk.data + "/desktop.json\n= 0");
    EXPECT_EQ(co_await desk.run({"init", desk.data}), "Mevcut desktop.json korundu.\n= 0");
    // Standard output goes to /dev/full here, where every write fails. What is read back is
    // therefore the message on standard error, and a result that couldn't be printed counts as a
    // failure.
    EXPECT_EQ(co_await desk.run({"init", desk.data}, "full_disk"), "Pelisto · No space left on device\n= 1");
    daemon = desk.start({"start", desk.data});
    state = co_await desk.state("signed_out");
    EXPECT_EQ(*state.find("canSignIn"), json::Value(true));

    // From another program, and in the browser.
    EXPECT_EQ(co_await desk.run({"sign-in"}), "= 0");
    // The sign-in command has already ended; the address of the page arrives through the pipe, and
    // the click completes what the daemon waits for.
    const auto page = co_await browser.read_line();
    co_await small_cloud::click(cloud, page.value());
    co_await desk.state("ready");

    desk.signal_daemon(SIGTERM);
    EXPECT_EQ(co_await daemon.process.ended(), 0);
    // Nobody clicks this time, so being ready again depends on what was stored at the first
    // sign-in.
    daemon = desk.start({"start", desk.data});
    co_await desk.state("ready");
    EXPECT_THAT(cloud.take_names(), ::testing::Contains("POST token")) << "with what the keyring has";
    // No device of the account has this identifier, so the action has to fail.
    const std::string action = co_await desk.run({"device-action", std::string(32, 'a'), "ring"});
    EXPECT_THAT(action, ::testing::EndsWith("\n= 1"));

    // A second one waits for the first to end, however that happens, and does nothing before.
    cloud.take_log();
    // The log of the cloud was emptied just before, so the check below sees no request of the
    // earlier sign-ins.
    Program second = desk.start({"daemon", desk.data});
    co_await second.line_with("Waiting for the process that has the data folder");
    EXPECT_THAT(cloud.take_names(), ::testing::Not(::testing::Contains("POST token")))
        << "nobody signs in twice";
    // The first daemon still serves the socket, so the signal hits it and not the one that waits.
    // From here on `second` is the one that answers.
    desk.signal_daemon(SIGKILL);
    EXPECT_EQ(co_await daemon.process.ended(), 128 + SIGKILL);
    co_await desk.state("ready");

    // Whatever is still under way at the end, such as a question to a keyring that never answers.
    keyring.fall_silent();
    desk.signal_daemon(SIGINT);
    EXPECT_EQ(co_await second.process.ended(), 0);
    // An orderly end removes the socket, too.
    EXPECT_TRUE(std::filesystem::is_empty(desk.folder() / "run"));
    daemon = desk.start({"daemon", desk.data});
    // Any status will do with a silent keyring, but a daemon has to answer first, or there would
    // be nobody to signal.
    co_await desk.state("");
    desk.signal_daemon(SIGTERM);
    const auto left = co_await async::with_timeout(std::chrono::seconds(15), daemon.process.ended());
    EXPECT_EQ(left, 0) << "the keyring's own patience is 25 seconds";
}

TEST(Pelisto, ServesAPersonFromTheFirstStartOn) {
    async::Loop().run(from_the_first_start_on());
}

}  // namespace
}  // namespace pelisto
