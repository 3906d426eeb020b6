#include "quic/ngtcp2.h"

#include "quic/relayed_port.h"
#include "quic/switchboard.h"
#include "quic/testing.h"
#include "quic/tls.h"

#include <set>

#include <gtest/gtest.h>

namespace pelisto::quic {
namespace {

using namespace std::chrono_literals;

// One end of a connection: the library with nothing of ours around it.
struct End {
    End(int device, std::optional<Key> peer)
        : identity(testing::seed(device)),
          tls(identity, "test/1", peer) {
        callbacks = Tls::callbacks();
        callbacks.rand = [](std::uint8_t* to, std::size_t size, const ngtcp2_rand_ctx*) {
            fill_random({to, size});
        };
        callbacks.get_new_connection_id = [](ngtcp2_conn*, ngtcp2_cid* id, std::uint8_t* token,
                                             std::size_t size, void* self) {
            fill_random({token, NGTCP2_STATELESS_RESET_TOKENLEN});
            *id = Switchboard::random_id(size);
            static_cast<End*>(self)->ids.insert(text(*id));
            return 0;
        };
        callbacks.stream_close = [](ngtcp2_conn*, std::uint32_t, std::int64_t id, std::uint64_t, void* self,
                                    void*) {
            static_cast<End*>(self)->closed.insert(id);
            return 0;
        };
        ngtcp2_settings_default(&settings);
        settings.cc_algo = kBbr;
        ngtcp2_transport_params_default(&parameters);
        parameters.initial_max_data = parameters.initial_max_stream_data_uni =
            parameters.initial_max_stream_data_bidi_local = parameters.initial_max_stream_data_bidi_remote =
                10'000;
        parameters.initial_max_streams_bidi = parameters.initial_max_streams_uni = 10;
        ids.insert(text(first_id));
    }
    End(const End&) = delete;
    End& operator=(const End&) = delete;
    ~End() { ngtcp2_conn_del(connection); }

    static std::string text(const ngtcp2_cid& id) { return std::string(text_of({id.data, id.datalen})); }

    const Identity identity;
    Tls tls;
    ngtcp2_callbacks callbacks{};
    ngtcp2_settings settings{};
    ngtcp2_transport_params parameters{};
    const ngtcp2_cid first_id = Switchboard::random_id();
    ngtcp2_conn* connection = nullptr;
    std::set<std::string> ids;
    std::set<std::int64_t> closed;
};

class Ngtcp2 : public ::testing::Test {
protected:
    Ngtcp2() {
        const sockaddr_in6 address = testing::MemoryNetwork::address(1).for_system();
        const auto* system = reinterpret_cast<const ngtcp2_sockaddr*>(&address);
        ngtcp2_path_storage_init(&path_, system, sizeof address, system, sizeof address, nullptr);
        const ngtcp2_cid made_up = Switchboard::random_id();
        ngtcp2_conn_client_new(&one.connection, &made_up, &one.first_id, &path_.path, NGTCP2_PROTO_VER_V1,
                               &one.callbacks, &one.settings, &one.parameters, nullptr, &one);
        one.tls.attach(one.connection);
        const ByteView first = next_packet(one);
        ngtcp2_pkt_hd header;
        EXPECT_EQ(ngtcp2_accept(&header, first.data(), first.size()), 0);
        EXPECT_TRUE(token_of(header).empty());
        confirm_ids(header, std::nullopt, other.settings, other.parameters);
        ngtcp2_conn_server_new(&other.connection, &header.scid, &other.first_id, &path_.path, header.version,
                               &other.callbacks, &other.settings, &other.parameters, nullptr, &other);
        other.tls.attach(other.connection);
        take(other, first);
        pass(1s);
        EXPECT_TRUE(ngtcp2_conn_get_handshake_completed(one.connection));
        EXPECT_FALSE(awaits_answer(one.connection));
    }

    // Empty when there is nothing to say.
    ByteView next_packet(End& from) {
        ngtcp2_pkt_info info;
        const ngtcp2_ssize size =
            ngtcp2_conn_write_pkt(from.connection, &path_.path, &info, packet_.data(), packet_.size(), time_);
        EXPECT_GE(size, 0) << ngtcp2_strerror(static_cast<int>(size));
        return ByteView(packet_).first(static_cast<std::size_t>(std::max<ngtcp2_ssize>(size, 0)));
    }

    int take(End& to, ByteView packet) {
        const ngtcp2_pkt_info info{};
        return ngtcp2_conn_read_pkt(to.connection, &path_.path, &info, packet.data(), packet.size(), time_);
    }

    // Both say what they have to say.
    void pass(Duration length, bool is_lost = false) {
        for (const ngtcp2_tstamp end = time_ + static_cast<ngtcp2_tstamp>(length.count()); time_ < end;
             time_ += 1'000'000) {
            for (const auto& [from, to] : {std::pair(&one, &other), {&other, &one}}) {
                if (ngtcp2_conn_get_expiry(from->connection) <= time_)
                    ngtcp2_conn_handle_expiry(from->connection, time_);
                for (ByteView packet = next_packet(*from); !packet.empty(); packet = next_packet(*from)) {
                    if (!is_lost) EXPECT_EQ(take(*to, packet), 0);
                }
            }
        }
    }

