#include "desktop/host.h"

#include "async/async.h"
#include "async/line_stream.h"
#include "base/testing.h"
#include "platform/local_socket.h"

#include <future>
#include <stdexcept>

#include <gtest/gtest.h>

namespace pelisto::desktop {
namespace {

using async::Task;

TEST(Host, BringsAnAnswerToEachJob) {
    const testing::TestFolder folder;
    const testing::LogCapture log;
    std::promise<Answer> answers[3];
    std::promise<Answer>* next = answers;
    Host host(
        folder / "pelisto.sock", [&](Answer got) { (next++)->set_value(std::move(got)); },
        [] { return std::unexpected("pelisto başlatılamadı."); });
    host.run([]() -> Task<> {
        throw std::runtime_error("a fault");
        co_return;
    });
    host.start(job::LoadSnapshot(3));
    const Answer got = answers[0].get_future().get();
    EXPECT_EQ(got.job, Job(job::LoadSnapshot(3)));
    EXPECT_EQ(got.result.error().text(), "Yerel servis bağlantısı: Servis çalışmıyor.");
    host.start(job::LoadSnapshot(4));
    answers[1].get_future().wait();
    host.start(job::LoadSnapshot(5, true));
    EXPECT_EQ(answers[2].get_future().get().result.error().text(), "pelisto başlatılamadı.");
    EXPECT_TRUE(log.contains("A task beside the window has failed"));
}

// Closing the window doesn't wait for a command that may take minutes.
Task<> leave_a_silent_daemon() {
    const testing::TestFolder folder;
    auto daemon = platform::LocalListener::open(folder / "pelisto.sock").value();
    std::optional<Host> host(std::in_place, folder / "pelisto.sock",
                             [](const Answer&) { ADD_FAILURE() << "the daemon has said nothing"; });
    host->start(job::Execute(ipc::desktop_command::Setup(ipc::DesktopSetupStep::Pam)));
    async::LineStream client((co_await daemon.accept()).value());
    EXPECT_TRUE(co_await client.read_line());
    host.reset();
    co_await client.ended();
}
TEST(Host, DropsWhatIsUnderWay) {
    async::Loop().run(leave_a_silent_daemon());
}

}  // namespace
}  // namespace pelisto::desktop
