#include "quic/ngtcp2.h"

#include <algorithm>

namespace pelisto::quic {

PathState path_state(ngtcp2_conn* connection) {
    ngtcp2_conn_stat state;
    ngtcp2_conn_get_conn_stat(connection, &state);
    return {state.bytes_in_flight, Duration(state.min_rtt), state.pacing_rate, state.pto_count};
}

bool awaits_answer(ngtcp2_conn* connection) {
    return path_state(connection).bytes_in_flight > 0;
}

void ping_at_once(ngtcp2_conn* connection) {
    ping_after_silence(connection, Duration(1));
}

void ping_after_silence(ngtcp2_conn* connection, Duration silence) {
    ngtcp2_conn_set_keep_alive_timeout(connection, static_cast<ngtcp2_duration>(silence.count()));
}

void stop_pinging(ngtcp2_conn* connection) {
    ngtcp2_conn_set_keep_alive_timeout(connection, 0);
}

Duration patience_of_peer(ngtcp2_conn* connection) {
    constexpr ngtcp2_duration kForEver = Duration::max().count();
    const ngtcp2_duration silence = ngtcp2_conn_get_remote_transport_params(connection)->max_idle_timeout;
    return Duration(silence == 0 ? kForEver : std::min(silence, kForEver));
}

ByteView token_of(const ngtcp2_pkt_hd& first_packet) {
    return {first_packet.token.base, first_packet.token.len};
}

void confirm_ids(const ngtcp2_pkt_hd& first_packet, const std::optional<ngtcp2_cid>& before_retry,
                 ngtcp2_settings& settings, ngtcp2_transport_params& parameters) {
    parameters.original_dcid = before_retry.value_or(first_packet.dcid);
    if (!before_retry) return;
    parameters.retry_scid = first_packet.dcid;
    parameters.retry_scid_present = 1;
    settings.token = first_packet.token;
}

std::vector<ngtcp2_cid> own_ids(ngtcp2_conn* connection) {
    std::vector<ngtcp2_cid> ids(ngtcp2_conn_get_num_scid(connection));
    ngtcp2_conn_get_scid(connection, ids.data());
    return ids;
}

void send_reset(ngtcp2_conn* connection, std::int64_t stream, std::uint64_t code) {
    ngtcp2_conn_shutdown_stream_write(connection, stream, code);
}

void send_stop_sending(ngtcp2_conn* connection, std::int64_t stream, std::uint64_t code) {
    ngtcp2_conn_shutdown_stream_read(connection, stream, code);
}

bool got_stop_sending(ngtcp2_conn* connection, std::int64_t stream) {
    const ngtcp2_vec impossible{nullptr, SIZE_MAX};
    std::uint8_t none = 0;
    return ngtcp2_conn_writev_stream(connection, nullptr, nullptr, &none, 0, nullptr, 0, stream, &impossible,
                                     1, 0) == NGTCP2_ERR_STREAM_SHUT_WR;
}

bool ends_unnoticed(ngtcp2_conn* connection, std::int64_t stream) {
    return !ngtcp2_is_bidi_stream(stream) && !ngtcp2_conn_is_local_stream(connection, stream);
}

CloseFrame close_frame(std::uint64_t code, ByteView reason) {
    CloseFrame frame;
    ngtcp2_connection_close_error_default(&frame);
    ngtcp2_connection_close_error_set_application_error(&frame, code, reason.data(), reason.size());
    return frame;
}

CloseFrame close_frame_after(ngtcp2_conn* connection, int error) {
    CloseFrame frame;
    ngtcp2_connection_close_error_default(&frame);
    if (error == NGTCP2_ERR_CRYPTO) {
        ngtcp2_connection_close_error_set_transport_error_tls_alert(
            &frame, ngtcp2_conn_get_tls_alert(connection), nullptr, 0);
    } else {
        ngtcp2_connection_close_error_set_transport_error_liberr(&frame, error, nullptr, 0);
    }
    return frame;
}

CloseFrame received_close_frame(ngtcp2_conn* connection) {
    CloseFrame frame;
    ngtcp2_conn_get_connection_close_error(connection, &frame);
    return frame;
}

}  // namespace pelisto::quic
