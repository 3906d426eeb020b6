/*
 * Checks the bytes of announcements, the limits that a Discovery keeps, and the way from a key to
 * an open connection. Coroutines hold the steps of most tests, and a loop runs them: with virtual
 * time over a MemoryNetwork or a scripted neighbourhood, without it where real sockets are used.
 * The last test needs the multicast port and skips itself if it cannot open it.
 */
#include "quic/discovery.h"

#include "quic/endpoint.h"
#include "quic/testing.h"
#include "quic/udp_socket.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>

namespace pelisto::quic {
namespace {

using namespace std::chrono_literals;
using async::Loop;
using async::Task;
using testing::MemoryNetwork;
using testing::seed;

TEST(Discovery, OnlyWhoKnowsTheKeyRecognisesAnAnnouncement) {
    const Key device = ed25519_public_key(seed(1));
    const auto sent = Announcement::make(Announcement::Kind::Answer, 5'000, device);
    const Bytes bytes = sent.bytes();
    EXPECT_EQ(bytes.size(), 31);
    const auto heard = Announcement::read(bytes);
    ASSERT_TRUE(heard);
    EXPECT_EQ(*heard, sent);
    EXPECT_TRUE(heard->means(device));
    EXPECT_FALSE(heard->means(ed25519_public_key(seed(2))));

    // Each byte counts: a changed magic is refused by read(), while a kind changed from 1 to 0 is
    // still read, as a question, but no longer fits the mark.
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        Bytes changed = bytes;
        changed[i] ^= 1;
        const auto other = Announcement::read(changed);
        EXPECT_FALSE(other && other->means(device)) << i;
    }
    EXPECT_FALSE(Announcement::read(ByteView(bytes).first(30)));
}

// Devices that others have built send the same bytes.
TEST(Discovery, KeepsTheFormThatOthersKnow) {
    // Fixed bytes catch what the round trip above cannot: a change of the form made in writing and
    // reading alike.
    Key device;
    std::ranges::copy(*from_hex("d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a"),
                      device.begin());
    for (const auto& [bytes, kind] : {
             std::pair("504c443100c350000102030405060776eaccb7473ed4c1bc53be5d8a4f16e0",
                       Announcement::Kind::Question),
             std::pair("504c443101c3500001020304050607a6f52c6d4b799df9b838e5b88c945538",
                       Announcement::Kind::Answer),
         }) {
        const auto heard = Announcement::read(*from_hex(bytes));
        ASSERT_TRUE(heard);
        EXPECT_EQ(heard->kind, kind);
        EXPECT_EQ(heard->port, 50'000);
        EXPECT_TRUE(heard->means(device));
        EXPECT_EQ(to_hex(heard->bytes()), bytes);
    }
}

Task<> find() {
    MemoryNetwork network({.delay = 5ms});
    Endpoint one(seed(1), network.join(1), "test/1");
    const Key late_key = ed25519_public_key(seed(3));
    // Nobody has joined as 77. The attempt there keeps dial() going: with none running it would
    // give up after 1.2 s, long before the device comes at 5 s.
    auto dialling = async::start(one.dial(late_key, {MemoryNetwork::address(77)}));
    co_await async::sleep(5s);
    Endpoint late(seed(3), network.join(3), "test/1");  // it has just woken up
    const async::Instant start = async::MonoClock::now();
    const auto found = co_await dialling;
    EXPECT_TRUE(found);
    // Questions are a second apart by now, so the next one is due within 1000 ms; the other 100
    // are for the answer and the handshake.
    EXPECT_LE(async::MonoClock::now() - start, 1100ms);
}

TEST(Discovery, FindsADeviceThatComesLater) {
    Loop loop(Loop::Time::Virtual);
    loop.run(find());
}

Task<std::size_t> count_found(Discovery::Search& search) {
    std::size_t count = 0;
    while (co_await async::with_timeout(1s, search.next())) ++count;
    co_return count;
}

// Whoever wants to keep others from finding a device, and knows its key.
Task<> be_misled() {
    MemoryNetwork network({.delay = 5ms});
    const Key device = ed25519_public_key(seed(3));
    const auto call = [&](int sender, std::uint16_t port) {
        network.join(sender).neighbourhood->send(
            Announcement::make(Announcement::Kind::Answer, port, device).bytes());
    };
    Discovery discovery(ed25519_public_key(seed(1)), 5'000, network.join(1).neighbourhood);
    Discovery::Search search(discovery, device);
    // 500 ports of one sender, each with a right mark: four are believed. The bound of 10 leaves
    // room to change kMostOfOneSender.
    for (std::uint16_t port = 1; port <= 500; ++port) call(9, port);
    const std::size_t of_one = co_await count_found(search);
    EXPECT_LT(of_one, 10);
    // The device itself is a new sender and gets the fifth of the 64 places.
    call(3, 5'000);
    const auto found = co_await async::with_timeout(1s, search.next());
    EXPECT_EQ(found, MemoryNetwork::address(3).with_port(5'000));
    // 200 senders with one address each stay under the limit per sender, so the common one has to
    // stop them: 64 less the 5 already known leaves 59.
    for (int sender = 100; sender < 300; ++sender) call(sender, 5'000);
    const std::size_t of_many = co_await count_found(search);
    EXPECT_LT(of_many, 100);
}

TEST(Discovery, BelievesNobodyTooMuch) {
    Loop loop(Loop::Time::Virtual);
    loop.run(be_misled());
}

// Somebody calls the same without end.
class Shouting final : public Neighbourhood {
public:
    explicit Shouting(Address from, Bytes call = {}) : from_(from), call_(std::move(call)) {}

    void send(ByteView) override {}
    // The end at kAll lets a discovery without a limit per turn fail the test instead of hanging
    // it.
    std::optional<Heard> receive() override {
        if (heard == kAll) return std::nullopt;
        ++heard;
        return Heard{from_, call_};
    }
    // Ready at once while there is more, and then not for an hour, so that the discovery waits
    // instead of spinning.
    Task<> readable() override { co_await async::sleep(heard < kAll ? 0s : 1h); }
    void look_again() override {}

    static constexpr int kAll = 10'000;
    int heard = 0;

private:
    const Address from_;
    const Bytes call_;
};

Task<> hear_shouting() {
    const auto neighbourhood = std::make_shared<Shouting>(MemoryNetwork::address(9));
    const Discovery discovery(ed25519_public_key(seed(1)), 5'000, neighbourhood);
    while (neighbourhood->heard == 0) co_await async::yield();
    // The empty call is refused by Announcement::read(), but still counts for the turn, which ends
    // after 100.
    EXPECT_LT(neighbourhood->heard, 1'000) << "before anybody else had a turn";
}

TEST(Discovery, LeavesTheOthersTheirTurn) {
    Loop loop(Loop::Time::Virtual);
    loop.run(hear_shouting());
}

// Without a network, the system names no sender.
Task<> find_without_network() {
    const Key device = ed25519_public_key(seed(3));
    Discovery discovery(
        ed25519_public_key(seed(1)), 5'000,
        std::make_shared<Shouting>(Address().with_port(47'174),
                                   Announcement::make(Announcement::Kind::Answer, 5'000, device).bytes()));
    Discovery::Search search(discovery, device);
    const auto found = co_await async::with_timeout(1s, search.next());
    EXPECT_EQ(found, *Address::parse("127.0.0.1:5000"));
}

TEST(Discovery, FindsThisMachineWithoutANetwork) {
    Loop loop(Loop::Time::Virtual);
    loop.run(find_without_network());
}

// Over the machine's own interfaces, the one for itself at least.
Task<> find_on_this_machine() {
    const auto one = open_network();
    const auto other = open_network();
    Endpoint from(seed(1), *one, "test/1");
    Endpoint to(seed(2), *other, "test/1");
    const auto found = co_await from.dial(to.key(), {});
    EXPECT_TRUE(found) << found.error().text();
}

// The random salt sets this call apart from those of others, so it is enough to compare the bytes.
Task<> hear(UdpSocket& socket, Bytes call) {
    Bytes heard(call.size());
    while (heard != call) {  // others on this machine call, too
        co_await socket.readable();
        iovec part{heard.data(), heard.size()};
        msghdr message{};
        message.msg_iov = &part;
        message.msg_iovlen = 1;
        Address from;
        socket.receive(from, message);
    }
}

// They listen at the same place, too.
Task<> call_whoever_listens(UdpSocket socket) {
    // Index 0 leaves the choice of the interface to the address, here loopback, so that no network
    // is needed.
    const ip_mreqn group{{::inet_addr("239.255.80.76")}, {::htonl(INADDR_LOOPBACK)}, 0};
    EXPECT_TRUE(socket.set(IPPROTO_IP, IP_ADD_MEMBERSHIP, group));
    EXPECT_TRUE(socket.set(IPPROTO_IP, IP_MULTICAST_ALL, 0));  // or it hears all groups of this machine
    EXPECT_TRUE(!socket.has_v6() || socket.set(IPPROTO_IPV6, IPV6_MULTICAST_ALL, 0));
    const Bytes call = Announcement::make(Announcement::Kind::Question, 1, Key()).bytes();
    const auto network = open_network();
    network->neighbourhood->send(call);
    const auto heard = co_await async::with_timeout(10s, hear(socket, call));
    EXPECT_TRUE(heard);
}

TEST(Discovery, FindsAnotherProgramOfThisMachine) {
    Loop loop;
    // Opened before open_network() is called, so the neighbourhood has to get along with a socket
    // that already holds the port.
    auto socket = UdpSocket::open(*Address::parse("0.0.0.0:47174"), UdpSocket::Sharing::Port);
    if (!socket) GTEST_SKIP() << "somebody else has the port";
    loop.run(call_whoever_listens(*std::move(socket)));
    loop.run(find_on_this_machine());
}

}  // namespace
}  // namespace pelisto::quic
