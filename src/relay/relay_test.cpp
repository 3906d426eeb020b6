#include "relay/relay.h"

#include "async/testing.h"
#include "base/testing.h"
#include "quic/testing.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace pelisto::relay {
namespace {

using namespace std::chrono_literals;
using async::Task;
using quic::Connection;
using quic::Direction;
using quic::Endpoint;
using quic::testing::MemoryNetwork;
using quic::testing::seed;

constexpr int kRelay = 250;

void run(Task<> task) {
    async::Loop loop(async::Loop::Time::Virtual);
    loop.run(std::move(task));
}

struct Link {
    std::shared_ptr<Connection> dialled;
    std::shared_ptr<Connection> accepted;
};

// Two devices behind routers of their own, and a relay that both can reach.
struct Scene {
    explicit Scene(const Limits& its_limits = {}, Duration delay = 5ms)
        : limits(its_limits),
          network({.delay = delay}) {
        start_relay();
    }

    std::unique_ptr<Endpoint> join(int device, bool behind_router = true) {
        quic::Network place = network.join(device);
        if (behind_router) network.put_behind_router(device);
        place.relay = quic::RelayPlace::parse(to_hex(ed25519_public_key(seed(kRelay))) + '@' +
                                              MemoryNetwork::address(kRelay).text());
        return std::make_unique<Endpoint>(seed(device), std::move(place), "test/1");
    }

    // As after a crash: what was there before it says no word.
    void start_relay(int key = kRelay) {
        if (relay) network.unplug(kRelay);
        serving.reset();
        relay = std::make_unique<Relay>(seed(key), network.join(kRelay).port, limits);
        serving.emplace(async::start(relay->run()));
    }

