/*
 * Runs real endpoints against each other, and against hand-made strangers, over a network in
 * memory whose delay, loss, width and places each test sets. Most scenarios are coroutines started
 * by run() on a loop with virtual time, so that limits of a few milliseconds can be checked
 * closely. An ordinary scenario lets link() dial, accept and admit, and then works with the two
 * ends in a Link. Scenarios about strangers leave link() out, because it admits the peer, or build
 * single packets and send them through a bare port. The endpoints refer to their network and the
 * tasks to their endpoints, so objects are declared in that order and go in the reverse one.
 */
#include "quic/endpoint.h"

#include "async/testing.h"
#include "quic/stranger_testing.h"
#include "quic/testing.h"

#include <random>

#include <gtest/gtest.h>

namespace pelisto::quic {
namespace {

using namespace std::chrono_literals;
using async::Loop;
using async::Task;
using testing::MemoryNetwork;
using testing::seed;
using testing::Stranger;

// Endpoints meet only when both name this. Tests about refusals and failing handshakes pass
// "other/1" or an empty name instead.
constexpr const char* kProtocol = "test/1";

// Each call gets a loop of its own, so no scenario sees the tasks or the time of another. With
// virtual time a scenario may sleep for an hour without the test taking one.
void run(Task<> task) {
    Loop loop(Loop::Time::Virtual);
    loop.run(std::move(task));
}

// The two ends of one connection. Holding both keeps them usable after the coroutine that made
// them has returned.
struct Link {
    std::shared_ptr<Connection> dialled;
    std::shared_ptr<Connection> accepted;
};

// Dialling and accepting have to run together, since neither is over without the other end's part.
// accept() hands out whichever peer arrives first, so nobody else should be dialling the target
// meanwhile. The peer is admitted at once, which lifts the limits for strangers.
Task<Link> link(Endpoint& from, Endpoint& to, Address address) {
    auto [dialled, accepted] = co_await async::join(from.dial(to.key(), {address}), to.accept());
    EXPECT_TRUE(dialled) << dialled.error().text();
    accepted->admit();
    co_return Link{*dialled, std::move(accepted)};
}

// Two devices with a link between them.
struct Pair {
    // The network comes first among the members because both endpoints join it as they are made.
    // It is also destroyed last, after the endpoints that use it.
    explicit Pair(const MemoryNetwork::Line& line = {.delay = 5ms}) : network(line) {}
    Task<Link> link() { return quic::link(one, other, MemoryNetwork::address(2)); }

