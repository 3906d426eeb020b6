/*
 * Sends wakes and rings through a test cloud that can refuse a request or lose its answer, and
 * reads back what the target device finds there. One test goes through the queue between
 * cloud_wake and send_wakes, the other calls send_command directly under a shifted clock. The
 * steps build on each other: which commands are still there depends on the time that the earlier
 * ones took.
 */
#include "fleet/wake.h"

#include "async/async.h"
#include "cloud/repository_commands.h"
#include "cloud/repository_reads.h"
#include "engine/testing.h"

#include <gmock/gmock.h>

namespace pelisto::fleet {
namespace {

using namespace std::chrono_literals;
using async::Task;
using cloud::testing::TestFleet;
using engine::testing::TestAccount;
using link::LinkError;
using model::device_id;
using ::testing::IsEmpty;

const std::string kCommit = "POST documents:commit";

Task<> wake_a_phone(TestFleet& fleet) {
    const TestAccount account(fleet);
    auto [requests, received] = async::queue<WakeRequest>(64);
    const link::WakeSender wake = cloud_wake(std::move(requests));
    // This request gets into the queue and is given up before anybody serves it. The list below
    // has exactly one command, so the abandoned one must leave none behind.
    auto abandoned = async::start(wake(device_id(2)));
    co_await async::yield();
    abandoned.stop();
    auto sending = async::start(send_wakes(account.context, std::move(received)));

    EXPECT_TRUE(co_await wake(device_id(2)));
    auto stored = cloud::commands_for(fleet.device(2), device_id(2));
    const auto commands = co_await stored.next();
    const Timestamp now = async::utc_now();
    EXPECT_THAT(**commands,
                ::testing::ElementsAre(::testing::Field(&model::FleetCommand::fields,
                                                        model::CommandFields{.type = model::CommandType::Wake,
                                                                             .from = device_id(1),
                                                                             .to = device_id(2),
                                                                             .created_at = now,
                                                                             .expire_at = now + 60s})));

    // Each refusal is one request of its own, and behind a lost answer may be a command that is stored.
    fleet.cloud().refuse(kCommit, 503, "UNAVAILABLE", 2);
    fleet.cloud().lose(kCommit);
    const async::Instant start = async::MonoClock::now();
    EXPECT_TRUE(co_await wake(device_id(2)));
    // Two refusals and one lost answer come before the answer that counts, and together they may
    // cost these 15 seconds.
    EXPECT_EQ(async::MonoClock::now() - start, 15s);
    // One from the wake before and one from this. A new command for each attempt would make three
    // if the one with the lost answer was stored.
    EXPECT_EQ((co_await stored.next())->value().size(), 2);

    fleet.cloud().refuse(kCommit, 503, "UNAVAILABLE", 13);
    // So many refusals last until the earlier commands have run out, but must end within the two
    // minutes.
    EXPECT_TRUE(co_await async::with_timeout(2min, wake(device_id(2))));
    stored = cloud::commands_for(fleet.device(2), device_id(2));
    EXPECT_EQ((co_await stored.next())->value().size(), 1) << "the first command had expired";

    fleet.cloud().take_log();
    // Only a timeout gives an empty optional. An answer would count as true here, even if it were
    // an error.
    EXPECT_FALSE(co_await async::with_timeout(20s, wake(device_id(1)))) << "nobody wakes himself";
    EXPECT_THAT(fleet.cloud().take_names(), IsEmpty());

    auto late = async::start(wake(device_id(2)));
    co_await async::yield();
    // One wake waits already when the service stops and another comes afterwards. Both have to
    // hear Closed instead of waiting for ever.
    sending.stop();
    EXPECT_EQ((co_await late).error(), LinkError(LinkError::Closed));
    EXPECT_EQ((co_await wake(device_id(2))).error(), LinkError(LinkError::Closed));
}

// The store tells when a command was made, so its end has to go by the store, too.
Task<> ring_with_a_wrong_clock(TestFleet& fleet) {
    const TestAccount account(fleet);
    auto stored = cloud::commands_for(fleet.device(2), device_id(2));
    EXPECT_THAT((co_await stored.next())->value(), IsEmpty());
    std::size_t sent = 0;
    for (const Duration wrong : {-2min, 14min, 180min}) {
        fleet.move_clock(wrong);
        // With the own clock two minutes behind, an end reckoned from it would be a minute past
        // for the store, and the command would be missing from the list.
        EXPECT_TRUE(co_await send_command(account.context.repository, account.context.local, device_id(2),
                                          model::CommandType::Ring));
        EXPECT_EQ((co_await stored.next())->value().size(), ++sent);
    }
    // The next change is that the first command runs out, with the later ones still there.
    EXPECT_EQ((co_await stored.next())->value().size(), sent - 1);
    EXPECT_LE(async::MonoClock::now().time_since_epoch(), 61s);
}

TEST(Wake, GivesACommandItsMinuteWhateverTheOwnClockSays) {
    cloud::testing::play(ring_with_a_wrong_clock);
}

TEST(Wake, ReachesADeviceThroughTheCloud) {
    cloud::testing::play(wake_a_phone);
}

}  // namespace
}  // namespace pelisto::fleet
