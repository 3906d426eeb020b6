/*
 * Encrypts bytes with a key that a SecretKeeper holds, and opens them again. protect draws a new
 * name and key, has the key kept under that name, then puts the encrypted text and its mark behind
 * the name. unprotect follows the same layout: the name leads to the key, the key opens the rest,
 * and the mark decides whether the text is given out. give_up asks the keeper to remove the key.
 */
#include "platform/protection.h"

#include <array>
#include <memory>
#include <stdexcept>

#include <openssl/crypto.h>
#include <openssl/evp.h>

namespace pelisto::platform {
namespace {

// The bytes: the name of the key, what it has encrypted (AES-256 in Galois/counter mode), the mark that
// proves it unchanged.
constexpr std::size_t kNameSize = 16;
constexpr std::size_t kMarkSize = 16;
using Key = std::array<std::uint8_t, 32>;

// Each key encrypts one text only, so the number that must not repeat is always the same.
constexpr std::array<std::uint8_t, 12> kNonce{};

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype([](EVP_CIPHER_CTX* it) { EVP_CIPHER_CTX_free(it); })>;

void must(bool succeeded) {
    if (!succeeded) throw std::runtime_error("the cryptographic library failed");
}

Cipher cipher_with(const Key& key, bool encrypts) {
    Cipher cipher(EVP_CIPHER_CTX_new());
    must(cipher && EVP_CipherInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, key.data(), kNonce.data(),
                                     encrypts ? 1 : 0) == 1);
    return cipher;
}

// Appends to what `to` already holds. With a name of 16 bytes there and a text of 5, it grows to
// 37: the name, 5 encrypted bytes, 16 of the mark.
void encrypt(const Key& key, ByteView plain, Bytes& to) {
    const Cipher cipher = cipher_with(key, true);
    const std::size_t place = to.size();
    to.resize(place + plain.size() + kMarkSize);
    int size = 0;
    // This mode writes as many bytes as it reads and the final call adds none, but the mark can be
    // fetched only after that call.
    must(EVP_CipherUpdate(cipher.get(), to.data() + place, &size, plain.data(),
                          static_cast<int>(plain.size())) == 1 &&
         EVP_CipherFinal_ex(cipher.get(), to.data() + place + size, &size) == 1 &&
         EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, kMarkSize,
                             to.data() + place + plain.size()) == 1);
}

std::optional<Bytes> decrypt(const Key& key, ByteView encrypted) {
    const Cipher cipher = cipher_with(key, false);
    Bytes mark(encrypted.end() - kMarkSize, encrypted.end());
    encrypted = encrypted.first(encrypted.size() - kMarkSize);
    Bytes plain(encrypted.size());
    int size = 0;
    must(EVP_CipherUpdate(cipher.get(), plain.data(), &size, encrypted.data(),
                          static_cast<int>(encrypted.size())) == 1 &&
         EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, kMarkSize, mark.data()) == 1);
    // When decrypting, this call checks the mark, so `plain` must not leave before it. A wrong
    // mark gives nothing, while a failure in the steps before throws.
    if (EVP_CipherFinal_ex(cipher.get(), plain.data() + size, &size) != 1) return std::nullopt;
    return plain;
}

std::string entry_name(ByteView bytes) {
    return "key-" + to_hex(bytes.first(kNameSize));
}

}  // namespace

Result<Bytes, ProtectionError> protect(ByteView plain, SecretKeeper& keeper, const RandomSource& random) {
    const auto name = random_bytes<kNameSize>(random);
    const auto key = random_bytes<std::tuple_size_v<Key>>(random);
    if (!name || !key) return std::unexpected(ProtectionError(std::string(RandomError().text())));
    Bytes bytes(name->begin(), name->end());
    // The key is kept before anything is encrypted: if that fails, no bytes go out that nobody
    // could open.
    if (auto kept = keeper.keep(entry_name(bytes), to_hex(*key)); !kept) return failure(kept);
    encrypt(*key, plain, bytes);
    return bytes;
}

Result<Bytes, ProtectionError> unprotect(ByteView bytes, SecretKeeper& keeper) {
    const std::unexpected foreign(ProtectionError("protected by another user or machine, or damaged", true));
    // The shortest input that passes has 32 bytes and stands for an empty text. The cuts in
    // entry_name and decrypt rely on this check.
    if (bytes.size() < kNameSize + kMarkSize) return foreign;
    const auto secret = keeper.read(entry_name(bytes));
    // A keeper that fails passes on its own is_lasting. One that answers but has no such entry
    // leads to `foreign` below, which is lasting.
    if (!secret) return std::unexpected(secret.error());
    const auto key_bytes = *secret ? from_hex(**secret) : std::nullopt;
    Key key;
    if (!key_bytes || key_bytes->size() != key.size()) return foreign;
    std::ranges::copy(*key_bytes, key.begin());
    auto plain = decrypt(key, bytes.subspan(kNameSize));
    if (!plain) return foreign;
    return std::move(*plain);
}

void give_up(ByteView bytes, SecretKeeper& keeper) {
    // A key that stays behind opens nothing.
    [[maybe_unused]] const auto removed = keeper.remove(entry_name(bytes));
}

}  // namespace pelisto::platform
