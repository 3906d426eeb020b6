#pragma once

#include "base/bytes.h"
#include "base/time.h"

#include <optional>
#include <vector>

#include <ngtcp2/ngtcp2.h>

// All that is bent to ngtcp2 0.12, so that a newer version changes this pair of files and no other: names and
// records that 1.x has otherwise, and tricks that rest on no promise of its manual. The tests beside it tell
// whether a version still plays along.
namespace pelisto::quic {

inline constexpr ngtcp2_cc_algo kBbr = NGTCP2_CC_ALGO_BBR2;

// ---- The way to the peer ----

// As loss detection and congestion control know it (RFC 9002). 1.x tells neither the pacing rate, which is
// about the congestion window in each round trip, nor the timeouts.
struct PathState {
    std::uint64_t bytes_in_flight = 0;  // sent, and neither acknowledged nor lost
    Duration shortest_round_trip{};
    double pacing_rate = 0;    // bytes in a nanosecond
    std::size_t timeouts = 0;  // probes (PTO) since the latest acknowledgement
};
PathState path_state(ngtcp2_conn* connection);

// Whether an acknowledgement is missing. The library tells of none that a PING gets.
bool awaits_answer(ngtcp2_conn* connection);

// Has a PING frame sent (RFC 9000, section 19.2), now or after each silence of this length, until told
// otherwise. There is no call for that: a keep-alive time that is over at once does it.
void ping_at_once(ngtcp2_conn* connection);
void ping_after_silence(ngtcp2_conn* connection, Duration silence);
void stop_pinging(ngtcp2_conn* connection);

// The silence after which the peer ends the connection (RFC 9000, section 10.1).
Duration patience_of_peer(ngtcp2_conn* connection);

// ---- Accepting ----

// Empty in the first packet of somebody who wasn't asked to prove his address (RFC 9000, section 8.1).
ByteView token_of(const ngtcp2_pkt_hd& first_packet);

// Has the handshake prove that nobody has changed the connection ids on the way (RFC 9000, section 7.3).
// `before_retry` is the one that the peer used until we sent it a Retry.
void confirm_ids(const ngtcp2_pkt_hd& first_packet, const std::optional<ngtcp2_cid>& before_retry,
                 ngtcp2_settings& settings, ngtcp2_transport_params& parameters);

// All under which the peer may send to us.
std::vector<ngtcp2_cid> own_ids(ngtcp2_conn* connection);

// ---- Streams ----

void send_reset(ngtcp2_conn* connection, std::int64_t stream, std::uint64_t code);         // RESET_STREAM
void send_stop_sending(ngtcp2_conn* connection, std::int64_t stream, std::uint64_t code);  // STOP_SENDING

// Whether the peer wants no more of what we write there. No callback tells of its STOP_SENDING. But to offer
// more bytes than a stream can have fails in another way then, and does nothing else.
bool got_stop_sending(ngtcp2_conn* connection, std::int64_t stream);

// Whether stream_close is never called for it: that is so for the peer's one-way streams.
bool ends_unnoticed(ngtcp2_conn* connection, std::int64_t stream);

// ---- Ending ----

// What a CONNECTION_CLOSE frame says (RFC 9000, section 19.19).
using CloseFrame = ngtcp2_connection_close_error;
CloseFrame close_frame(std::uint64_t code, ByteView reason);  // which has to outlive it
CloseFrame close_frame_after(ngtcp2_conn* connection, int error);
CloseFrame received_close_frame(ngtcp2_conn* connection);

}  // namespace pelisto::quic
