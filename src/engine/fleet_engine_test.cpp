/*
 * Takes the fleet engine through its states, from before it runs until it is stopped, with a
 * played cloud session and an offline account that the test sets.
 */
#include "engine/fleet_engine.h"

#include "base/testing.h"
#include "cloud/testing.h"

#include <gtest/gtest.h>

namespace pelisto::engine {
namespace {

async::Task<> sign_in_and_out() {
    const pelisto::testing::LogCapture log;
    cloud::testing::TestSession cloud;
    async::Watch<std::optional<std::string>> offline;
    FleetEngine fleet(cloud.session, offline.subscribe());
    const auto health = fleet.handle().health;
    EXPECT_EQ(health.get().state, FleetHealth::Stopped);
    auto running = async::start(fleet.run());
    const auto state = [&]() -> FleetHealth::State { return health.get().state; };

    // Lets the engine take in what has changed. The time is virtual, so nobody really waits.
    co_await async::sleep(std::chrono::seconds(1));
    EXPECT_EQ(state(), FleetHealth::SignedOut);
    offline.set("somebody");
    co_await async::sleep(std::chrono::seconds(1));
    EXPECT_EQ(state(), FleetHealth::Connecting);
    co_await cloud.sign_in();
    // The old watch goes with the assignment. The engine must stop listening to it and carry on
    // with the user who is signed in.
    offline = async::Watch<std::optional<std::string>>();  // gone, with nobody in it
    co_await async::sleep(std::chrono::seconds(1));
    EXPECT_EQ(state(), FleetHealth::Connecting);
    EXPECT_TRUE(log.contains("Fleet state changed state=\"connecting\""));

    running.stop();
    // Checked without a sleep: stopping the task destroys its Reset at once.
    EXPECT_EQ(state(), FleetHealth::Stopped);
}

TEST(FleetEngine, FollowsWhoIsSignedIn) {
    async::Loop(async::Loop::Time::Virtual).run(sign_in_and_out());
}

}  // namespace
}  // namespace pelisto::engine
