/*
 * Checks the fleet's clock against the time of the test cloud's document store. One test plays a
 * coroutine that sets the device's clock wrong by hours, lets answers arrive and compares the
 * repository's clock with the store; the other tries the limits of believed() on plain values.
 */
#include "cloud/fleet_clock.h"

#include "cloud/repository_reads.h"
#include "cloud/repository_testing.h"

#include <gtest/gtest.h>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;
using async::Task;
using testing::TestFleet;

Task<> meet_wrong_clocks(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device();
    const auto error = [&] { return repository.now() - fleet.cloud().documents.now(); };
    fleet.move_clock(-3h);
    EXPECT_EQ(FleetClock().now() - fleet.cloud().documents.now(), -3h) << "nothing better is known";
    EXPECT_EQ(error(), 0s) << "the sign-in told it";
    const async::Instant later = async::MonoClock::now() + 5s;
    EXPECT_EQ(repository.clock().moment_of(repository.clock().at(later)), later);

    for (const Duration wrong : {0h, 6h, -2h}) {
        fleet.move_clock(wrong);
        co_await async::sleep(10min + 123ms);
        co_await list_devices(repository);
        EXPECT_LE(error(), 1s);
        EXPECT_GE(error(), -1s);
    }

    // Answers leave out fractions and take their time. The more there are, the better the clock.
    fleet.cloud().delay = [] { return 4s; };
    for (int i = 0; i < 5; ++i) {
        const Duration before = error();
        co_await async::sleep(700ms);
        co_await list_devices(repository);
        // The clock may lag behind the store but not run ahead of it, and no further answer may
        // make the lag grow.
        EXPECT_LE(error(), 0s);
        EXPECT_GE(error(), before);
    }
}

TEST(FleetClock, IsThatOfTheStore) {
    testing::play(meet_wrong_clocks);
}

TEST(FleetClock, BelievesNoTimeThatIsYetToCome) {
    // A day after the empty Timestamp, so that the one believed() gives for a refused time is
    // clearly earlier than now.
    const Timestamp now = Timestamp() + 24h;
    for (const Duration ahead : {-5h, 0h}) EXPECT_EQ(believed(now + ahead, now), now + ahead);
    EXPECT_EQ(believed(now + 1min, now), now + 1min) << "clocks are never quite the same";
    EXPECT_LT(believed(now + 1min + 1ns, now), now);
}

}  // namespace
}  // namespace pelisto::cloud
