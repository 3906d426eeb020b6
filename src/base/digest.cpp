/*
 * Hashes, authenticates, signs and verifies with OpenSSL, and tests whether bytes are a point of
 * the Ed25519 curve. Owning pointers free the library's objects on each way out, also when must()
 * throws. Most failures of the library become exceptions; verifying gives false instead, since a
 * bad key or signature is an ordinary answer there.
 */
#include "base/digest.h"

#include <memory>
#include <stdexcept>

#include <openssl/bn.h>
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
    // The library derives the whole key pair from the seed, so the callers need to keep nothing
    // else.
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
    // The size passed for an empty key is still 0, so the byte behind the pointer isn't used; it
    // only keeps the pointer from being null.
    must(HMAC(EVP_sha256(), key.empty() ? &kEmptyKey : key.data(), static_cast<int>(key.size()), data.data(),
              data.size(), digest.data(), nullptr) != nullptr);
    return digest;
}

bool equal_secrets(ByteView one, ByteView other) {
    // The sizes come first because CRYPTO_memcmp reads the same number of bytes from both. It
    // doesn't stop at the first difference, as memcmp may.
    return one.size() == other.size() && CRYPTO_memcmp(one.data(), other.data(), one.size()) == 0;
}

Ed25519PublicKey ed25519_public_key(const Ed25519Seed& seed) {
    const Key key = private_key(seed);
    Ed25519PublicKey result;
    std::size_t size = result.size();
    // The size goes in as the room in the buffer and comes back as the number of bytes written,
    // which has to fill the array.
    must(EVP_PKEY_get_raw_public_key(key.get(), result.data(), &size) == 1 && size == result.size());
    return result;
}

Ed25519Signature ed25519_sign(const Ed25519Seed& seed, ByteView message) {
    const Key key = private_key(seed);
    const Context context(EVP_MD_CTX_new());
    must(context != nullptr);
    // No digest is named, because Ed25519 fixes its own hash and the library refuses another.
    must(EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1);
    Ed25519Signature signature;
    std::size_t size = signature.size();
    // Ed25519 takes the message in one call; it can't be fed in pieces.
    must(EVP_DigestSign(context.get(), signature.data(), &size, message.data(), message.size()) == 1);
    return signature;
}

bool ed25519_verify(const Ed25519PublicKey& public_key, ByteView message, const Ed25519Signature& signature) {
    const Key key(
        EVP_PKEY_new_raw_public_key(EVP_PKEY_ED25519, nullptr, public_key.data(), public_key.size()));
    const Context context(EVP_MD_CTX_new());
    // A key that can't be made is answered like a wrong signature, without an exception.
    if (!key || !context) return false;
    // Compared with 1 because the library may also give negative numbers for errors, which would
    // count as true.
    return EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1 &&
           EVP_DigestVerify(context.get(), signature.data(), signature.size(), message.data(),
                            message.size()) == 1;
}

// The library checks it only when it verifies, and then takes it for a wrong signature. The point has
// x^2 = (y^2 - 1) / (d y^2 + 1), so that has to be a square, and so has the product of the two.
bool is_ed25519_public_key(const Ed25519PublicKey& key) {
    using Number = std::unique_ptr<BIGNUM, decltype([](BIGNUM* number) { BN_free(number); })>;
    const auto number = [](const char* digits) {
        BIGNUM* result = nullptr;
        // BN_hex2bn allocates the number since the pointer is null, and the caller then owns it.
        must(BN_hex2bn(&result, digits) != 0);
        return Number(result);
    };
    const Number p = number("7fffffffffffffffffffffffffffffffffffffffffffffffffffffffffffffed");
    const Number d = number("52036cee2b6ffe738cc740797779e89800700a4d4141d8ab75eb4dca135978a3");
    const std::unique_ptr<BN_CTX, decltype([](BN_CTX* context) { BN_CTX_free(context); })> context(
        BN_CTX_new());

    Ed25519PublicKey y = key;
    // The bytes are little-endian, so the top bit of the last one is the highest. It isn't part of
    // y and has to go before the number is read.
    y.back() &= 0x7f;  // the sign of x
    // Holds y at first and y^2 after the squaring below.
    const Number square(BN_lebin2bn(y.data(), y.size(), nullptr));
    const Number above(BN_new());
    const Number below(BN_new());
    must(context && square && above && below);
    must(BN_mod_sqr(square.get(), square.get(), p.get(), context.get()) == 1);
    must(BN_mod_sub(above.get(), square.get(), BN_value_one(), p.get(), context.get()) == 1);
    must(BN_mod_mul(below.get(), square.get(), d.get(), p.get(), context.get()) == 1);
    must(BN_mod_add(below.get(), below.get(), BN_value_one(), p.get(), context.get()) == 1);
    // A quotient a / b equals a b / b^2, so it is a square exactly when a b is one. That spares a
    // modular inverse.
    must(BN_mod_mul(above.get(), above.get(), below.get(), p.get(), context.get()) == 1);
    // Gives 1 for a square, 0 for zero and -1 for neither; -2 reports an error and also ends as
    // false. For y = 1 the product is 0, which is accepted: x is then 0.
    return BN_kronecker(above.get(), p.get(), context.get()) >= 0;
}

}  // namespace pelisto::inline base
