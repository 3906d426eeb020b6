/*
 * Checks the helpers around ngtcp2 with two connections that hand their packets straight to each
 * other in memory. The fixture's constructor completes a handshake, and from there each test moves
 * single packets by hand or lets both ends talk through pass. That one sets the clocks of both
 * ends itself, so a second of theirs needs no real second of waiting.
 */
#include "quic/ngtcp2.h"

#include "quic/relayed_port.h"
#include "quic/stranger_testing.h"

#include <gtest/gtest.h>

namespace pelisto::quic {
namespace {

using namespace std::chrono_literals;
using testing::Stranger;

// Two ends that have greeted each other, with nothing of ours between them.
class Ngtcp2 : public ::testing::Test {
protected:
    Ngtcp2() {
        one.dial();
        EXPECT_TRUE(other.accept(one.next_packet()));
        pass(1s);
        EXPECT_TRUE(ngtcp2_conn_get_handshake_completed(one.connection));
        EXPECT_FALSE(awaits_answer(one.connection));
    }

    // Both say what they have to say.
    void pass(Duration length) {
        // Both clocks go on together, a millisecond (1'000'000 ns) at a time, so 100ms makes 100
        // rounds.
        for (const ngtcp2_tstamp end = one.time + static_cast<ngtcp2_tstamp>(length.count()); one.time < end;
             one.time = other.time += 1'000'000) {
            for (const auto& [from, to] : {std::pair(&one, &other), {&other, &one}}) {
                // Timers that are due come first: what they cause, such as a delayed
                // acknowledgement, then goes out in this same round.
                if (ngtcp2_conn_get_expiry(from->connection) <= from->time)
                    ngtcp2_conn_handle_expiry(from->connection, from->time);
                for (ByteView packet = from->next_packet(); !packet.empty(); packet = from->next_packet())
                    EXPECT_EQ(to->take(packet), 0);
            }
        }
    }

    // A stream with one byte that the other end has received.
    std::int64_t write_stream() {
        std::int64_t id = -1;
        ngtcp2_conn_open_bidi_stream(one.connection, &id, nullptr);
        EXPECT_EQ(other.take(one.next_packet(id, 1)), 0);
        return id;
    }

    // Has to be declared before the end below, whose constructor takes its key: members are
    // initialized in this order.
    Stranger other{2, std::nullopt};
    Stranger one{1, other.identity.key()};
};

TEST_F(Ngtcp2, AsksAndHearsTheAnswer) {
    // Nothing was left to send, so the packet that follows the call below is there because of it.
    EXPECT_TRUE(one.next_packet().empty());
    ping_at_once(one.connection);
    const ByteView ping = one.next_packet();
    EXPECT_FALSE(ping.empty());
    EXPECT_EQ(ping.front() & RelayHeader::kFirstByte, 0) << "looks as if it came through a relay";
    EXPECT_TRUE(awaits_answer(one.connection));
    stop_pinging(one.connection);
    other.take(ping);
    pass(100ms);
    EXPECT_FALSE(awaits_answer(one.connection));
    EXPECT_TRUE(one.next_packet().empty());
}

TEST_F(Ngtcp2, SeesThatNobodyReadsAStream) {
    const std::int64_t stopped = write_stream();
    const std::int64_t read = write_stream();
    ngtcp2_conn_shutdown_stream_read(other.connection, 0, stopped, 7);
    // The wish to stop is known at the other end alone: no packet has carried it over yet.
    EXPECT_FALSE(got_stop_sending(one.connection, stopped));
    pass(1s);
    EXPECT_TRUE(got_stop_sending(one.connection, stopped));
    // The answer has to be about one stream, not about the whole connection.
    EXPECT_FALSE(got_stop_sending(one.connection, read));
    EXPECT_TRUE(one.next_packet().empty()) << "asking did something";
    EXPECT_EQ(other.take(one.next_packet(read, 1)), 0);
}

TEST_F(Ngtcp2, KnowsItsIds) {
    std::set<std::string> ids;
    for (const ngtcp2_cid& id : own_ids(one.connection)) ids.insert(Stranger::text(id));
    // With a single id the comparison below would prove little.
    EXPECT_GT(ids.size(), 1);
    EXPECT_EQ(ids, one.ids);
}

TEST_F(Ngtcp2, SaysWhyItCloses) {
    std::array<std::uint8_t, 1'200> packet;
    const ngtcp2_ccerr sent = close_frame(7, bytes_of("enough"));
    const ngtcp2_ssize size = ngtcp2_conn_write_connection_close(
        one.connection, nullptr, nullptr, packet.data(), packet.size(), &sent, one.time);
    // With this error the library reports that the peer has closed, so here it is the result that
    // is wanted.
    EXPECT_EQ(other.take(ByteView(packet).first(static_cast<std::size_t>(size))), NGTCP2_ERR_DRAINING);
    const ngtcp2_ccerr& received = *ngtcp2_conn_get_ccerr(other.connection);
    EXPECT_EQ(received.error_code, 7);
    EXPECT_EQ(text_of({received.reason, received.reasonlen}), "enough");
}

}  // namespace
}  // namespace pelisto::quic