    const Limits limits;
    MemoryNetwork network;
    std::unique_ptr<Relay> relay;
    std::optional<async::Running<void>> serving;
};

Task<Link> link(Endpoint& from, Endpoint& to) {
    auto [dialled, accepted] = co_await async::join(from.dial(to.key(), {}), to.accept());
    EXPECT_TRUE(dialled) << dialled.error().text();
    accepted->admit();
    co_return Link{*dialled, std::move(accepted)};
}

// How long it takes to send so much one way.
Task<Duration> carry(Link link, std::size_t size) {
    const async::Instant start = async::MonoClock::now();
    Bytes sent(size);
    for (std::size_t i = 0; i < size; ++i) sent[i] = static_cast<std::uint8_t>(i * 31 + i / 256);
    auto out = co_await link.dialled->open(Direction::One);
    auto sending = async::start(quic::write_all(*out, sent));
    const auto in = co_await link.accepted->accept(Direction::One);
    Bytes heard(size);
    const auto count = co_await quic::read_all(*in, heard);
    EXPECT_TRUE(count && *count == size && heard == sent);
    co_await sending;
    co_return async::MonoClock::now() - start;
}

Task<> meet() {
    Scene scene;
    const auto one = scene.join(1);
    const auto other = scene.join(2);
    const Link first = co_await link(*one, *other);
    EXPECT_TRUE(quic::is_relayed(first.dialled->address()));
    EXPECT_TRUE(quic::is_relayed(first.accepted->address()));
    co_await carry(first, 1'000'000);

    // Their routers never forget the way back.
    for (const Duration pause : {0s, 40s, 50s, 3'600s}) {
        co_await async::sleep(pause);
        const async::Instant start = async::MonoClock::now();
        co_await link(*one, *other);
        EXPECT_LT(async::MonoClock::now() - start, 500ms) << pause;
    }
    const auto nobody = co_await one->dial(ed25519_public_key(seed(9)), {});
    EXPECT_FALSE(nobody);
}

TEST(Relay, LinksDevicesThatCannotReachEachOther) {
    run(meet());
}

Task<> meet_nearby() {
    Scene scene;
    const auto one = scene.join(1, false);
    const auto other = scene.join(2, false);
    co_await async::sleep(1s);
    const Link direct = co_await link(*one, *other);
    EXPECT_EQ(direct.dialled->address(), MemoryNetwork::address(2));
    scene.network.unplug(kRelay);
    co_await async::sleep(1min);
    const async::Instant start = async::MonoClock::now();
    co_await link(*one, *other);
    EXPECT_LT(async::MonoClock::now() - start, 100ms) << "a silent relay holds nobody up";
}

TEST(Relay, IsNotUsedOnOneNetwork) {
    run(meet_nearby());
}

Task<> move() {
    Scene scene;
    const auto one = scene.join(1);
    const auto other = scene.join(2);
    const Link moving = co_await link(*one, *other);
    scene.network.move(1, 3);
    co_await carry(moving, 100'000);
    scene.network.move(2, 4);
    const Duration time = co_await carry(moving, 100'000);
    EXPECT_LT(time, 2s);
}

TEST(Relay, FollowsBothEnds) {
    run(move());
}

Task<> restart() {
    Scene scene;
    const auto one = scene.join(1);
    const auto other = scene.join(2);
    const Link old = co_await link(*one, *other);
    scene.start_relay();
    co_await async::sleep(30s);
    co_await carry(old, 100'000);
    co_await link(*one, *other);

    // One that says when it goes is looked for at once.
    co_await scene.relay->shut_down();
    scene.start_relay();
    co_await async::sleep(1s);
    async::Instant start = async::MonoClock::now();
    co_await link(*one, *other);
    EXPECT_LT(async::MonoClock::now() - start, 1s);

    // One with another key is not ours, and whoever hangs is left.
    const pelisto::testing::LogCapture log;
    scene.start_relay(99);
    co_await async::sleep(1min);
    const auto refused = co_await one->dial(other->key(), {});
    EXPECT_FALSE(refused);
    scene.start_relay();
    one->look_again();
    other->look_again();
    start = async::MonoClock::now();
    co_await async::sleep(1s);
    co_await link(*one, *other);
    const auto lines = log.lines();
    const auto told = [&lines](std::string_view text) {
        return std::ranges::count_if(lines, [text](const auto& line) { return line.contains(text); });
    };
    EXPECT_EQ(told("WARN pelisto::quic: The relay can't be reached"), 2) << "each device says it once";
    EXPECT_EQ(told("INFO pelisto::quic: The relay can be reached"), 2);

    // Nor do minutes between two looks become hours.
    scene.network.unplug(kRelay);
    co_await async::sleep(24h);
    scene.start_relay();
    co_await async::sleep(5min);
    const auto found = co_await one->dial(other->key(), {});
    EXPECT_TRUE(found);
}

TEST(Relay, IsFoundAgain) {
    run(restart());
}

// The system joins datagrams in a row. What a short one lacks isn't in the next.
Task<> hear_short_ones() {
    const quic::Address any_port = quic::Address::parse("127.0.0.1:0").value();
    const auto relay = quic::open_port(any_port).value();
    const auto device = quic::open_port(any_port).value();
    quic::RelayedPort port(device);
    quic::RelayName name;
    name.fill(7);
    port.use_relay(relay->addresses().front(), name);
    constexpr std::size_t kShort = quic::RelayHeader::kSize - 1;
    Bytes bytes(4 * kShort, 7);
    for (std::size_t at = 0; at < bytes.size(); at += kShort) bytes[at] = quic::RelayHeader::kFirstByte;
    relay->send({device->addresses().front(), bytes, kShort});
    co_await device->readable();
    while (const auto heard = port.receive()) EXPECT_TRUE(heard->bytes.empty());
}

TEST(Relay, SendsNothingTooShort) {
    async::Loop().run(hear_short_ones());
}

// Counts what a relay would take for a packet between two others.
class CountingPort final : public quic::Port {
public:
    explicit CountingPort(std::shared_ptr<Port> port) : port_(std::move(port)) {}
    bool send(const quic::Burst& burst) override {
        for (std::size_t at = 0; at < burst.bytes.size(); at += burst.size, ++all)
            if (quic::RelayHeader::read(burst.bytes.subspan(at))) ++mistaken;
        return port_->send(burst);
    }
    std::optional<quic::Burst> receive() override { return port_->receive(); }
    Task<> readable() override { return port_->readable(); }
    Task<> writable() override { return port_->writable(); }
    Task<> network_changed() override { return port_->network_changed(); }
    std::vector<quic::Address> addresses() const override { return port_->addresses(); }

    int all = 0;
    int mistaken = 0;

private:
    std::shared_ptr<Port> port_;
};

// The transport changes the first bits of its packets as it likes, for each connection anew.
Task<> look_at_first_bytes() {
    MemoryNetwork network;
    const auto port = std::make_shared<CountingPort>(network.join(1).port);
    Endpoint one(seed(1), {.port = port}, "test/1");
    Endpoint other(seed(2), network.join(2), "test/1");
    for (int i = 0; i < 20; ++i) {
        const auto [dialled, accepted] =
            co_await async::join(one.dial(other.key(), {MemoryNetwork::address(2)}), other.accept());
        accepted->admit();
        co_await carry({*dialled, accepted}, 1'000'000);
    }
    EXPECT_GT(port->all, 10'000);
    EXPECT_EQ(port->mistaken, 0);
}

TEST(Relay, TakesNoPacketForAnotherKind) {
    run(look_at_first_bytes());
}

// A device dials all addresses of the relay at once, and keeps the connection that was the quickest.
Task<> come_twice() {
    Scene scene;
    {
        Endpoint device(seed(1), scene.network.join(1), quic::kRelayProtocol);
        std::vector<std::shared_ptr<Connection>> dialled;
        for (int i = 0; i < 3; ++i) {
            const auto connection =
                co_await device.dial(scene.relay->key(), {MemoryNetwork::address(kRelay)});
            dialled.push_back(*connection);
            co_await async::sleep(50ms);
        }
        EXPECT_TRUE(dialled[0]->is_open());
        EXPECT_FALSE(dialled[1]->is_open()) << "or one device could have thousands";
        dialled[0]->close(0, "");
        co_await async::sleep(50ms);
        EXPECT_TRUE(dialled[2]->is_open());
        scene.network.unplug(1);
    }
    const auto again = scene.join(1);
    const auto other = scene.join(2);
    co_await async::sleep(1s);
    co_await link(*other, *again);
}

TEST(Relay, KnowsWhereADeviceIs) {
    run(come_twice());
}

Task<> change_its_network() {
    MemoryNetwork network;
    const auto port = std::make_shared<CountingPort>(network.join(kRelay).port);
    Relay relay(seed(kRelay), port);
    const auto serving = async::start(relay.run());
    Endpoint device(seed(1), network.join(1), quic::kRelayProtocol);
    const auto guest = co_await device.dial(relay.key(), {MemoryNetwork::address(kRelay)});
    EXPECT_TRUE(guest);
    co_await async::sleep(10s);
    const int before = port->all;
    network.move(kRelay, kRelay);
    co_await async::sleep(10s);
    EXPECT_EQ(port->all, before);
}

TEST(Relay, LeavesItsGuestsInPeace) {
    run(change_its_network());
}

// More than a stranger may say at once. Devices that others have built speak so, too, and older ones.
Task<> ask_often() {
    Scene scene;
    Endpoint device(seed(1), scene.network.join(1), "pelisto-relay/1");
    const auto relay = co_await device.dial(scene.relay->key(), {MemoryNetwork::address(kRelay)});
    for (int i = 0; i < 3'000; ++i) {
        const auto question = co_await async::with_timeout(1s, (*relay)->open(Direction::Both));
        if (!question || !*question) co_return ADD_FAILURE() << "after " << i;
        co_await quic::write_all(**question, Bytes(device.key().begin(), device.key().end()));
        quic::Stream(**question).finish();
        quic::RelayName name{};
        const auto size = co_await async::with_timeout(1s, quic::read_all(**question, name));
        if (!size || *size != name.size()) co_return ADD_FAILURE() << "after " << i;
    }
}

TEST(Relay, AnswersAsLongAsItIsAsked) {
    run(ask_often());
}

// On a slow line, where each question has to wait for those before it.
Task<> look_for_many() {
    Scene scene({}, 500ms);
    const auto one = scene.join(1);
    const auto other = scene.join(2);
    co_await async::sleep(5s);
    const auto dialled = co_await one->dial(other->key(), {});
    if (!dialled) co_return ADD_FAILURE() << dialled.error().text();
    const Link stands{*dialled, co_await other->accept()};
    stands.accepted->admit();
    co_await carry(stands, 1'000);
    async::TaskSet<Result<std::shared_ptr<Connection>, quic::End>> dials;
    for (int i = 100; i < 120; ++i)
        dials.spawn(one->dial(ed25519_public_key(seed(i)), {MemoryNetwork::address(9)}));
    for (int i = 0; i < 20; ++i) {
        const Duration time = co_await carry(stands, 1'000);
        EXPECT_LT(time, 2s) << i;
    }
}

TEST(Relay, IsKeptWhileManyAreLookedFor) {
    run(look_for_many());
}

// ---- Strangers ----

Task<> flood() {
    Scene scene;
    const auto one = scene.join(1);
    const auto other = scene.join(2);
    const auto third = scene.join(3);
    const Link quiet = co_await link(*one, *other);
    const Link busy = co_await link(*third, *other);
    auto flooding = async::start(carry(busy, 20'000'000));
    co_await async::sleep(1s);
    for (int i = 0; i < 10; ++i) {
        const Duration time = co_await carry(quiet, 1'000);
        EXPECT_LT(time, 50ms);
    }
    const Duration time = co_await flooding;
    EXPECT_GT(time, 9s);
    EXPECT_LT(time, 15s);
}

TEST(Relay, GivesEachDeviceItsShare) {
    run(flood());
}

Task<> pretend() {
    Scene scene;
    const auto one = scene.join(1);
    const auto other = scene.join(2);
    const Link real = co_await link(*one, *other);
    const auto name_at = [](const quic::Address& address) {
        quic::RelayName name;
        std::ranges::copy(ByteView(address.bytes()).last<8>(), name.begin());
        return name;
    };
    // Somebody's first packet, which whoever gets it answers.
    Endpoint stranger(seed(9), {.port = scene.network.join(9).port}, "test/1");
    const auto port = scene.network.join(10).port;
    const auto dialling = async::start(stranger.dial(other->key(), {MemoryNetwork::address(10)}));
    co_await port->readable();
    const ByteView first = port->receive()->bytes;
    Bytes datagram;
    quic::RelayHeader{.to = name_at(real.dialled->address()), .from = name_at(real.accepted->address())}
        .write(datagram);
    datagram.insert(datagram.end(), first.begin(), first.end());
    const std::size_t before = other->connections();
    port->send({MemoryNetwork::address(kRelay), datagram, datagram.size()});
    co_await async::sleep(100ms);
    EXPECT_EQ(other->connections(), before);

    for (std::size_t size = 0; size < 60; ++size) {
        const Bytes garbage(size, quic::RelayHeader::kFirstByte);
        port->send({MemoryNetwork::address(kRelay), garbage, std::max<std::size_t>(size, 1)});
    }
    co_await carry(real, 100'000);
}

TEST(Relay, HearsNobodyUnderAFalseName) {
    run(pretend());
}

// All devices of this machine have one address.
Task<> crowd(Limits limits) {
    const quic::Address any_port = quic::Address::parse("127.0.0.1:0").value();
    const auto place = quic::open_port(any_port).value();
    Relay relay(seed(kRelay), place, limits);
    const auto serving = async::start(relay.run());
    std::vector<std::unique_ptr<Endpoint>> devices;
    std::vector<std::shared_ptr<Connection>> guests;
    for (int i = 1; i <= 3; ++i) {
        devices.push_back(std::make_unique<Endpoint>(
            seed(i), quic::Network{.port = quic::open_port(any_port).value()}, quic::kRelayProtocol));
        const auto guest = co_await devices.back()->dial(relay.key(), place->addresses());
        guests.push_back(guest.value());
    }
    const quic::End end = co_await guests.back()->ended();
    EXPECT_EQ(end.reason, "too many devices");
    EXPECT_TRUE(guests[0]->is_open() && guests[1]->is_open());
}

TEST(Relay, TakesSoManyDevices) {
    async::Loop().run(crowd({.devices_an_address = 2}));
    async::Loop().run(crowd({.devices = 2}));
}

// Knows the relay, and does only what it is told.
struct Customer {
    Customer(Scene& scene, int device, int place)
        : port(scene.network.join(place).port),
          endpoint(seed(device), {.port = port}, quic::kRelayProtocol) {}

    // Whether there was room.
    Task<bool> come() {
        relay = (co_await endpoint.dial(ed25519_public_key(seed(kRelay)), {MemoryNetwork::address(kRelay)}))
                    .value();
        co_await async::sleep(100ms);
        co_return relay->is_open();
    }

    // What the relay calls it.
    Task<quic::RelayName> ask() {
        quic::RelayName name{};
        auto question = co_await relay->open(Direction::Both);
        co_await quic::write_all(*question, Bytes(endpoint.key().begin(), endpoint.key().end()));
        question->finish();
        co_await async::with_timeout(1s, quic::read_all(*question, name));
        co_return name;
    }

    const std::shared_ptr<quic::Port> port;
    Endpoint endpoint;
    std::shared_ptr<Connection> relay;
};

// Who has gone home keeps nobody out of the office. But whoever has two addresses would fill the relay if
// each of his devices made room for the next.
Task<> go_home() {
    Scene scene({.devices_an_address = 1});
    constexpr int kOffice = 1;
    constexpr int kHome = MemoryNetwork::kFirstWithV6;
    Customer one(scene, 11, kOffice);
    EXPECT_TRUE(co_await one.come());
    scene.network.move(kOffice, kHome + 1);
    co_await async::sleep(1s);
    Customer other(scene, 12, kOffice);
    EXPECT_TRUE(co_await other.come());
    scene.network.move(kOffice, kHome + 2);
    co_await async::sleep(1s);
    Customer third(scene, 13, kOffice);
    EXPECT_FALSE(co_await third.come());
    EXPECT_TRUE(one.relay->is_open() && other.relay->is_open());
}

TEST(Relay, CountsThoseWhoMove) {
    run(go_home());
}

// They claim to be elsewhere, and hear nothing there.
Task<> lie() {
    Scene scene({.devices_an_address = 1});
    const Customer victim(scene, 10, 2);
    Customer liar(scene, 11, 1);
    EXPECT_TRUE(co_await liar.come());
    scene.network.move(1, 2);
    co_await async::sleep(50ms);
    Customer next(scene, 12, 1);
    EXPECT_FALSE(co_await next.come()) << "it was believed";

    // What is for somebody at the relay's own address would come back to it without end.
    Customer loop(scene, 13, 3);
    EXPECT_TRUE(co_await loop.come());
    const quic::RelayName own = co_await loop.ask();
    scene.network.move(3, kRelay);
    co_await async::sleep(50ms);
    Bytes datagrams;
    for (int i = 0; i < 100; ++i) {
        quic::RelayHeader{.to = own, .from = own}.write(datagrams);
        datagrams.push_back(0);
    }
    const std::size_t before = scene.network.sent();
    loop.port->send({MemoryNetwork::address(kRelay), datagrams, quic::RelayHeader::kSize + 1});
    co_await async::sleep(500ms);
    EXPECT_LT(scene.network.sent() - before, 1'000);
}

TEST(Relay, IsNotFooledByFalseAddresses) {
    run(lie());
}

Task<> whole_life() {
    Scene scene;
    const auto one = scene.join(1);
    const auto other = scene.join(2);
    const Link whole = co_await link(*one, *other);
    co_await carry(whole, 10'000);
    co_await one->shut_down(0, "");
    co_await whole.accepted->ended();
    co_await scene.relay->shut_down();
}

TEST(Relay, CanBeDroppedAtAnyMoment) {
    EXPECT_GT(async::testing::abandon_everywhere(whole_life, [] {}), 20);
}

TEST(RelayHeader, KeepsTheFormThatOthersKnow) {
    Bytes bytes;
    quic::RelayHeader{.to = {1, 2, 3, 4, 5, 6, 7, 8}, .from = {9, 10, 11, 12, 13, 14, 15, 16}}.write(bytes);
    EXPECT_EQ(to_hex(bytes), "200102030405060708090a0b0c0d0e0f10");
}

TEST(RelayPlace, IsReadStrictly) {
    const std::string key = to_hex(ed25519_public_key(seed(kRelay)));
    for (const std::string end : {"@relay.example:4433", "@192.0.2.1:1", "@[2001:db8::1]:4433"}) {
        const auto place = quic::RelayPlace::parse(key + end);
        ASSERT_TRUE(place) << end;
        EXPECT_EQ(place->text(), key + end);
    }
    for (const std::string wrong : {"", "@", "relay.example:4433", "@relay.example:4433", "00@relay:1"})
        EXPECT_FALSE(quic::RelayPlace::parse(wrong)) << wrong;
    for (const std::string end : {"", "@", "@:4433", "@relay.example", "@relay.example:0", "@relay:99999"})
        EXPECT_FALSE(quic::RelayPlace::parse(key + end)) << end;
}

}  // namespace
}  // namespace pelisto::relay
