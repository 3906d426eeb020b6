#pragma once

#include "base/digest.h"

#include <memory>
#include <optional>

#include <gnutls/gnutls.h>

namespace pelisto::quic {

// Who an endpoint is: the public half of its Ed25519 key.
using Key = Ed25519PublicKey;

// What an endpoint proves who it is with: its raw public key (RFC 7250), no certificate. What a stranger
// shows is 44 bytes then, and no parser of certificates ever reads them.
class Identity {
public:
    explicit Identity(const Ed25519Seed& seed);

    const Key& key() const { return key_; }
    gnutls_certificate_credentials_t credentials() const { return credentials_.get(); }

private:
    struct Free {
        void operator()(gnutls_certificate_credentials_t credentials) const {
            gnutls_certificate_free_credentials(credentials);
        }
    };

    Key key_;
    std::unique_ptr<std::remove_pointer_t<gnutls_certificate_credentials_t>, Free> credentials_;
};

// The key in what the other end of a handshake shows. None if that is anything but one Ed25519 key.
std::optional<Key> read_raw_key(ByteView shown);

// Throws what a call of the TLS library refuses: that is a fault of ours, or a lack of memory.
void check_tls(int result);

}  // namespace pelisto::quic