    MemoryNetwork network;
    Endpoint one{seed(1), network.join(1), kProtocol};
    Endpoint other{seed(2), network.join(2), kProtocol};
};

// The second term shifts each run of 256 bytes by one: byte 0 is 0, and byte 256 is 7936 + 1,
// which leaves 1. So the pattern repeats only after 65,536 bytes, and pieces that are lost or
// swapped show up in a comparison.
Bytes pattern(std::size_t size) {
    Bytes bytes(size);
    for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<std::uint8_t>(i * 31 + i / 256);
    return bytes;
}

// A read of zero bytes means the end of the stream, which is clear only because the piece has
// room. After an error it returns what came so far, so the caller's comparison can fail as well.
Task<Bytes> read_to_end(Stream stream) {
    Bytes all;
    Bytes piece(10'000);
    for (;;) {
        const auto size = co_await stream.read_some(piece);
        EXPECT_TRUE(size) << size.error().text();
        if (!size || *size == 0) co_return all;
        all.insert(all.end(), piece.begin(), piece.begin() + static_cast<std::ptrdiff_t>(*size));
    }
}

// Takes the stream and the bytes by value, because it mostly runs as a task beside its caller. The
// end has to be marked with finish() before delivered() can report that everything has arrived.
Task<> send_all(Stream stream, Bytes bytes) {
    const auto written = co_await write_all(stream, std::move(bytes));
    EXPECT_TRUE(written);
    stream.finish();
    const auto delivered = co_await stream.delivered();
    EXPECT_TRUE(delivered);
}

// What counts here is what the reader got. The sender's task is not awaited, unlike in
// carry_both_ways.
Task<> carry_once(std::shared_ptr<Connection> from, std::shared_ptr<Connection> to) {
    const Bytes sent = pattern(1'000'000);
    const auto out = co_await from->open(Direction::One);
    // Sending must be under way before the other end accepts: opening a QUIC stream says nothing
    // on the wire, so the peer learns of it with its first frame.
    const auto sending = async::start(send_all(*out, sent));
    const auto in = co_await to->accept(Direction::One);
    const Bytes heard = co_await read_to_end(*in);
    EXPECT_TRUE(heard == sent);
}

Task<> carry_both_ways(Link link) {
    const Bytes sent = pattern(300'000);
    for (const Direction direction : {Direction::Both, Direction::One}) {
        // The second pair swaps the ends, so both the dialler and the one who accepted open
        // streams of both kinds: four transfers in all.
        for (const auto& [from, to] :
             {std::pair(link.dialled, link.accepted), {link.accepted, link.dialled}}) {
            const auto out = co_await from->open(direction);
            async::Running<void> sending = async::start(send_all(*out, sent));
            const auto in = co_await to->accept(direction);
            const Bytes heard = co_await read_to_end(*in);
            EXPECT_TRUE(heard == sent);
            // A two-way stream is over only when both directions are. The reader has nothing to
            // send, so it finishes its own side straight away. The copy is needed because the
            // result is const.
            if (direction == Direction::Both) EXPECT_TRUE(Stream(*in).finish());
            co_await sending;
        }
    }
}

// One life of a connection on the given line: bulk data, many short streams, and a farewell with
// code and reason. Then both endpoints are shut down.
Task<> carry(MemoryNetwork::Line line) {
    Pair pair(line);
    const Link link = co_await pair.link();
    co_await carry_both_ways(link);

    // More streams in a row than may be open at once.
    for (int i = 0; i < 250; ++i) {
        // Each round ends its stream empty and reads that end on the other side, which makes room
        // for later ones. Without that, opening would come to a halt at the limit on open streams.
        auto out = co_await link.dialled->open(Direction::One);
        if (!out) break;
        out->finish();
        const auto in = co_await link.accepted->accept(Direction::One);
        const Bytes nothing = co_await read_to_end(*in);
        EXPECT_TRUE(nothing.empty());
    }
    // The loop leaves without a word when open() fails. If the connection had ended, it would show
    // here.
    EXPECT_TRUE(link.dialled->is_open());

    // The other end has to hear exactly this code and reason, and that it was the peer who ended
    // the connection.
    link.dialled->close(7, "enough");
    const End end = co_await link.accepted->ended();
    EXPECT_EQ(end.by, End::By::Peer);
    EXPECT_EQ(end.code, 7);
    EXPECT_EQ(end.reason, "enough");
    co_await pair.one.shut_down(0, "");
    co_await pair.other.shut_down(0, "");
    // shut_down() has waited for late packets on both sides, so neither endpoint may still count
    // the connection.
    EXPECT_EQ(pair.one.connections() + pair.other.connections(), 0);
}

// A line with the default settings, a longer way, and one where packets get lost, so that data has
// to be sent again.
TEST(Endpoint, CarriesStreamsBothWays) {
    run(carry({}));
    run(carry({.delay = 25ms}));
    run(carry({.delay = 5ms, .drop_every = 50}));
}

// Port 0 lets the system choose a free port, and addresses() then tells which one it was. The
// dialler asks for an IPv4 address both times, also when it dials the IPv6 loopback.
Task<> over_sockets() {
    for (const char* address : {"127.0.0.1:0", "[::1]:0"}) {
        const auto one = open_port(*Address::parse("0.0.0.0:0"));
        const auto other = open_port(*Address::parse(address));
        if (!other) continue;  // a machine without IPv6
        Endpoint from(seed(1), {*one, nullptr}, kProtocol);
        Endpoint to(seed(2), {*other, nullptr}, kProtocol);
        const Link link = co_await quic::link(from, to, to.addresses().front());
        EXPECT_TRUE(link.accepted->address().is_loopback());
        co_await carry_both_ways(link);

        // This counts on nobody listening on port 9 of this machine. The system reports that at
        // once, and dial() should pass it on as a refusal.
        const auto refused = co_await from.dial(to.key(), {to.addresses().front().with_port(9)});
        EXPECT_EQ(refused.error().by, End::By::Refused) << "instead of waiting for an answer";
    }
}

// The system's sockets know nothing of virtual time, so this loop runs on the ordinary clock and
// run() is not used.
TEST(Endpoint, CarriesStreamsOverSockets) {
    Loop loop;
    loop.run(over_sockets());
}

// Three ways for a stream to end early: the writer resets it, the reader stops it, or the
// connection closes. In each case the other side must learn which one it was.
Task<> end_streams_early() {
    Pair pair;
    const Link link = co_await pair.link();
    Bytes ten(10);

    auto out = co_await link.dialled->open(Direction::One);
    co_await write_all(*out, ten);
    auto in = co_await link.accepted->accept(Direction::One);
    // The ten bytes are read before the reset, so that the next read can meet nothing but the
    // reset and its code.
    co_await read_all(*in, ten);
    out->reset(77);
    const auto reset = co_await in->read_some(ten);
    EXPECT_EQ(reset.error(), (StreamEnd{StreamEnd::By::Reset, 77}));

    // A writer that waits for room learns that nobody reads any more.
    out = co_await link.dialled->open(Direction::One);
    // 8 MiB are more than the reader's side takes in unread, so the write stays blocked until
    // something ends it.
    auto blocked = async::start(write_all(*out, Bytes(8 << 20)));
    in = co_await link.accepted->accept(Direction::One);
    // Gives the writer time to fill all the room there is. The check after it makes sure that it
    // is really waiting; otherwise stop() would prove nothing about a blocked writer.
    co_await async::sleep(1s);
    EXPECT_TRUE(blocked.is_running());
    in->stop(79);
    const auto stopped = co_await blocked;
    EXPECT_EQ(stopped.error().by, StreamEnd::By::Stopped);

    // And one whose connection ends.
    out = co_await link.dialled->open(Direction::One);
    blocked = async::start(write_all(*out, Bytes(8 << 20)));
    co_await async::sleep(1s);
    // Closed by the far end, and the writer still gets the code: 1 comes back as the end of the
    // stream by its connection.
    link.accepted->close(1, "");
    const auto closed = co_await blocked;
    EXPECT_EQ(closed.error(), (StreamEnd{StreamEnd::By::Connection, 1}));
}

TEST(Endpoint, TellsWhyAStreamEnds) {
    run(end_streams_early());
}

// Twelve streams of 4 MiB each, 48 MiB in all, are written and not read. A small stream opened
// after them must still get through at once.
Task<> leave_streams_unread() {
    Pair pair;
    const Link link = co_await pair.link();
    async::TaskSet<StreamResult<void>> writers;
    for (int i = 0; i < 12; ++i) {
        const auto out = co_await link.dialled->open(Direction::One);
        writers.spawn(write_all(*out, Bytes(4 << 20)));
    }
    // Lets the twelve writers use up whatever room they get before the small stream is opened.
    co_await async::sleep(2s);
    auto control = co_await link.dialled->open(Direction::Both);
    control->set_priority(2);
    const async::Instant start = async::MonoClock::now();
    co_await write_all(*control, Bytes(10));
    co_await link.accepted->accept(Direction::Both);
    // The way alone takes 5ms, so the ten bytes may lose at most another 5ms behind the waiting
    // bulk data.
    EXPECT_LE(async::MonoClock::now() - start, 10ms);
    EXPECT_EQ(writers.size(), 12);
}

// Nobody takes them, so there is an end to what the peer may open, also if each of them is over at once.
Task<> pile_up(std::size_t size) {
    Pair pair;
    const Link link = co_await pair.link();
    for (const Direction direction : {Direction::Both, Direction::One}) {
        // Counted anew for each direction, as QUIC has a separate limit for each. The bound of
        // 1'000 only makes the loop end if there were no limit.
        int opened = 0;
        for (; opened < 1'000; ++opened) {
            auto stream = co_await async::with_timeout(1s, link.dialled->open(direction));
            if (!stream) break;
            co_await write_all(**stream, Bytes(size));
            // Lets the stream and its bytes go out before it is reset, so that the peer hears of
            // it.
            co_await async::sleep(1ms);
            (*stream)->reset(0);
            (*stream)->stop(0);
        }
        EXPECT_LE(opened, 100);
        // Taking the streams has to make room again. After exactly as many accepts as there were
        // streams, the next open() must succeed within a second.
        for (int taken = 0; taken < opened; ++taken) co_await link.accepted->accept(direction);
        const auto next = co_await async::with_timeout(1s, link.dialled->open(direction));
        EXPECT_TRUE(next);
    }
}

TEST(Endpoint, StreamsThatNobodyTakesHaveAnEnd) {
    run(pile_up(10));
    run(pile_up(0));
}

TEST(Endpoint, UnreadStreamsHoldNobodyUp) {
    run(leave_streams_unread());
}

// Each refusal is tried against the same endpoint, which must not hand out any of these peers.
// After that, an honest dial shows that it still works.
Task<> refuse() {
    MemoryNetwork network({.delay = 5ms});
    Endpoint one(seed(1), network.join(1), kProtocol);
    Endpoint other(seed(2), network.join(2), kProtocol);
    Endpoint foreign(seed(3), network.join(3), "other/1");
    Endpoint nameless(seed(4), network.join(4), "");
    const Address address = MemoryNetwork::address(2);

    // The device at this address proves the key of seed 2, but the key of seed 9 was asked for.
    // The dialler itself breaks this off, hence a fault and not an end by the peer.
    const auto impostor = co_await one.dial(ed25519_public_key(seed(9)), {address});
    EXPECT_EQ(impostor.error().by, End::By::Fault);
    for (Endpoint* stranger : {&foreign, &nameless}) {
        // Either outcome is right here: the dial fails, or it yields a connection that the other
        // end closes a moment later.
        const auto refused = co_await stranger->dial(other.key(), {address});
        if (refused) {
            const End end = co_await (*refused)->ended();  // a refusal may come after the dialler's last step
            EXPECT_EQ(end.by, End::By::Peer);
        }
    }
    // Covers all three attempts above: none of them may have reached accept(), neither the wrong
    // key nor the two wrong protocols.
    const auto accepted = co_await async::with_timeout(1s, other.accept());
    EXPECT_FALSE(accepted);

    const async::Instant start = async::MonoClock::now();
    const auto silent = co_await one.dial(other.key(), {MemoryNetwork::address(77)});
    EXPECT_TRUE(silent) << "found on the network although the known address is dead";
    EXPECT_LT(async::MonoClock::now() - start, 1s);
    // Nobody on the network has this key and no address is given, so silence is all there is to
    // report.
    const auto nobody = co_await one.dial(ed25519_public_key(seed(9)), {});
    EXPECT_EQ(nobody.error().by, End::By::Silence);
}

TEST(Endpoint, MeetsOnlyTheKeyAndTheProtocolThatWereDialled) {
    run(refuse());
}

// A stranger may open one stream and send little, until he is welcome.
Task<> hold_strangers() {
    Pair pair;
    // link() would admit the peer, so the two halves are joined by hand here.
    const auto [dialled, accepted] = co_await async::join(
        pair.one.dial(pair.other.key(), {MemoryNetwork::address(2)}), pair.other.accept());
    const auto out = co_await (*dialled)->open(Direction::Both);
    auto writing = async::start(write_all(*out, Bytes(2 << 20)));
    // The first stream stays open, so a second one has to wait: ten seconds without a result show
    // that it is held back.
    const auto second = co_await async::with_timeout(10s, (*dialled)->open(Direction::Both));
    EXPECT_FALSE(second);
    const auto in = co_await accepted->accept(Direction::Both);
    Bytes all(2 << 20);
    auto reading = async::start(read_all(*in, all));
    // The timeout gives up waiting, not the reading itself: the same task is awaited again after
    // admit(). Accepting the stream works before that, but its 2 MiB don't all come through.
    const auto early = co_await async::with_timeout(10s, reading);
    EXPECT_FALSE(early);
    accepted->admit();
    const auto size = co_await reading;
    EXPECT_EQ(*size, all.size());
    const auto third = co_await (*dialled)->open(Direction::One);
    EXPECT_TRUE(third);
    accepted->close(0, "");
    // Checked right after close(), without a pause, so the memory has to be given back at that
    // moment and not when the connection is finally forgotten.
    EXPECT_EQ(accepted->memory(), 0) << "or hundreds that end in a second take more than those that stay";
}

// Single bytes with gaps between them take a hundred times their size.
Task<> scatter_bytes() {
    MemoryNetwork network;
    const auto port = network.join(1).port;
    const Address address = MemoryNetwork::address(2);
    Endpoint target(seed(2), network.join(2), kProtocol);
    Stranger stranger(1, target.key(), kProtocol);
    stranger.dial();
    co_await stranger.talk(*port, address, 100ms);
    const auto accepted = co_await target.accept();
    std::int64_t stream = -1;
    EXPECT_EQ(ngtcp2_conn_open_bidi_stream(stranger.connection, &stream, nullptr), 0);
    // Offsets 1, 3, 5 and so on leave a gap before each byte. Byte 0 is never sent, so nothing can
    // be handed to a reader and all of it has to be kept. Six bytes a frame make 167 frames a
    // packet, so 24 packets cover the range.
    for (int at = 1; at < 8'000;) {
        Bytes frames;  // STREAM, with an offset and one byte each
        for (; frames.size() < 1'000; at += 2) {
            // The offset is a QUIC number of two bytes, marked by 0x40 in the first. Offset 301
            // becomes 0x41 0x2d. This holds up to 16,383, well above what the loop reaches.
            const auto high = static_cast<std::uint8_t>(0x40 | at >> 8);
            frames.insert(frames.end(), {0x0e, 0, high, static_cast<std::uint8_t>(at), 1, 0});
        }
        const ByteView packet = stranger.packet_of(frames, stream);
        port->send({address, packet, packet.size()});
        co_await stranger.talk(*port, address, 10ms);
    }
    EXPECT_FALSE(accepted->is_open());
}

TEST(Endpoint, StrangersHaveLittleRoom) {
    run(hold_strangers());
    run(scatter_bytes());
}

// Many begin a handshake and vanish, or fail at once; somebody else still gets in.
Task<> flood(std::string protocol, int first, Duration until_they_vanish, std::size_t most) {
    // With 5ms each way an answer takes 10ms. Strangers who vanish after 1ms have sent something
    // and heard nothing; after 12ms they have had one answer.
    MemoryNetwork network({.delay = 5ms});
    Endpoint target(seed(2), network.join(2), kProtocol);
    Endpoint friendly(seed(3), network.join(first + 300), kProtocol);  // their neighbour
    std::vector<std::unique_ptr<Endpoint>> strangers;
    // Declared after the strangers, so that the dialling tasks are dropped before the endpoints
    // they run on.
    async::TaskSet<Result<std::shared_ptr<Connection>, End>> dials;
    for (int i = first; i < first + 300; ++i) {
        strangers.push_back(std::make_unique<Endpoint>(seed(i), network.join(i), protocol));
        dials.spawn(strangers.back()->dial(target.key(), {MemoryNetwork::address(2)}));
    }
    co_await async::sleep(until_they_vanish);
    for (int i = first; i < first + 300; ++i) network.unplug(i);
    co_await async::sleep(100ms);
    EXPECT_LE(target.connections(), most);
    co_await async::sleep(1s);
    // The newcomer has to get in within 50ms, which is five round trips, so it can't be left
    // waiting for the vanished ones to time out.
    const async::Instant start = async::MonoClock::now();
    const auto in = co_await friendly.dial(target.key(), {MemoryNetwork::address(2)});
    EXPECT_TRUE(in);
    EXPECT_LE(async::MonoClock::now() - start, 50ms);
}

TEST(Endpoint, HalfAHandshakeKeepsNobodyOut) {
    // The 1ms cases allow no more than 16 connections, whether the protocol is the right one or
    // not: nobody has answered from his address yet.
    run(flood(kProtocol, 100, 1ms, 16));
    run(flood("other/1", 100, 1ms, 16));

    // 16 are in by then, and all have proved their addresses: those of one customer, and of many.
    run(flood(kProtocol, MemoryNetwork::kFirstWithV6, 12ms, 48));
    // Beside the 16 that are in, this leaves 256 for places all over the network, and the call
    // above leaves 32.
    run(flood(kProtocol, 100, 12ms, 272));
}

// One who claims to answer slowly would be kept for a minute after his end, and so would thousands of others.
Task<> see_off() {
    MemoryNetwork network;
    Endpoint target(seed(2), network.join(2), kProtocol);
    Stranger slow(1, target.key(), kProtocol);
    // In nanoseconds, so 16 seconds. QUIC keeps a closed connection for about three probe
    // timeouts, each of which includes this delay: 48 seconds and more. It has to be set before
    // dial(), which sends the parameters.
    slow.parameters.max_ack_delay = 16'000'000'000;
    slow.dial();
    co_await slow.talk(*network.join(1).port, MemoryNetwork::address(2), 100ms);
    const auto accepted = co_await target.accept();
    accepted->close(0, "");
    co_await async::sleep(2s);
    EXPECT_EQ(target.connections(), 0);
}

TEST(Endpoint, ForgetsStrangersSoon) {
    run(see_off());
}

// The farewell is lost, while the other end sends.
Task<> close_in_a_gap() {
    // At this speed 1 MiB takes a good 200ms, so the other end is still sending when the gap
    // begins after 100ms.
    Pair pair({.delay = 20ms, .bytes_a_second = 5'000'000});
    const Link link = co_await pair.link();
    const auto out = co_await link.accepted->open(Direction::One);
    const auto sending = async::start(write_all(*out, Bytes(1 << 20)));
    co_await async::sleep(100ms);
    // Unplugged before close(), so that the farewell can't get out. When the line is back, packets
    // of the other end arrive for a closed connection and must be answered with the farewell
    // again.
    pair.network.unplug(1);
    link.dialled->close(0, "");
    co_await async::sleep(200ms);
    pair.network.plug_in(1);
    const auto end = co_await async::with_timeout(1s, link.accepted->ended());
    EXPECT_TRUE(end) << "it heard nothing for a minute";
}

TEST(Endpoint, TellsOfItsEndAfterAGap) {
    run(close_in_a_gap());
}

// In the name of the target itself, so that its farewell finds the connection that has failed.
Task<> answer_itself() {
    MemoryNetwork network({.delay = 1ms});
    const auto port = network.join(1).port;
    const Endpoint target(seed(2), network.join(2), kProtocol);
    // From here on, what leaves this port comes from the target's own address, so the answers go
    // there too.
    network.move(1, 2);
    // The wrong protocol makes the handshake fail, which is what brings about the farewell.
    Stranger stranger(1, target.key(), "other/1");
    // Both ids are the same, so a packet addressed to the stranger also fits the target's own
    // connection.
    stranger.id_of_peer = stranger.first_id;
    stranger.dial();
    const ByteView first = stranger.next_packet();
    port->send({MemoryNetwork::address(2), first, first.size()});
    co_await async::sleep(1s);
    // One packet is the stranger's own, so more than one means that the target has answered. The
    // upper bound would soon be passed if each farewell brought about the next.
    EXPECT_GT(network.sent(), 1);
    EXPECT_LT(network.sent(), 10);
}

TEST(Endpoint, IsNotBusyWithItsOwnFarewells) {
    run(answer_itself());
}

// The same datagram again and again, and no room for answers.
class Flood final : public Port {
public:
    // The datagram is kept for the life of the port and is the same for each receive().
    explicit Flood(Bytes datagram) : datagram_(std::move(datagram)) {}

    // Counts only what was accepted. While there is no room it returns false, and the caller has
    // to decide whether to keep the datagram or drop it.
    bool send(const Burst&) override {
        sent += has_room;
        return has_room;
    }
    std::optional<Burst> receive() override {
        if (taken == kAll) return std::nullopt;
        ++taken;
        return Burst{MemoryNetwork::address(9), datagram_, datagram_.size()};
    }
    // Ready at once as long as datagrams are left. After the last one, the hour's sleep makes the
    // port look quiet.
    Task<> readable() override { co_await async::sleep(taken < kAll ? 0s : 1h); }
    // Also returns after a second when there is still no room. A sender that waits here and tries
    // again will notice within a second that has_room has changed.
    Task<> writable() override { co_await async::sleep(has_room ? 0s : 1s); }
    Task<> network_changed() override { co_await async::sleep(1h); }
    std::vector<Address> addresses() const override { return {}; }

    static constexpr int kAll = 10'000;
    int taken = 0;
    int sent = 0;
    bool has_room = false;

private:
    const Bytes datagram_;
};

// First many datagrams without any room for answers, then room. The first half shows that reading
// leaves others their turn, the second that answers didn't pile up.
Task<> hold_out(Bytes datagram) {
    const auto port = std::make_shared<Flood>(std::move(datagram));
    const Endpoint target(seed(2), {.port = port}, kProtocol);
    while (port->taken == 0) co_await async::yield();
    // Looks at the first moment at which this task sees anything taken. An endpoint that read on
    // without a pause would have taken all 10'000 by then.
    EXPECT_LT(port->taken, 1'000) << "before anybody else had a turn";
    while (port->taken < Flood::kAll) co_await async::yield();
    port->has_room = true;
    // Ten seconds are plenty for anything that waits in writable(), which returns after a second
    // at the latest.
    co_await async::sleep(10s);
    EXPECT_LT(port->sent, 10) << "were kept";
}

// What a relay sends here and is for somebody else.
Task<> skip_foreign() {
    // Flood names address 9 as the sender, the same one that is set as the relay below, so these
    // datagrams count as the relay's.
    const auto port = std::make_shared<Flood>(Bytes(60, RelayHeader::kFirstByte));
    RelayedPort relayed(port);
    relayed.use_relay(MemoryNetwork::address(9), {});
    relayed.receive();
    // One receive() takes one datagram, also when it yields nothing for this endpoint. Looping
    // until something fits would go through all 10'000.
    EXPECT_EQ(port->taken, 1) << "before anybody else had a turn";
    // Nothing else here suspends; this makes the function a coroutine, as run() needs a task.
    co_return;
}

TEST(Endpoint, HoldsOutAgainstGarbage) {
    run(skip_foreign());
    run(hold_out({}));
    // The first byte has the form of a short QUIC header, as packets of a running connection have
    // it, but the target has no such connection.
    run(hold_out(Bytes(60, 0x40)));
}

// What no program of ours says, and anybody may. Each of these has ended programs inside the library.
Task<> hear_strangers() {
    // All strangers speak to the same target, one after the other, so it has to outlive each of
    // them. At the end an honest peer must still get in.
    MemoryNetwork network;
    const auto port = network.join(1).port;
    Endpoint target(seed(2), network.join(2), kProtocol);
    const Address address = MemoryNetwork::address(2);

    // A ClientHello without the transport parameters (extension 57).
    Stranger silent(1, target.key(), kProtocol);
    silent.change = [&](std::uint8_t, std::span<std::uint8_t> frames) {
        const std::string_view hello = text_of(frames);
        // The connection id stands inside the transport parameters, so the nearest 0x0039 before
        // it is the head of their extension. The length is given because the text begins with a
        // zero byte.
        const auto at =
            hello.rfind(std::string_view("\0\x39", 2), hello.find(Stranger::text(silent.first_id)));
        // Turns type 0x0039 into 0x7a39, which TLS skips as unknown. All lengths stay as they are,
        // so the rest of the message remains valid.
        if (at != hello.npos) frames[at] = 0x7a;
    };
    silent.dial();
    co_await silent.talk(*port, address, 1s);

    // The same connection id comes twice, and each time it is out of date already: it has to be handed back.
    // Before that, TLS is to change its keys (KeyUpdate).
    Stranger forgetful(1, target.key(), kProtocol);
    forgetful.dial();
    co_await forgetful.talk(*port, address, 1s);
    std::int64_t stream = -1;
    EXPECT_EQ(ngtcp2_conn_open_bidi_stream(forgetful.connection, &stream, nullptr), 0);
    // NEW_CONNECTION_ID: type, number, the number below which older ids are to be retired, and the
    // length 16. Then come 16 bytes of id and 16 of reset token, 36 in all, which keep the fill
    // value.
    const auto new_id = [](std::uint8_t number, std::uint8_t retires) {
        Bytes frame(36, number);
        std::ranges::copy(Bytes{0x18, number, retires, 16}, frame.begin());
        return frame;
    };
    // The stream is captured by reference, because the next stranger opens his own into the same
    // variable. The port is a parameter so that he can also speak from another place.
    const auto say = [&](Stranger& stranger, Port& from, const Bytes& frame) {
        const ByteView packet = stranger.packet_of(frame, stream);
        // An empty packet would mean that nothing was sent, and the test would pass without having
        // tried anything.
        EXPECT_FALSE(packet.empty());
        from.send({address, packet, packet.size()});
    };
    // The first frame is CRYPTO with a KeyUpdate of five bytes: type 24, length 1, value 0. Number
    // 5 then retires all below 5, so number 3 is out of date when it comes, both times.
    for (const Bytes& frame : {Bytes{6, 0, 5, 24, 0, 0, 1, 0}, new_id(5, 5), new_id(3, 0), new_id(3, 0)})
        say(forgetful, *port, frame);
    co_await async::sleep(1s);

    // So many ids are handed back that no other one can be, and then he moves there and back.
    Stranger restless(8, target.key(), kProtocol);
    restless.dial();
    co_await restless.talk(*port, address, 1s);
    EXPECT_EQ(ngtcp2_conn_open_bidi_stream(restless.connection, &stream, nullptr), 0);
    // Retires all ids below 30, so each of the numbers 1 to 15 that follow must be handed back at
    // once. Number 31 is then a usable new one.
    say(restless, *port, new_id(30, 30));
    for (std::uint8_t number = 1; number < 16; ++number) say(restless, *port, new_id(number, 0));
    say(restless, *port, new_id(31, 0));
    restless.move();
    // The byte 1 is a PING. It comes from place 9 and then from the old one, which the target sees
    // as a move there and back.
    say(restless, *network.join(9).port, {1});
    say(restless, *port, {1});
    co_await async::sleep(1s);

    // Somebody who was dialled confirms the handshake (HANDSHAKE_DONE) before it is over.
    Stranger hasty(4, std::nullopt, kProtocol);
    hasty.change = [](std::uint8_t type, std::span<std::uint8_t> frames) {
        // Types below 0x80 are short headers, used once the keys of the finished handshake exist.
        // Longer headers are left alone, so the handshake gets as far as it can.
        if (type < 0x80) std::ranges::fill(frames, std::uint8_t{0x1e});
    };
    // Another one tells no transport parameters, and a third has changed its connection id by then.
    Stranger secretive(5, std::nullopt, kProtocol);
    secretive.tells_parameters = false;
    Stranger fickle(6, std::nullopt, kProtocol);
    fickle.parameters.stateless_reset_token_present = 1;
    fickle.change = [&](std::uint8_t type, std::span<std::uint8_t> frames) {
        // The frame needs 36 bytes, so shorter packets stay unchanged. What is left after it
        // becomes zeros, which QUIC reads as padding.
        if (type < 0x80 && frames.size() >= 36)
            std::ranges::fill(std::ranges::copy(new_id(1, 1), frames.begin()).out, frames.end(),
                              std::uint8_t{0});
    };
    for (const auto& [stranger, place] : {std::pair(&hasty, 4), {&secretive, 5}, {&fickle, 6}}) {
        const auto there = network.join(place).port;
        const auto dialling =
            async::start(target.dial(stranger->identity.key(), {MemoryNetwork::address(place)}));
        // Gives the dialler time to send its first packet, which accept() needs on the next line.
        co_await async::sleep(1ms);
        EXPECT_TRUE(stranger->accept(there->receive()->bytes));
        co_await stranger->talk(*there, address, 1s);
    }

    // A message of TLS that doesn't end would fill the memory.
    Stranger endless(7, target.key(), kProtocol);
    // Read as a TLS message, four bytes of 2 announce type 2 and a length of 0x020202, or 131,586.
    // Only 99,996 bytes follow, so the message remains incomplete.
    endless.rephrase = [](Bytes& message, ngtcp2_encryption_level&) { message.assign(100'000, 2); };
    endless.dial();
    co_await endless.talk(*port, address, 1s);
    EXPECT_TRUE(ngtcp2_conn_in_draining_period(endless.connection)) << "it was heard out";

    // He shows an X.509 certificate, which nobody here should read.
    Stranger formal(10, target.key(), kProtocol);
    formal.rephrase = [](Bytes& message, ngtcp2_encryption_level&) {
        constexpr std::uint8_t kCertificate = 11;
        // The lengths fit together: 10 bytes of body, made of an empty context, a list length of
        // 6, and one entry with 1 byte of certificate and no extensions. So it is refused for its
        // kind and not for its form.
        if (message.front() == kCertificate) message = {11, 0, 0, 10, 0, 0, 0, 6, 0, 0, 1, 0x30, 0, 0};
    };
    formal.dial();
    // Offers an X.509 certificate for himself but still accepts the target's raw key; otherwise
    // the handshake would fail before his certificate is looked at.
    check_tls(gnutls_priority_set_direct(
        static_cast<gnutls_session_t>(ngtcp2_conn_get_tls_native_handle(formal.connection)),
        "NORMAL:-VERS-ALL:+VERS-TLS1.3:+CTYPE-CLI-X509:+CTYPE-SRV-RAWPK:%DISABLE_TLS13_COMPAT_MODE",
        nullptr));
    co_await formal.talk(*port, address, 1s);
    // The error that the target sent: QUIC carries a TLS alert as 0x100 plus its number, here 43,
    // which makes 0x12b.
    EXPECT_EQ(ngtcp2_conn_get_ccerr(formal.connection)->error_code,
              NGTCP2_CRYPTO_ERROR | GNUTLS_A_UNSUPPORTED_CERTIFICATE);

    Endpoint friendly(seed(3), network.join(3), kProtocol);
    const auto in = co_await friendly.dial(target.key(), {address});
    EXPECT_TRUE(in);
}

TEST(Endpoint, OutlivesWhateverStrangersSay) {
    run(hear_strangers());
}

// ---- Peers that vanish, come back and move ----

Task<> vanish() {
    Pair pair;
    const Link link = co_await pair.link();
    // Shorter than the 60 seconds of kSilenceLimit, so the connection is still there although
    // nobody has spoken.
    co_await async::sleep(50s);
    const bool alive = co_await link.dialled->answers(500ms);
    EXPECT_TRUE(alive);
    pair.network.unplug(2);
    // The first question goes nowhere. The line is back after 100ms, so one that is repeated
    // within the 500ms can still be answered.
    auto asking = async::start(link.dialled->answers(500ms));
    co_await async::sleep(100ms);
    pair.network.plug_in(2);
    const bool still_alive = co_await asking;
    EXPECT_TRUE(still_alive) << "one question was lost";
    pair.network.unplug(2);
    const async::Instant start = async::MonoClock::now();
    const bool dead = co_await link.dialled->answers(500ms);
    EXPECT_FALSE(dead);
    // The verdict has to come when the time is up, with 20ms to spare, and not with the much later
    // end of the connection.
    EXPECT_LT(async::MonoClock::now() - start, 520ms);
    const End end = co_await link.dialled->ended();
    EXPECT_EQ(end.by, End::By::Silence);
    EXPECT_LT(async::MonoClock::now() - start, 70s);
}

// The questions follow one another faster than their answers come.
Task<> ask_from_afar() {
    // An answer takes 600ms, longer than the 500ms that are given below. It still has to count as
    // an answer, or any distant peer would look dead.
    Pair pair({.delay = 300ms});
    const Link link = co_await pair.link();
    for (int i = 0; i < 10; ++i) {
        co_await async::sleep(5s);
        auto asking = async::start(link.dialled->answers(500ms));
        // Shifts the second question by 0 to 900ms, so that the two cross at a different moment in
        // each round.
        co_await async::sleep(100ms * i);
        const bool other_is_there = co_await link.accepted->answers(500ms);
        const bool one_is_there = co_await asking;
        EXPECT_TRUE(one_is_there && other_is_there) << i;
    }
}

Task<> leave() {
    Pair pair;
    // Unplugged before the dial, so there is no peer whose late packets shut_down() would have to
    // wait for.
    pair.network.unplug(2);
    const auto dialling = async::start(pair.one.dial(pair.other.key(), {MemoryNetwork::address(2)}));
    co_await async::sleep(2s);
    const async::Instant start = async::MonoClock::now();
    co_await pair.one.shut_down(0, "");
    EXPECT_LT(async::MonoClock::now() - start, 100ms) << "for one that never answered";
}

TEST(Endpoint, NoticesSilence) {
    run(vanish());
    run(ask_from_afar());
    run(leave());
}

// Whoever is patient hears nothing from a transport where nobody speaks.
Task<bool> outlasts_silence(Duration patience) {
    MemoryNetwork network({.delay = 5ms, .drop_every = 5});
    Endpoint one(seed(1), network.join(1), kProtocol);
    Endpoint other(seed(2), network.join(2), kProtocol, patience);
    const Link dialled = co_await link(one, other, MemoryNetwork::address(2));
    // A second connection in the other direction, so the patient end has dialled one and accepted
    // the other. Only the first is asked anything before the long silence.
    const Link accepted = co_await link(other, one, MemoryNetwork::address(1));
    co_await async::sleep(5s);
    co_await dialled.dialled->answers(1s);
    co_await async::sleep(1h);
    // Both looked at from the patient end. That one of them was asked earlier must make no
    // difference after an hour.
    EXPECT_EQ(dialled.accepted->is_open(), accepted.dialled->is_open()) << "whether it was asked or not";
    co_return dialled.accepted->is_open();
}

// As a relay's guest, who has to speak by himself.
Task<> fall_silent() {
    Pair pair;
    Endpoint guest(seed(3), pair.network.join(3), kProtocol, 10s);
    // The guest isn't admitted, unlike after link(). With his patience of 10 seconds the
    // connection is over before the 15 seconds are, even though look_again() has just spoken to
    // him.
    const auto [dialled, accepted] =
        co_await async::join(guest.dial(pair.other.key(), {MemoryNetwork::address(2)}), pair.other.accept());
    pair.other.look_again();
    co_await async::sleep(15s);
    EXPECT_FALSE((*dialled)->is_open());
}

TEST(Endpoint, SpeaksInTimeToAPeerThatSoonGivesUp) {
    run(fall_silent());
    // Up to 30 seconds of patience the connection must outlast an hour, from 45 on it must not:
    // the latter peers are left to their silence.
    for (const auto& [patience, lasts] : {std::pair(Duration(10s), true),
                                          {30s, true},
                                          {45s, false},
                                          {Duration::max(), false},
                                          {0s, false}}) {  // as who never gives up says it
        // A loop of its own instead of run(), because the result of the task is needed.
        Loop loop(Loop::Time::Virtual);
        EXPECT_EQ(loop.run(outlasts_silence(patience)), lasts) << patience.count();
    }
}

Task<> restart(int crashed) {
    MemoryNetwork network({.delay = 5ms});
    // Index 0 stays empty, so that index, seed and place are the same number.
    std::array<std::unique_ptr<Endpoint>, 3> endpoints;
    for (const int i : {1, 2})
        endpoints[static_cast<std::size_t>(i)] =
            std::make_unique<Endpoint>(seed(i), network.join(i), kProtocol);
    auto& gone = endpoints[static_cast<std::size_t>(crashed)];
    const Link old = co_await link(*endpoints[1], *endpoints[2], MemoryNetwork::address(2));
    // Pulled out before the endpoint is destroyed: its destructor closes connections, and that
    // farewell would tell the peer what a crash doesn't.
    network.unplug(crashed);
    gone.reset();
    // The same key at the same place, but nothing known of the old connection.
    gone = std::make_unique<Endpoint>(seed(crashed), network.join(crashed), kProtocol);

    // The end that is left over: the accepting one if the dialler crashed, else the dialler's.
    const auto& left = crashed == 1 ? old.accepted : old.dialled;
    const bool alive = co_await left->answers(500ms);
    EXPECT_FALSE(alive);
    // Only the end that accepted can say so after a restart: the other one gives no token with its first id.
    EXPECT_EQ(left->is_open(), crashed == 1);
    // With crashed == 2 the end must be put down to a restart. With 1 the old connection is still
    // open and has no end yet, and the new link must succeed beside it.
    if (left->end()) EXPECT_EQ(left->end()->by, End::By::Restart);
    const Link next = co_await link(*endpoints[1], *endpoints[2], MemoryNetwork::address(2));
    EXPECT_TRUE(next.accepted->is_open());
}

TEST(Endpoint, KnowsAPeerThatHasStartedAgain) {
    run(restart(1));
    run(restart(2));
}

Task<> move() {
    Pair pair({.delay = 5ms, .bytes_a_second = 10'000'000});
    const Link link = co_await pair.link();
    const Bytes sent = pattern(10'000'000);
    const auto out = co_await link.dialled->open(Direction::One);
    auto sending = async::start(send_all(*out, sent));
    const auto in = co_await link.accepted->accept(Direction::One);
    auto reading = async::start(read_to_end(*in));
    // 10 MB take at least a second at this speed, so the move comes in the middle of the transfer.
    co_await async::sleep(300ms);
    pair.network.move(1, 3);
    const Bytes heard = co_await reading;
    EXPECT_TRUE(heard == sent);
    co_await sending;
    EXPECT_EQ(link.accepted->address(), MemoryNetwork::address(3));
    // Measured from the start of the loop's virtual clock. At least one second goes to the data
    // itself, which leaves less than four for the start and the move.
    EXPECT_LT(async::MonoClock::now().time_since_epoch(), 5s);
}

// One who only listens has to say where he is now, more than once if need be.
Task<> move_silently() {
    Pair pair;
    const Link link = co_await pair.link();
    co_await async::sleep(1s);
    pair.network.move(1, 3);
    // Out of reach straight after the move, so that a first word from the new place is lost and
    // has to be repeated.
    pair.network.unplug(3);
    co_await async::sleep(100ms);
    pair.network.plug_in(3);
    co_await async::sleep(1s);
    const auto out = co_await link.accepted->open(Direction::One);
    auto sending = async::start(send_all(*out, Bytes(1'000)));
    const async::Instant start = async::MonoClock::now();
    co_await link.dialled->accept(Direction::One);
    // With 5ms of way, 10ms leave no time for a try at the old address first: the other end must
    // already know the new one.
    EXPECT_LT(async::MonoClock::now() - start, 10ms);
    co_await sending;
}

TEST(Endpoint, ADiallerThatMovesKeepsItsLink) {
    run(move());
    run(move_silently());
}

// As behind a tunnel, where large packets vanish without a word.
Task<> become_narrow(bool moves) {
    Pair pair;
    const Link link = co_await pair.link();
    const auto carry = [&](const std::shared_ptr<Connection>& from, const std::shared_ptr<Connection>& to) {
        return async::with_timeout(5s, carry_once(from, to));
    };
    // Run on the wide line first, so that the connection can settle on large packets before they
    // stop getting through.
    co_await carry(link.accepted, link.dialled);
    pair.network.narrow(1'300);
    if (moves) pair.network.move(1, 3);
    // The data must arrive within five seconds in both directions, as each end has to find out by
    // itself that its packets are too large.
    const auto there = co_await carry(link.accepted, link.dialled);
    EXPECT_TRUE(there);
    const auto back = co_await carry(link.dialled, link.accepted);
    EXPECT_TRUE(back);
}

TEST(Endpoint, GoesOnWhereTheWayGetsNarrow) {
    run(become_narrow(false));
    run(become_narrow(true));
}

// Where the line tells early that it is full, nothing needs to be lost.
Task<> heed_marks() {
    Pair pair({.delay = 5ms, .bytes_a_second = 6'000'000, .marks_early = true});
    const Link link = co_await pair.link();
    const auto out = co_await link.dialled->open(Direction::One);
    auto sending = async::start(send_all(*out, Bytes(20'000'000)));
    const auto in = co_await link.accepted->accept(Direction::One);
    co_await read_to_end(*in);
    co_await sending;
    // Shows that the line did fill up. Without this, a sender that was merely slow would pass the
    // next check too.
    EXPECT_GT(pair.network.marked(), 0);
    EXPECT_EQ(pair.network.lost(), 0);
}

TEST(Endpoint, SlowsDownBeforeAnythingIsLost) {
    run(heed_marks());
}

// Gives a stream up in the middle now and then, as whoever closes a window does.
Task<> write_roughly(std::shared_ptr<Connection> to, std::mt19937& dice) {
    auto stream = co_await to->open(Direction::One);
    if (!stream) co_return;
    // One in four is large, up to 2 MB, the others are below 5'000 bytes and may be empty.
    const std::size_t size = dice() % 4 == 0 ? dice() % 2'000'000 : dice() % 5'000;
    auto writing = write_all(*stream, Bytes(size));
    if (dice() % 10 == 0) {
        // Waits 0 to 199ms and then resets the stream, whether the write got through or not.
        co_await async::with_timeout(std::chrono::milliseconds(dice() % 200), std::move(writing));
        stream->reset(1);
    } else {
        co_await std::move(writing);
        stream->finish();
        // The result is not looked at, because the reader may have stopped the stream, which is no
        // failure here.
        co_await stream->delivered();
    }
}

Task<> read_roughly(Stream stream, std::mt19937& dice) {
    // Of twelve manners, 0 may stop the stream after any piece, 1 pauses between pieces, and the
    // other ten simply read on.
    const auto manner = dice() % 12;
    // At least one byte, because a read into an empty piece couldn't be told from the end of the
    // stream.
    Bytes piece(1 + dice() % 60'000);
    for (auto size = co_await stream.read_some(piece); size && *size > 0;
         size = co_await stream.read_some(piece)) {
        if (manner == 0 && dice() % 4 == 0) co_return stream.stop(1);
        if (manner == 1) co_await async::sleep(std::chrono::milliseconds(dice() % 20));
    }
}

// Runs until the connection accepts no more. Each reader goes into the caller's set, beside the
// writers.
Task<> accept_roughly(std::shared_ptr<Connection> from, async::TaskSet<>& tasks, std::mt19937& dice) {
    while (auto stream = co_await from->accept(Direction::One)) tasks.spawn(read_roughly(*stream, dice));
}

// With these seeds the library's own widening of windows took an honest peer for one that sends too much.
Task<> use_roughly(unsigned seed) {
    // All tasks draw from this one generator. As they run in virtual time, a seed leads to the
    // same course of events again.
    std::mt19937 dice(seed);
    Pair pair({.delay = 25ms, .bytes_a_second = 20'000'000});
    const Link link = co_await pair.link();
    // Declared after the generator and the endpoints, so that tasks still running are dropped
    // before what they use. The set holds readers and writers, and waiting until it is empty waits
    // for both.
    async::TaskSet<> tasks;
    const auto reading = async::start(accept_roughly(link.dialled, tasks, dice));
    const auto reading_too = async::start(accept_roughly(link.accepted, tasks, dice));
    for (int i = 0; i < 150; ++i) {
        tasks.spawn(write_roughly(dice() % 2 == 0 ? link.dialled : link.accepted, dice));
        if (dice() % 3 == 0) co_await async::sleep(std::chrono::milliseconds(dice() % 100));
    }
    while (tasks.size() > 0) co_await tasks.next();
    EXPECT_TRUE(link.dialled->is_open() && link.accepted->is_open()) << seed;
}

TEST(Endpoint, OutlivesRoughUse) {
    for (const unsigned seed : {20U, 37U}) run(use_roughly(seed));
}

// Goes once through a whole connection: dial, stream, finish, reset, close, shutdown. This offers
// many different moments at which it can be dropped.
Task<> whole_life() {
    Pair pair({.delay = 1ms});
    const Link link = co_await pair.link();
    auto out = co_await link.dialled->open(Direction::Both);
    co_await write_all(*out, Bytes(200'000));
    auto in = co_await link.accepted->accept(Direction::Both);
    Bytes heard(200'000);
    co_await read_all(*in, heard);
    out->finish();
    co_await out->delivered();
    in->reset(1);
    link.dialled->close(0, "");
    co_await link.accepted->ended();
    co_await pair.one.shut_down(0, "");
    // After the shutdown accept() must return at once with nothing, instead of waiting for a peer.
    const auto none = co_await pair.one.accept();
    EXPECT_EQ(none, nullptr);
}

TEST(Endpoint, CanBeDroppedAtAnyMoment) {
    // The lower bound keeps the test from passing when whole_life is dropped at a few early
    // moments only.
    EXPECT_GT(async::testing::abandon_everywhere(whole_life, [] {}), 20);
}

}  // namespace
}  // namespace pelisto::quic
