#include "async/async.h"
#include "tests/link/own_networks.h"

#include <gtest/gtest.h>

// Two devices on networks of their own, with a cable between them and nothing else.
namespace pelisto::link {
namespace {

using namespace std::chrono_literals;
using async::Task;
using testing::LinkedDevices;
using testing::Session;

#if __has_feature(address_sanitizer)
constexpr std::size_t kBulk = 512;
#else
constexpr std::size_t kBulk = 8'192;  // blocks each way
#endif

Task<> move_after(Duration time) {
    co_await async::sleep(time);
    EXPECT_TRUE(testing::run("ip address flush dev cable && ip address add 10.77.0.3/24 dev cable"));
}

// Both ways at once, while the device here moves.
Task<> carry(std::shared_ptr<PeerLink> link, FeatureSubscription& other) {
    testing::StreamEnds ends = co_await testing::open_stream(std::move(link), other);
    const auto [sent, answered, heard, heard_back, moved] = co_await async::join(
        testing::send_blocks(ends.here.bytes(), kBulk), testing::send_blocks(ends.there.bytes(), kBulk),
        testing::count_blocks(ends.there.bytes(), kBulk), testing::count_blocks(ends.here.bytes(), kBulk),
        move_after(50ms));
    EXPECT_EQ(heard, kBulk);
    EXPECT_EQ(heard_back, kBulk);
}

Task<> live(const testing::OwnNetwork& here, const testing::OwnNetwork& there) {
    const LinkedDevices devices(2);
    const Session one = co_await testing::join(here, 1);
    Session other = co_await testing::join(there, 2);
    auto terminals = other->claim_feature(LinkFeature::Terminal, true);

    const auto link = co_await one->ensure_connected(devices.id(2), false);
    EXPECT_TRUE(link) << link.error().text();
    if (!link) co_return;
    co_await carry(*link, *terminals);

    // Nobody hears it go.
    EXPECT_TRUE(testing::run("ip link set cable down"));
    terminals = std::unexpected(LinkError(LinkError::Closed));
    other.reset();
    EXPECT_TRUE(testing::run("ip link set cable up"));
    other = co_await testing::join(there, 2);
    const auto again = co_await one->on_wake(devices.id(2));
    EXPECT_TRUE(again) << again.error().text();
    if (!again) co_return;
    EXPECT_NE(*again, *link) << "which leads nowhere";

    auto records = devices.records();
    records[1].fields.revoked = true;
    const auto told = co_await one->replace_fleet(records);
    EXPECT_TRUE(told);
    const LinkError end = co_await (*again)->closed();
    EXPECT_EQ(end.kind, LinkError::Revoked);
}

// Makes two networks, and leaves this thread in the second one. Fails where the system lets nobody do that.
bool connect_networks(testing::OwnNetwork& there, testing::OwnNetwork& here) {
    return there.enter_new() && here.enter_new() && there.lay_cable("cable", "10.77.0.1/24", "10.77.0.2/24");
}
constexpr const char* kNoNetworks = "this system lets nobody make networks of his own";

TEST(TwoNetworks, HoldOneLink) {
    testing::OwnNetwork there;
    testing::OwnNetwork here;
    if (!connect_networks(there, here)) GTEST_SKIP() << kNoNetworks;
    async::Loop loop;
    loop.run(live(here, there));
}

// The system tells of the one that is gone when the next datagram is sent, whoever that is for.
Task<> send_past_one_that_is_gone() {
    const auto address = [](const char* text) { return *quic::Address::parse(text); };
    const auto from = quic::open_port(address("10.77.0.1:0")).value();
    const auto to = quic::open_port(address("10.77.0.1:0")).value();
    const Bytes bytes(100);
    from->send({address("10.77.0.9:9"), bytes, bytes.size()});
    co_await from->readable();
    from->send({to->addresses().front(), bytes, bytes.size()});
    co_await to->readable();
    EXPECT_TRUE(to->receive());
}

TEST(TwoNetworks, LoseNothingForOneThatIsGone) {
    testing::OwnNetwork there;
    testing::OwnNetwork here;
    if (!connect_networks(there, here) ||
        !testing::run("ip ntable change name arp_cache dev cable retrans 10 mcast_probes 1"))
        GTEST_SKIP() << kNoNetworks;
    async::Loop().run(send_past_one_that_is_gone());
}

// As a tunnel does that nobody serves. What it drops is lost: kept, it would hold up what is for others.
TEST(TwoNetworks, KeepNothingThatAnInterfaceDrops) {
    testing::OwnNetwork there;
    testing::OwnNetwork here;
    if (!connect_networks(there, here) || !testing::run("ip link set cable mtu 1300"))
        GTEST_SKIP() << kNoNetworks;
    async::Loop loop;
    const auto port = there.in([] { return quic::open_port(); }).value();
    const Bytes large(1'400);
    for (int i = 0; i < 10; ++i)
        EXPECT_TRUE(port->send({*quic::Address::parse("10.77.0.1:9"), large, large.size()}));
}

// Any program may get the port by which devices find each other.
Task<> find_with_a_port_that_was_taken() {
    auto taken = quic::open_port(*quic::Address::parse("0.0.0.0:47174")).value();
    quic::Endpoint one(quic::testing::seed(1), quic::open_network().value(), "test/1");
    quic::Endpoint other(quic::testing::seed(2), quic::open_network().value(), "test/1");
    auto found = co_await one.dial(other.key(), {});
    EXPECT_FALSE(found);
    taken.reset();
    co_await async::sleep(30s);
    found = co_await one.dial(other.key(), {});
    EXPECT_TRUE(found) << found.error().text();
}

TEST(TwoNetworks, FindWhoIsNearWhoeverHadThePort) {
    testing::OwnNetwork there;
    testing::OwnNetwork here;
    if (!connect_networks(there, here) ||
        !testing::run("echo 47174 47179 >/proc/sys/net/ipv4/ip_local_port_range"))
        GTEST_SKIP() << kNoNetworks;
    async::Loop loop(async::Loop::Time::Virtual);
    loop.run(find_with_a_port_that_was_taken());
    for (int i = 0; i < 20; ++i) {
        const auto network = quic::open_network().value();
        EXPECT_NE(network.port->addresses().front().port(), 47'174);
    }
}

}  // namespace
}  // namespace pelisto::link
