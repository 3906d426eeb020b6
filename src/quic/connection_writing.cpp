#include "quic/assertions.h"
#include "quic/bundle.h"
#include "quic/connection.h"

#include <algorithm>

namespace pelisto::quic {

struct Connection::Offer {
    explicit Offer(const StreamState& stream) {
        while (count < parts.size()) {
            const ByteView part = stream.written.at(stream.sent + size);
            if (part.empty()) break;
            parts[count++] = {const_cast<std::uint8_t*>(part.data()), part.size()};
            size += part.size();
        }
        is_last = stream.finished && stream.sent + size == stream.written.end();
    }

    std::array<ngtcp2_vec, 4> parts;  // more than fits into a packet
    std::size_t count = 0;
    std::size_t size = 0;
    bool is_last = false;
};

// Whoever waits for room in a stream that the peer has stopped would wait for ever.
void Connection::look_for_stopped_writers() {
    for (const auto& [id, stream] : streams_) {
        if (stream->writing.empty() || stream->writing_ended || stream->finish_sent) continue;
        if (got_stop_sending(connection_, id)) set_aside(*stream, NGTCP2_ERR_STREAM_SHUT_WR);
    }
}

// Whether the error is the stream's alone.
bool Connection::set_aside(StreamState& stream, int error) {
    switch (error) {
        case NGTCP2_ERR_STREAM_DATA_BLOCKED: stream.blocked = true; break;
        case NGTCP2_ERR_STREAM_SHUT_WR:
        case NGTCP2_ERR_STREAM_NOT_FOUND: stream.end_writing({StreamEnd::By::Stopped}); break;
        default: return false;
    }
    turns_.remove(stream);
    return true;
}

void Connection::took(StreamState& stream, const Offer& offer, std::size_t taken) {
    stream.sent += taken;
    if (offer.is_last && taken == offer.size) {
        stream.finish_sent = true;
        stream.finish_alone = taken == 0;
    }
    if (!stream.has_something_to_send()) turns_.remove(stream);
    if (stream.unsent() < StreamState::kMostUnsent / 2) stream.writing.wake_all();
}

// The library finds out how large a packet may be (path MTU discovery, RFC 9000, section 14.3), but not when
// that gets less, as behind a tunnel, which swallows without a word what fitted before: a black hole. That
// looks like any great loss, so once three probes in a row have got no answer, all packets are small.
std::size_t Connection::largest_packet() {
    constexpr int kThreeProbes = 1 + 2 + 4;  // timeouts
    const async::Instant now = async::MonoClock::now();
    if (!awaits_answer(connection_)) last_at_rest_ = now;
    const Duration silence = now - std::max(last_at_rest_, last_heard_);
    if (established_ && silence >= kThreeProbes * probe_timeout(connection_)) is_narrow_ = true;
    return is_narrow_ ? NGTCP2_MAX_UDP_PAYLOAD_SIZE : ngtcp2_conn_get_max_tx_udp_payload_size(connection_);
}

// As many packets as may go at once, so that other connections have their turn. The library has such bursts
// wait for each other, so that the line takes them (pacing, RFC 9002, section 7.7). It takes bytes of several
// streams for one packet: it says ERR_WRITE_MORE then, and nothing else may be called until the packet is
// complete.
void Connection::write() {
    if (end_) return;
    look_for_stopped_writers();
    const ngtcp2_tstamp time = now();
    const std::size_t largest = largest_packet();
    std::size_t packets = std::clamp<std::size_t>(burst_size(connection_) / largest, 1, Bundle::kMostPackets);
    Bundle bundle(*switchboard_,
                  std::min(largest, ngtcp2_conn_get_path_max_tx_udp_payload_size(connection_)));
    ngtcp2_path_storage to;
    ngtcp2_path_storage_zero(&to);
    ngtcp2_pkt_info info{};
    StreamState* latest = nullptr;

    while (packets > 0 && !switchboard_->is_full()) {
        StreamState* stream = ngtcp2_conn_get_max_data_left(connection_) > 0 ? turns_.first() : nullptr;
        std::optional<Offer> offer;
        if (stream) offer.emplace(*stream);
        std::uint32_t flags = stream ? NGTCP2_WRITE_STREAM_FLAG_MORE : NGTCP2_WRITE_STREAM_FLAG_NONE;
        if (offer && offer->is_last) flags |= NGTCP2_WRITE_STREAM_FLAG_FIN;

        ngtcp2_ssize taken = -1;  // and may stay so although a packet came out
        const ngtcp2_ssize size = outlive([&] {
            return ngtcp2_conn_writev_stream(
                connection_, &to.path, &info, bundle.room(), largest, &taken, flags, stream ? stream->id : -1,
                offer ? offer->parts.data() : nullptr, offer ? offer->count : 0, time);
        });
        if (stream && taken >= 0) {
            took(*stream, *offer, static_cast<std::size_t>(taken));
            latest = stream;
        }
        if (size == NGTCP2_ERR_WRITE_MORE) continue;
        if (size < 0) {
            if (stream && set_aside(*stream, static_cast<int>(size))) continue;
            bundle.flush();
            return fail(static_cast<int>(size));
        }
        if (size == 0) break;
        has_spoken_ |= established_;
        if (latest) turns_.pass(*std::exchange(latest, nullptr));
        bundle.add(static_cast<std::size_t>(size), address_of(to.path.remote),
                   static_cast<std::uint8_t>(info.ecn));
        --packets;
    }
    bundle.flush();
    if (established_) ngtcp2_conn_update_pkt_tx_time(connection_, time);
    if (packets == 0) touch();
    if (question_ && !question_->goes_on()) {
        question_.reset();
        keep_alive();
    }
}

}  // namespace pelisto::quic
