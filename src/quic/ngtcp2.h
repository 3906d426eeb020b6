#pragma once

#include "base/bytes.h"
#include "base/time.h"

#include <optional>
#include <vector>

#include <ngtcp2/ngtcp2.h>

// Where the transport's library, ngtcp2 1.11, takes more than a call, and tricks that rest on no promise of
// its manual. The tests beside it tell whether another version still plays along.
namespace pelisto::quic {

// ---- The way to the peer ----

// As loss detection and congestion control know it (RFC 9002).
struct PathState {
    std::uint64_t bytes_in_flight = 0;  // sent, and neither acknowledged nor lost
    Duration shortest_round_trip{};
};
PathState path_state(ngtcp2_conn* connection);

// Whether an acknowledgement is missing. The library tells of none that a PING gets.
bool awaits_answer(ngtcp2_conn* connection);

// After how long without an acknowledgement it sends a probe (PTO, RFC 9002, section 6.2). The next one takes
// twice as long.
Duration probe_timeout(ngtcp2_conn* connection);

// How many bytes may go at once, as they take some 0.3 ms of the line: what waits in its queues holds up the
// next typed letter. The library proposes a millisecond, and no more than 64 KB, which a fast line has taken
// sooner: such a one is slow with less.
std::size_t burst_size(ngtcp2_conn* connection);

// Has a PING frame sent (RFC 9000, section 19.2), now or after each silence of this length, until told
// otherwise. There is no call for that: a keep-alive time that is over at once does it.
void ping_at_once(ngtcp2_conn* connection);
void ping_after_silence(ngtcp2_conn* connection, Duration silence);
void stop_pinging(ngtcp2_conn* connection);

// The silence after which the peer ends the connection (RFC 9000, section 10.1).
Duration patience_of_peer(ngtcp2_conn* connection);

// ---- Accepting ----

// Has the handshake prove that nobody has changed the connection ids on the way (RFC 9000, section 7.3).
// `before_retry` is the one that the peer used until we sent it a Retry.
void confirm_ids(const ngtcp2_pkt_hd& first_packet, const std::optional<ngtcp2_cid>& before_retry,
                 ngtcp2_settings& settings, ngtcp2_transport_params& parameters);

// All under which the peer may send to us.
std::vector<ngtcp2_cid> own_ids(ngtcp2_conn* connection);

// ---- Streams ----

// Whether the peer wants no more of what we write there. No callback tells of its STOP_SENDING. But to offer
// more bytes than a stream can have fails in another way then, and does nothing else.
bool got_stop_sending(ngtcp2_conn* connection, std::int64_t stream);

// ---- Ending ----

// What a CONNECTION_CLOSE frame says (RFC 9000, section 19.19).
ngtcp2_ccerr close_frame(std::uint64_t code, ByteView reason);  // which has to outlive it
ngtcp2_ccerr close_frame_after(ngtcp2_conn* connection, int error);

}  // namespace pelisto::quic
