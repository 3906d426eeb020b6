/*
 * Takes two sessions through what can befall a link that needs a relay: a new address in the
 * middle of a transfer, an orderly restart of the relay, a crash, and at last a direct way. live()
 * does this in one go, so each step builds on the sessions that the earlier ones have left.
 * connect() also checks which path a link takes.
 */
#include "async/async.h"
#include "tests/link/relayed_networks.h"

#include <csignal>

#include <gtest/gtest.h>

// Two devices that can't reach each other, and the relay between them as a program.
namespace pelisto::link {
namespace {

using namespace std::chrono_literals;
using async::Task;
using testing::LinkedDevices;
using testing::Session;

constexpr std::size_t kBulk = 320;  // blocks: 20 MB

Task<> move_after(const testing::RelayedNetworks& networks, Duration time) {
    co_await async::sleep(time);
    const bool moved = networks.desk.in(
        [] { return testing::run("ip address flush dev desk && ip address add 10.1.0.3/24 dev desk"); });
    EXPECT_TRUE(moved);
}

Task<std::shared_ptr<PeerLink>> connect(Session from, model::LinkPath path) {
    const auto link = co_await from->ensure_connected(LinkedDevices::id(2), false);
    EXPECT_EQ(link.value()->path(), path);
    co_return *link;
}

Task<> live(const testing::RelayedNetworks& networks) {
    testing::RelayProgram relay;
    co_await relay.start();
    // The same relay under two addresses, as each device sees only its own cable.
    const Session desk = co_await testing::join(networks.desk, 1, relay.at(networks.kSeenFromDesk));
    const Session laptop = co_await testing::join(networks.laptop, 2, relay.at(networks.kSeenFromLaptop));
    auto terminals = laptop->claim_feature(LinkFeature::Terminal, true);
    auto link = co_await connect(desk, model::LinkPath::Relay);

    {
        auto ends = co_await testing::open_stream(link, *terminals);
        const auto [sent, heard, moved] = co_await async::join(
            testing::send_blocks(ends.here.bytes(), kBulk), testing::count_blocks(ends.there.bytes(), kBulk),
            move_after(networks, 10ms));
        EXPECT_EQ(heard, kBulk);
    }

    // One that is told to end says so; after a crash, the devices are woken as the cloud does it.
    co_await relay.end(SIGTERM);
    // The sessions keep the place they got at first, so the relay has to come back at the same
    // one.
    co_await relay.start();
    link->close();
    // Waits for the end of the old link before it asks for a new one.
    co_await link->closed();
    link = co_await connect(desk, model::LinkPath::Relay);

    co_await relay.end(SIGKILL);
    co_await relay.start();
    link->close();
    co_await link->closed();
    // Both at once, so that either may wait for the other.
    const auto [again, answered] =
        co_await async::join(desk->on_wake(LinkedDevices::id(2)), laptop->on_wake(LinkedDevices::id(1)));
    EXPECT_TRUE(again && answered);

    // Now they come to one network.
    const bool laid =
        networks.desk.in([&] { return networks.laptop.lay_cable("home", "10.3.0.1/24", "10.3.0.2/24"); });
    EXPECT_TRUE(laid);
    co_await async::sleep(1s);
    (*again)->close();
    co_await (*again)->closed();
    // The relay still runs, so this shows that the direct way is preferred.
    co_await connect(desk, model::LinkPath::Direct);
}

TEST(RelayedLink, StandsWhereThereIsNoOtherWay) {
    testing::RelayedNetworks networks;
    if (!networks.lay_cables()) GTEST_SKIP() << "this system lets nobody make networks of his own";
    // Made once the thread is in the network between, where the relay is started.
    async::Loop loop;
    loop.run(live(networks));
}

}  // namespace
}  // namespace pelisto::link
