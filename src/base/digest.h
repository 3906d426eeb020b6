#pragma once

#include "base/bytes.h"

#include <array>

namespace pelisto::inline base {

using Sha256 = std::array<std::uint8_t, 32>;

Sha256 sha256(ByteView data);
Sha256 hmac_sha256(ByteView key, ByteView data);

// Takes as long for texts that differ early as for those that differ late, so that nobody can guess a secret
// byte by byte.
bool equal_secrets(ByteView one, ByteView other);

// Ed25519. The secret half is its 32-byte seed, from random_bytes.
using Ed25519Seed = std::array<std::uint8_t, 32>;
using Ed25519PublicKey = std::array<std::uint8_t, 32>;
using Ed25519Signature = std::array<std::uint8_t, 64>;

Ed25519PublicKey ed25519_public_key(const Ed25519Seed& seed);
Ed25519Signature ed25519_sign(const Ed25519Seed& seed, ByteView message);
bool ed25519_verify(const Ed25519PublicKey& key, ByteView message, const Ed25519Signature& signature);

// Whether the bytes are a point of the curve. Half of all that are no key are not.
bool is_ed25519_public_key(const Ed25519PublicKey& key);

}  // namespace pelisto::inline base
