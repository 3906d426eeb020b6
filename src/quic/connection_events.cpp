#include "quic/connection.h"

// What the transport's library tells a connection. It forbids most calls from in here, so nothing of this
// runs anybody else's code: waking only marks tasks.
namespace pelisto::quic {
namespace {

Connection& connection_of(void* user) {
    return *static_cast<Connection*>(user);
}

// Null for a stream that was reset before it began, and for one that we have forgotten.
StreamState* stream_of(void* user) {
    return static_cast<StreamState*>(user);
}

}  // namespace

const ngtcp2_callbacks& Connection::callbacks() {
    static const ngtcp2_callbacks kCallbacks = [] {
        ngtcp2_callbacks c = Tls::callbacks();
        c.rand = [](std::uint8_t* to, std::size_t size, const ngtcp2_rand_ctx*) { fill_random({to, size}); };

        c.get_new_connection_id = [](ngtcp2_conn*, ngtcp2_cid* id, std::uint8_t* token, std::size_t size,
                                     void* user) {
            Connection& self = connection_of(user);
            *id = Switchboard::random_id(size);
            self.switchboard_->write_reset_token(token, *id);
            self.switchboard_->add(*id, self);
            return 0;
        };
        c.remove_connection_id = [](ngtcp2_conn*, const ngtcp2_cid* id, void* user) {
            connection_of(user).switchboard_->remove(*id);
            return 0;
        };
        c.handshake_completed = [](ngtcp2_conn*, void* user) {
            Connection& self = connection_of(user);
            self.keep_alive();
            self.peer_ = self.tls_->peer();
            self.proved_address_ = self.address();
            self.established_ = true;
            self.changed_.wake_all();
            return 0;
        };
        // Only for who has dialled. If the peer confirms the handshake before we have ended it, the library
        // goes on with it, though it has just dropped all that it needs for that.
        c.handshake_confirmed = [](ngtcp2_conn*, void* user) {
            return connection_of(user).has_spoken_ ? 0 : NGTCP2_ERR_CALLBACK_FAILURE;
        };
        c.path_validation = [](ngtcp2_conn*, std::uint32_t, const ngtcp2_path* path, const ngtcp2_path*,
                               ngtcp2_path_validation_result result, void* user) {
            if (result == NGTCP2_PATH_VALIDATION_RESULT_SUCCESS)
                connection_of(user).proved_address_ = address_of(path->remote);
            return 0;
        };
        c.recv_stateless_reset = [](ngtcp2_conn*, const ngtcp2_pkt_stateless_reset*, void* user) {
            connection_of(user).peer_restarted_ = true;
            return 0;
        };

        c.stream_open = [](ngtcp2_conn*, std::int64_t id, void* user) {
            Connection& self = connection_of(user);
            const Direction direction = ngtcp2_is_bidi_stream(id) ? Direction::Both : Direction::One;
            auto& arrived = self.arrived_[static_cast<std::size_t>(direction)];
            arrived.push_back(self.add_stream(id));
            arrived.back()->arriving = true;
            self.changed_.wake_all();
            return 0;
        };
        c.recv_stream_data = [](ngtcp2_conn*, std::uint32_t flags, std::int64_t, std::uint64_t,
                                const std::uint8_t* data, std::size_t size, void* user, void* stream) {
            connection_of(user).received({data, size}, (flags & NGTCP2_STREAM_DATA_FLAG_FIN) != 0,
                                         stream_of(stream));
            return 0;
        };
        c.acked_stream_data_offset = [](ngtcp2_conn*, std::int64_t, std::uint64_t offset, std::uint64_t size,
                                        void* user, void* stream) {
            connection_of(user).acknowledged(offset, size, stream_of(stream));
            return 0;
        };
        c.stream_reset = [](ngtcp2_conn*, std::int64_t, std::uint64_t, std::uint64_t code, void* user,
                            void* stream) {
            if (StreamState* state = stream_of(stream)) connection_of(user).was_reset(*state, code);
            return 0;
        };
        c.stream_close = [](ngtcp2_conn*, std::uint32_t flags, std::int64_t id, std::uint64_t code,
                            void* user, void* stream) {
            const bool has_code = (flags & NGTCP2_STREAM_CLOSE_FLAG_APP_ERROR_CODE_SET) != 0;
            connection_of(user).closed(id, has_code ? code : 0, stream_of(stream));
            return 0;
        };
        c.extend_max_stream_data = [](ngtcp2_conn*, std::int64_t, std::uint64_t, void* user, void* stream) {
            StreamState* state = stream_of(stream);
            if (!state) return 0;
            state->blocked = false;
            connection_of(user).has_more(*state);
            return 0;
        };
        c.extend_max_local_streams_bidi = [](ngtcp2_conn*, std::uint64_t, void* user) {
            connection_of(user).changed_.wake_all();
            return 0;
        };
        c.extend_max_local_streams_uni = c.extend_max_local_streams_bidi;
        return c;
    }();
    return kCallbacks;
}

void Connection::received(ByteView data, bool is_last, StreamState* stream) {
    was_heard_ = true;
    // The flow control window of the connection (MAX_DATA) opens at once, whoever reads or not: else a few
    // streams that nobody reads would block all others. That of each stream (MAX_STREAM_DATA) waits for its
    // reader.
    if (admitted_) {
        ngtcp2_conn_extend_max_offset(connection_, data.size());
    } else {
        withheld_ += data.size();
    }
    if (!stream) return;
    stream->received.append(data);
    stream->reading.wake_all();
    if (!is_last) return;
    stream->received_all = true;
}

void Connection::acknowledged(std::uint64_t offset, std::uint64_t size, StreamState* stream) {
    was_heard_ = true;
    if (!stream) return;
    stream->acknowledged = offset + size;
    stream->written.drop_until(stream->acknowledged);
    if (size == 0) stream->finish_acknowledged = true;  // so the library tells of a FIN without bytes
    if (!stream->finish_sent || stream->acknowledged < stream->written.end()) return;
    if (stream->finish_alone && !stream->finish_acknowledged) return;
    stream->delivered = true;
    stream->writing.wake_all();
}

void Connection::was_reset(StreamState& stream, std::uint64_t code) {
    stream.received.clear();
    stream.read = stream.received.end();
    stream.end_reading({StreamEnd::By::Reset, code});
}

// All of it is over.
void Connection::closed(std::int64_t id, std::uint64_t code, StreamState* stream) {
    const bool waits = stream && stream->arriving;
    if (!ngtcp2_conn_is_local_stream(connection_, id) && !waits) allow_another(id);
    if (!stream) return;
    turns_.remove(*stream);
    // No callback tells that a FIN is acknowledged which was lost and then sent again together with bytes.
    if (stream->finish_sent && stream->acknowledged == stream->written.end()) stream->delivered = true;
    stream->end_writing({StreamEnd::By::Stopped, code});
    stream->end_reading({StreamEnd::By::Reset, code});
    stream->written.clear();
    stream->connection = nullptr;
    streams_.erase(id);
}

}  // namespace pelisto::quic
