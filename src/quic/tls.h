#pragma once

#include "quic/identity.h"

#include <optional>
#include <string>

#include <ngtcp2/ngtcp2_crypto.h>

namespace pelisto::quic {

// The TLS side of one connection (RFC 9001): both ends prove a raw key and agree on the protocol's name
// (ALPN).
class Tls {
public:
    // The end that dials expects a certain key. The one that accepts expects none and takes any: who is
    // welcome is known further up, where a stranger may still be told why he has to go.
    Tls(const Identity& identity, const std::string& protocol, std::optional<Key> expected);
    Tls(const Tls&) = delete;
    Tls& operator=(const Tls&) = delete;
    ~Tls() { gnutls_deinit(session_); }

    // The connection that its messages travel on, to be told before the first packet.
    void attach(ngtcp2_conn* connection);

    // What the transport's library asks of TLS, to which a connection adds its own.
    static ngtcp2_callbacks callbacks();

    // Once the handshake is over.
    const Key& peer() const { return peer_; }

private:
    static int verify(gnutls_session_t session);

    const std::string protocol_;
    const std::optional<Key> expected_;
    Key peer_{};
    ngtcp2_conn* connection_ = nullptr;
    ngtcp2_crypto_conn_ref reference_;
    gnutls_session_t session_ = nullptr;
};

}  // namespace pelisto::quic
