/*
 * Turns a seed into TLS credentials that carry a bare Ed25519 key, and reads such a key back from
 * what a peer shows. Both ways rest on the same 12-byte prefix. Failing library calls throw, while
 * unfit bytes yield an empty result.
 */
#include "quic/identity.h"

#include <algorithm>
#include <array>
#include <stdexcept>

#include <gnutls/abstract.h>

namespace pelisto::quic {
namespace {

// An Ed25519 key as TLS sends it (SubjectPublicKeyInfo, RFC 8410) is these bytes and then the key.
constexpr std::array<std::uint8_t, 12> kKeyPrefix{0x30, 0x2a, 0x30, 0x05, 0x06, 0x03,
                                                  0x2b, 0x65, 0x70, 0x03, 0x21, 0x00};

// Only borrows the bytes, which must outlive the use of the result.
gnutls_datum_t datum(ByteView bytes) {
    return {const_cast<unsigned char*>(bytes.data()), static_cast<unsigned>(bytes.size())};
}

}  // namespace

void check_tls(int result) {
    if (result < 0) throw std::runtime_error(gnutls_strerror(result));
}

Identity::Identity(const Ed25519Seed& seed) : key_(ed25519_public_key(seed)) {
    gnutls_certificate_credentials_t credentials = nullptr;
    check_tls(gnutls_certificate_allocate_credentials(&credentials));
    credentials_.reset(credentials);

    gnutls_privkey_t secret = nullptr;
    check_tls(gnutls_privkey_init(&secret));
    const gnutls_datum_t key = datum(key_);
    const gnutls_datum_t secret_half = datum(seed);
    // The seed itself is the private half; the null stands for a second coordinate, which keys on
    // this curve lack.
    check_tls(gnutls_privkey_import_ecc_raw(secret, GNUTLS_ECC_CURVE_ED25519, &key, nullptr, &secret_half));

    std::array<std::uint8_t, kKeyPrefix.size() + std::tuple_size_v<Key>> info{};
    // The inner copy ends at offset 12, where the key's 32 bytes go on to fill all 44.
    std::ranges::copy(key_, std::ranges::copy(kKeyPrefix, info.begin()).out);
    const gnutls_datum_t shown = datum(info);
    gnutls_pcert_st raw_key;
    check_tls(gnutls_pcert_import_rawpk_raw(&raw_key, &shown, GNUTLS_X509_FMT_DER, 0, 0));
    check_tls(gnutls_certificate_set_key(credentials, nullptr, 0, &raw_key, 1, secret));  // takes both over
}

std::optional<Key> read_raw_key(ByteView shown) {
    Key key;
    // Has to come first, as cutting 12 bytes from shorter input is undefined.
    if (shown.size() != kKeyPrefix.size() + key.size()) return std::nullopt;
    if (!std::ranges::equal(shown.first(kKeyPrefix.size()), kKeyPrefix)) return std::nullopt;
    std::ranges::copy(shown.subspan(kKeyPrefix.size()), key.begin());
    return key;
}

}  // namespace pelisto::quic
