#include "base/digest.h"

#include <memory>
#include <stdexcept>

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

namespace pelisto::inline base {
namespace {

using Key = std::unique_ptr<EVP_PKEY, decltype([](EVP_PKEY* key) { EVP_PKEY_free(key); })>;
using Context = std::unique_ptr<EVP_MD_CTX, decltype([](EVP_MD_CTX* context) { EVP_MD_CTX_free(context); })>;

// None of these calls fails on valid sizes, unless memory is gone or the library is broken.
void must(bool succeeded) {
    if (!succeeded) throw std::runtime_error("the cryptographic library failed");
}

Key private_key(const Ed25519Seed& seed) {
    Key key(EVP_PKEY_new_raw_private_key(EVP_PKEY_ED25519, nullptr, seed.data(), seed.size()));
    must(key != nullptr);
    return key;
}

}  // namespace

Sha256 sha256(ByteView data) {
    Sha256 digest;
    must(EVP_Digest(data.data(), data.size(), digest.data(), nullptr, EVP_sha256(), nullptr) == 1);
    return digest;
}

Sha256 hmac_sha256(ByteView key, ByteView data) {
    // Without a key the library would go on with that of an earlier call.
    static constexpr std::uint8_t kEmptyKey = 0;
    Sha256 digest;
    must(HMAC(EVP_sha256(), key.empty() ? &kEmptyKey : key.data(), static_cast<int>(key.size()), data.data(),
              data.size(), digest.data(), nullptr) != nullptr);
    return digest;
}

bool equal_secrets(ByteView one, ByteView other) {
    return one.size() == other.size() && CRYPTO_memcmp(one.data(), other.data(), one.size()) == 0;
}

Ed25519PublicKey ed25519_public_key(const Ed25519Seed& seed) {
    const Key key = private_key(seed);
    Ed25519PublicKey result;
    std::size_t size = result.size();
    must(EVP_PKEY_get_raw_public_key(key.get(), result.data(), &size) == 1 && size == result.size());
    return result;
}

Ed25519Signature ed25519_sign(const Ed25519Seed& seed, ByteView message) {
    const Key key = private_key(seed);
    const Context context(EVP_MD_CTX_new());
    must(context != nullptr);
    must(EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1);
    Ed25519Signature signature;
    std::size_t size = signature.size();
    must(EVP_DigestSign(context.get(), signature.data(), &size, message.data(), message.size()) == 1);
    return signature;
}

bool ed25519_verify(const Ed25519PublicKey& public_key, ByteView message, const Ed25519Signature& signature) {
    const Key key(
        EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, public_key.data(), public_key.size()));
    const Context context(EVP_MD_CTX_new());
    if (!key || !context) return false;
    return EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
           EVP_DigestVerify(context.get(), signature.data(), signature.size(), message.data(),
                            message.size()) == 1;
}

}  // namespace pelisto::inline base
