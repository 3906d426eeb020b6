/*
 * Wraps calls of the transport's library that need preparation, conversion or a detour. The
 * functions keep no state of their own: they read from the connection or change it, and so depend
 * on how far it has come. Pinging goes through a single keep-alive setting, so the latest call
 * replaces the one before.
 */
#include "quic/ngtcp2.h"

#include <algorithm>

namespace pelisto::quic {

PathState path_state(ngtcp2_conn* connection) {
    ngtcp2_conn_info state;
    ngtcp2_conn_get_conn_info(connection, &state);
    return {state.bytes_in_flight, Duration(state.min_rtt)};
}

bool awaits_answer(ngtcp2_conn* connection) {
    return path_state(connection).bytes_in_flight > 0;
}

Duration probe_timeout(ngtcp2_conn* connection) {
    return Duration(ngtcp2_conn_get_pto(connection));
}

std::size_t burst_size(ngtcp2_conn* connection) {
    constexpr std::size_t kMostProposed = 64 << 10;
    const std::size_t proposed = ngtcp2_conn_get_send_quantum(connection);
    // A proposal of 10,000 bytes allows 3,000. One of 65,536 or more has reached the cap and no
    // longer tells the line's speed, so no limit applies.
    return proposed < kMostProposed ? proposed * 3 / 10 : SIZE_MAX;
}

void ping_at_once(ngtcp2_conn* connection) {
    ping_after_silence(connection, Duration(1));
}

void ping_after_silence(ngtcp2_conn* connection, Duration silence) {
    ngtcp2_conn_set_keep_alive_timeout(connection, static_cast<ngtcp2_duration>(silence.count()));
}

void stop_pinging(ngtcp2_conn* connection) {
    ngtcp2_conn_set_keep_alive_timeout(connection, UINT64_MAX);
}

Duration patience_of_peer(ngtcp2_conn* connection) {
    constexpr ngtcp2_duration kForEver = Duration::max().count();
    const ngtcp2_duration silence = ngtcp2_conn_get_remote_transport_params(connection)->max_idle_timeout;
    // With 0 the peer sets no limit. The cap keeps huge values from turning negative in the signed
    // count.
    return Duration(silence == 0 ? kForEver : std::min(silence, kForEver));
}

void confirm_ids(const ngtcp2_pkt_hd& first_packet, const std::optional<ngtcp2_cid>& before_retry,
                 ngtcp2_settings& settings, ngtcp2_transport_params& parameters) {
    // After a Retry the peer writes to the id which that gave it, so the original one must come
    // from the caller.
    parameters.original_dcid = before_retry.value_or(first_packet.dcid);
    parameters.original_dcid_present = 1;
    if (!before_retry) return;
    parameters.retry_scid = first_packet.dcid;
    parameters.retry_scid_present = 1;
    // Only the pointer is taken over, so the token's bytes must live until the settings have been
    // used.
    settings.token = first_packet.token;
    settings.tokenlen = first_packet.tokenlen;
    settings.token_type = NGTCP2_TOKEN_TYPE_RETRY;
}

std::vector<ngtcp2_cid> own_ids(ngtcp2_conn* connection) {
    // Without a buffer the call just counts, which sizes the vector for the second call.
    std::vector<ngtcp2_cid> ids(ngtcp2_conn_get_scid(connection, nullptr));
    ngtcp2_conn_get_scid(connection, ids.data());
    return ids;
}

bool got_stop_sending(ngtcp2_conn* connection, std::int64_t stream) {
    const ngtcp2_vec impossible{nullptr, SIZE_MAX};
    std::uint8_t none = 0;
    // Only this error means yes; any other result, as for an unknown stream, reads as no.
    return ngtcp2_conn_writev_stream(connection, nullptr, nullptr, &none, 0, nullptr, 0, stream, &impossible,
                                     1, 0) == NGTCP2_ERR_STREAM_SHUT_WR;
}

ngtcp2_ccerr close_frame(std::uint64_t code, ByteView reason) {
    ngtcp2_ccerr frame;
    ngtcp2_ccerr_set_application_error(&frame, code, reason.data(), reason.size());
    return frame;
}

ngtcp2_ccerr close_frame_after(ngtcp2_conn* connection, int error) {
    ngtcp2_ccerr frame;
    if (error == NGTCP2_ERR_CRYPTO) {
        // The error code alone doesn't say which alert TLS raised; the connection does.
        ngtcp2_ccerr_set_tls_alert(&frame, ngtcp2_conn_get_tls_alert(connection), nullptr, 0);
    } else {
        ngtcp2_ccerr_set_liberr(&frame, error, nullptr, 0);
    }
    return frame;
}

}  // namespace pelisto::quic