    // A stream with one byte that the other end has received.
    std::int64_t write_stream(End& from, End& to, bool both_ways, bool finish) {
        std::int64_t id = -1;
        (both_ways ? ngtcp2_conn_open_bidi_stream : ngtcp2_conn_open_uni_stream)(from.connection, &id,
                                                                                 nullptr);
        write(from, to, id, finish);
        return id;
    }

    void write(End& from, End& to, std::int64_t id, bool finish) {
        ngtcp2_vec data{&byte_, 1};
        ngtcp2_pkt_info info;
        const std::uint32_t flags = finish ? NGTCP2_WRITE_STREAM_FLAG_FIN : NGTCP2_WRITE_STREAM_FLAG_NONE;
        const ngtcp2_ssize size =
            ngtcp2_conn_writev_stream(from.connection, &path_.path, &info, packet_.data(), packet_.size(),
                                      nullptr, flags, id, &data, 1, time_);
        ASSERT_GT(size, 0);
        EXPECT_EQ(take(to, ByteView(packet_).first(static_cast<std::size_t>(size))), 0);
    }

    End other{2, std::nullopt};
    End one{1, other.identity.key()};
    ngtcp2_path_storage path_{};
    ngtcp2_tstamp time_ = 1'000'000'000;
    std::array<std::uint8_t, 1'200> packet_{};
    std::uint8_t byte_ = 0;
};

TEST_F(Ngtcp2, AsksAndHearsTheAnswer) {
    EXPECT_TRUE(next_packet(one).empty());
    ping_at_once(one.connection);
    const ByteView ping = next_packet(one);
    EXPECT_FALSE(ping.empty());
    EXPECT_EQ(ping.front() & RelayHeader::kFirstByte, 0) << "looks as if it came through a relay";
    EXPECT_TRUE(awaits_answer(one.connection));
    stop_pinging(one.connection);
    take(other, ping);
    pass(100ms);
    EXPECT_FALSE(awaits_answer(one.connection));
    EXPECT_TRUE(next_packet(one).empty());
}

TEST_F(Ngtcp2, KnowsTheStateOfTheWay) {
    const PathState idle = path_state(one.connection);
    EXPECT_GT(idle.pacing_rate, 0);
    EXPECT_EQ(idle.timeouts, 0);
    EXPECT_LE(idle.shortest_round_trip, 1ms);
    write_stream(one, other, false, false);
    pass(5s, true);
    EXPECT_GE(path_state(one.connection).timeouts, 3);
}

TEST_F(Ngtcp2, SeesThatNobodyReadsAStream) {
    const std::int64_t stopped = write_stream(one, other, true, false);
    const std::int64_t read = write_stream(one, other, true, false);
    send_stop_sending(other.connection, stopped, 7);
    EXPECT_FALSE(got_stop_sending(one.connection, stopped));
    pass(1s);
    EXPECT_TRUE(got_stop_sending(one.connection, stopped));
    EXPECT_FALSE(got_stop_sending(one.connection, read));
    EXPECT_TRUE(next_packet(one).empty()) << "asking did something";
    write(one, other, read, true);
}

TEST_F(Ngtcp2, KnowsWhichStreamsEndUnnoticed) {
    for (const bool both_ways : {true, false}) {
        const std::int64_t id = write_stream(one, other, both_ways, true);
        if (both_ways) write(other, one, id, true);
        const bool one_knows = !ends_unnoticed(one.connection, id);
        const bool other_knows = !ends_unnoticed(other.connection, id);
        pass(1s);
        EXPECT_EQ(one.closed.contains(id), one_knows);
        EXPECT_EQ(other.closed.contains(id), other_knows);
    }
}

TEST_F(Ngtcp2, KnowsItsIds) {
    std::set<std::string> ids;
    for (const ngtcp2_cid& id : own_ids(one.connection)) ids.insert(End::text(id));
    EXPECT_GT(ids.size(), 1);
    EXPECT_EQ(ids, one.ids);
}

TEST_F(Ngtcp2, SaysWhyItCloses) {
    const CloseFrame sent = close_frame(7, bytes_of("enough"));
    ngtcp2_pkt_info info;
    const ngtcp2_ssize size = ngtcp2_conn_write_connection_close(
        one.connection, &path_.path, &info, packet_.data(), packet_.size(), &sent, time_);
    EXPECT_EQ(take(other, ByteView(packet_).first(static_cast<std::size_t>(size))), NGTCP2_ERR_DRAINING);
    const CloseFrame received = received_close_frame(other.connection);
    EXPECT_EQ(received.error_code, 7);
    EXPECT_EQ(text_of({received.reason, received.reasonlen}), "enough");
}

}  // namespace
}  // namespace pelisto::quic
