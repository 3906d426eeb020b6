/*
 * Starts two computers of one account and leaves a command in the cloud, as one of them, that asks
 * the other for a link. The scenario then waits until both report one active link and checks that
 * it is direct and that communication runs over it. The identifiers decide who asks whom, so both
 * snapshots are read before the command is sent.
 */
#include "async/async.h"
#include "cloud/repository_commands.h"
#include "cloud/testing.h"
#include "tests/pelisto/two_computers.h"

#include <gmock/gmock.h>

namespace pelisto {
namespace {

using async::Task;
using ipc::DesktopSnapshot;

// What a device leaves in the cloud that needs a link to another one.
Task<> ask_for_link(small_cloud::SmallCloud& cloud, model::DeviceId from, model::DeviceId to) {
    // Signs in to the account with a session of its own, so the command comes from the test, under
    // the identifier of a device that is really run by a daemon.
    const auto session = std::make_shared<cloud::FirebaseAuthSession>(
        cloud::testing::small_cloud_config(), std::make_shared<cloud::testing::DirectTransport>(cloud),
        nullptr);
    co_await session->sign_in_with_google_id_token(cloud.provider.id_token(small_cloud::kAda));
    const auto account = cloud::FirestoreFleetRepository::create(session, from, "ada").value();
    // One reading of the clock serves both times, so the command expires exactly one minute after
    // its creation.
    const Timestamp now = async::utc_now();
    const auto sent = co_await cloud::send_command(account, {"wake",
                                                             {.type = model::CommandType::Wake,
                                                              .from = from,
                                                              .to = to,
                                                              .created_at = now,
                                                              .expire_at = now + std::chrono::minutes(1)}});
    EXPECT_TRUE(sent);
}

Task<> link_up() {
    testing::TwoComputers computers(PELISTO_FULL_PROGRAM);
    co_await computers.begin();
    const auto shown = co_await computers.desk.see([](const DesktopSnapshot&) { return true; });
    const auto other = co_await computers.laptop.see([](const DesktopSnapshot&) { return true; });
    // The device with the lower identifier is the one that connects, so the higher one has to ask.
    // `std::minmax` returns references into `shown` and `other`, which must therefore stay alive
    // while these names are used.
    const auto [dialler, acceptor] = std::minmax(shown.local_device, other.local_device);
    co_await ask_for_link(computers.cloud, acceptor, dialler);
    const auto linked = [](const DesktopSnapshot& now) { return now.fleet.active_links.size() == 1; };
    // Each side learns of the link by itself, so one having it doesn't mean that the other shows
    // it yet.
    for (testing::Computer* computer : {&computers.desk, &computers.laptop}) {
        const auto now = co_await computer->see(linked);
        EXPECT_EQ(now.fleet.active_links.front().path, model::LinkPath::Direct);
        const json::Value document = co_await computer->desk.state("ready");
        const json::Value* communication = document.find("features")->find("communication");
        EXPECT_TRUE(communication);
        // EXPECT_TRUE carries on after a failure, so the pointer is checked again before it is
        // used.
        if (communication) EXPECT_EQ(testing::text(*communication, "state"), "running");
    }
}

TEST(Links, StandOnceADeviceAsksForOne) {
    async::Loop().run(link_up());
}

}  // namespace
}  // namespace pelisto
