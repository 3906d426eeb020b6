/*
 * Checks with sources of its own that a failed fill yields no bytes and what an identifier looks
 * like, and with the system's source that two draws differ.
 */
#include "base/random.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace pelisto {
namespace {

TEST(Random, GivesFilledBytesOrAFailure) {
    const RandomSource failing = [](std::span<std::uint8_t> bytes) {
        // One byte is written before the failure: a partly filled array must not come out as a
        // value.
        bytes[0] = 1;
        return false;
    };
    EXPECT_EQ(random_bytes<8>(failing), std::unexpected(RandomError{}));
    EXPECT_EQ(request_id(failing), std::unexpected(RandomError{}));

    const RandomSource counting = [](std::span<std::uint8_t> bytes) {
        // The counter wraps from 0xFF to 0x00, so the expected text shows the order of the bytes
        // and their leading zeros.
        std::ranges::generate(bytes, [n = std::uint8_t{0xF8}]() mutable { return n++; });
        return true;
    };
    EXPECT_EQ(request_id(counting), "f8f9fafbfcfdfeff0001020304050607");
    EXPECT_NE(random_bytes<32>(), random_bytes<32>());
}

TEST(Random, KnowsItsOwnIdentifiers) {
    EXPECT_TRUE(is_opaque_id(request_id().value()));
    // In turn: 31 digits, 33 digits, upper case, and a g among 32.
    for (const std::string_view bad :
         {"0123456789abcdef0123456789abcde", "0123456789abcdef0123456789abcdef0",
          "0123456789ABCDEF0123456789ABCDEF", "0123456789abcdeg0123456789abcdef"})
        EXPECT_FALSE(is_opaque_id(bad)) << bad;
}

}  // namespace
}  // namespace pelisto
