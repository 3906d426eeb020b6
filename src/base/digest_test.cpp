/*
 * Compares the digest, keyed digest and signature functions with fixed results, written as hex so
 * that a failed check can be read. Signing is also checked backwards, with a wrong message and a
 * damaged signature, and the comparison of secrets with texts that differ in content or in length.
 */
#include "base/digest.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace pelisto {
namespace {

// The published examples of each algorithm.
TEST(Digest, GivesThePublishedResults) {
    // No input at all is valid and has a digest of its own.
    EXPECT_EQ(to_hex(sha256({})), "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
    EXPECT_EQ(to_hex(sha256(bytes_of("abc"))),
              "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(to_hex(hmac_sha256(bytes_of("Jefe"), bytes_of("what do ya want for nothing?"))),
              "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
    // Neither an empty key nor an empty message is refused.
    EXPECT_EQ(to_hex(hmac_sha256({}, {})),
              "b613679a0814d9ec772f95d778c35fc5ff1697c493715653c6c712144292c5ad");
}

TEST(Digest, Ed25519SignsAndRefuses) {
    Ed25519Seed seed;
    std::ranges::copy(*from_hex("4ccd089b28ff96da9db6c346ec114e0f5b8a319f35aba624da8cf6ed4fb8a6fb"),
                      seed.begin());
    const Ed25519PublicKey key = ed25519_public_key(seed);
    EXPECT_EQ(to_hex(key), "3d4017c3e843895a92b70aa74d1b7ebc9c982ccf2ec4968cc0cd55f12af4660c");
    const Bytes message{0x72};
    Ed25519Signature signature = ed25519_sign(seed, message);
    EXPECT_EQ(to_hex(signature),
              "92a009a9f0d4cab8720e820b5f642540a2b27b5416503f8fb3762223ebdb69da"
              "085ac1e43e15996e458f3613d0f11d8c387b2eaeb4302aeeb00d291612bb0c00");
    EXPECT_TRUE(ed25519_verify(key, message, signature));
    EXPECT_FALSE(ed25519_verify(key, {}, signature));
    // Key and message are still the ones that passed above, so this single changed bit alone must
    // make the check fail.
    signature[5] ^= 1;
    EXPECT_FALSE(ed25519_verify(key, message, signature));
}

TEST(Digest, SecretsCompareByContent) {
    EXPECT_TRUE(equal_secrets(bytes_of("abc"), bytes_of("abc")));
    EXPECT_FALSE(equal_secrets(bytes_of("abc"), bytes_of("abd")));
    // The shorter text is the start of the longer one, which must not be enough.
    EXPECT_FALSE(equal_secrets(bytes_of("abc"), bytes_of("ab")));
}

}  // namespace
}  // namespace pelisto
