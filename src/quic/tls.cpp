#include "quic/tls.h"

#include "base/bytes.h"

#include <ngtcp2/ngtcp2_crypto_gnutls.h>

namespace pelisto::quic {
namespace {

// AES comes first: the library's ChaCha20 is several times slower.
constexpr const char* kPriorities =
    "NORMAL:-VERS-ALL:+VERS-TLS1.3:-CIPHER-ALL:+AES-128-GCM:+CHACHA20-POLY1305"
    ":-GROUP-ALL:+GROUP-X25519:+GROUP-SECP256R1:-SIGN-ALL:+SIGN-EDDSA-ED25519"
    ":-CTYPE-ALL:+CTYPE-CLI-RAWPK:+CTYPE-SRV-RAWPK:%DISABLE_TLS13_COMPAT_MODE";

// Of messages at one level. GnuTLS would keep 16 MB of one that doesn't end, of each stranger.
constexpr std::uint64_t kMostOfHandshake = 64 << 10;

std::optional<Key> shown_key(gnutls_session_t session) {
    unsigned count = 0;
    const gnutls_datum_t* shown = gnutls_certificate_get_peers(session, &count);
    if (!shown || count != 1) return std::nullopt;
    return read_raw_key({shown->data, shown->size});
}

// Runs before GnuTLS reads what the other end shows. To one that names no kind of certificate it would listen
// for X.509, of which it reads 60 KB in a tenth of a second: a few such strangers would stop everybody.
int refuse_certificates(gnutls_session_t session, unsigned, unsigned, unsigned is_incoming,
                        const gnutls_datum_t*) {
    const bool is_raw_key = gnutls_certificate_type_get2(session, GNUTLS_CTYPE_PEERS) == GNUTLS_CRT_RAWPK;
    return is_incoming != 0 && !is_raw_key ? GNUTLS_E_UNSUPPORTED_CERTIFICATE_TYPE : 0;
}

}  // namespace

Tls::Tls(const Identity& identity, const std::string& protocol, std::optional<Key> expected)
    : protocol_(protocol),
      expected_(expected),
      reference_{[](ngtcp2_crypto_conn_ref* reference) {
                     return static_cast<Tls*>(reference->user_data)->connection_;
                 },
                 this} {
    const bool accepts = !expected_;
    const unsigned role = accepts ? GNUTLS_SERVER | GNUTLS_NO_AUTO_SEND_TICKET : GNUTLS_CLIENT;
    check_tls(
        gnutls_init(&session_, role | GNUTLS_ENABLE_RAWPK | GNUTLS_NO_TICKETS | GNUTLS_NO_END_OF_EARLY_DATA));
    check_tls(gnutls_priority_set_direct(session_, kPriorities, nullptr));
    check_tls(accepts ? ngtcp2_crypto_gnutls_configure_server_session(session_)
                      : ngtcp2_crypto_gnutls_configure_client_session(session_));
    gnutls_session_set_ptr(session_, &reference_);
    check_tls(gnutls_credentials_set(session_, GNUTLS_CRD_CERTIFICATE, identity.credentials()));
    gnutls_handshake_set_hook_function(session_, GNUTLS_HANDSHAKE_CERTIFICATE_PKT, GNUTLS_HOOK_PRE,
                                       refuse_certificates);
    gnutls_session_set_verify_function(session_, verify);
    if (accepts) gnutls_certificate_server_set_request(session_, GNUTLS_CERT_REQUIRE);
    if (protocol_.empty()) return;
    const gnutls_datum_t name{reinterpret_cast<unsigned char*>(const_cast<char*>(protocol_.data())),
                              static_cast<unsigned>(protocol_.size())};
    check_tls(gnutls_alpn_set_protocols(session_, &name, 1, GNUTLS_ALPN_MANDATORY));
}

void Tls::attach(ngtcp2_conn* connection) {
    connection_ = connection;
    ngtcp2_conn_set_tls_native_handle(connection, session_);
}

ngtcp2_callbacks Tls::callbacks() {
    ngtcp2_callbacks c{};
    c.client_initial = ngtcp2_crypto_client_initial_cb;
    c.recv_client_initial = ngtcp2_crypto_recv_client_initial_cb;
    // After the handshake TLS has nothing more to say here. GnuTLS would take a KeyUpdate for new keys, which
    // QUIC forbids (RFC 9001, section 6), and the library would end the program.
    c.recv_crypto_data = [](ngtcp2_conn* connection, ngtcp2_encryption_level level, std::uint64_t offset,
                            const std::uint8_t* data, std::size_t size, void* user) {
        if (level == NGTCP2_ENCRYPTION_LEVEL_1RTT) return 0;
        if (offset + size > kMostOfHandshake) return NGTCP2_ERR_CALLBACK_FAILURE;
        return ngtcp2_crypto_recv_crypto_data_cb(connection, level, offset, data, size, user);
    };
    c.encrypt = ngtcp2_crypto_encrypt_cb;
    c.decrypt = ngtcp2_crypto_decrypt_cb;
    c.hp_mask = ngtcp2_crypto_hp_mask_cb;
    c.recv_retry = ngtcp2_crypto_recv_retry_cb;
    c.update_key = ngtcp2_crypto_update_key_cb;
    c.delete_crypto_aead_ctx = ngtcp2_crypto_delete_crypto_aead_ctx_cb;
    c.delete_crypto_cipher_ctx = ngtcp2_crypto_delete_crypto_cipher_ctx_cb;
    c.get_path_challenge_data = ngtcp2_crypto_get_path_challenge_data_cb;
    c.version_negotiation = ngtcp2_crypto_version_negotiation_cb;
    // GnuTLS lets an end pass that tells no transport parameters (RFC 9001, section 8.2), and the library
    // would end the program with the first packet for it. Who accepts has heard them before he has any keys,
    // and who dials before those for data.
    c.recv_tx_key = [](ngtcp2_conn* connection, ngtcp2_encryption_level level, void*) {
        const bool is_time = ngtcp2_conn_is_server(connection) != 0 || level == NGTCP2_ENCRYPTION_LEVEL_1RTT;
        return is_time && !ngtcp2_conn_get_remote_transport_params(connection) ? NGTCP2_ERR_CALLBACK_FAILURE
                                                                               : 0;
    };
    return c;
}

// Runs once the other end has proved the key that it shows.
int Tls::verify(gnutls_session_t session) {
    const auto* reference = static_cast<ngtcp2_crypto_conn_ref*>(gnutls_session_get_ptr(session));
    Tls& self = *static_cast<Tls*>(reference->user_data);
    // Even with GNUTLS_ALPN_MANDATORY, GnuTLS lets an end pass that names no protocol at all.
    gnutls_datum_t name{};
    if (gnutls_alpn_get_selected_protocol(session, &name) != 0 ||
        text_of({name.data, name.size}) != self.protocol_)
        return GNUTLS_E_NO_APPLICATION_PROTOCOL;
    const std::optional<Key> key = shown_key(session);
    if (!key || (self.expected_ && *key != *self.expected_)) return GNUTLS_E_CERTIFICATE_ERROR;
    self.peer_ = *key;
    return 0;
}

}  // namespace pelisto::quic
