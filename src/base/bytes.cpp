/*
 * Turns bytes into hexadecimal or unpadded base64url text and back. Base64url moves bits through a
 * small accumulator: whole groups leave at its upper end while new ones come in below, and what is
 * left over is handled after the loop. Both readers give nothing at all for broken input, not the
 * part that was readable.
 */
#include "base/bytes.h"

#include <array>

namespace pelisto::inline base {
namespace {

// The position of a character is its 6-bit value.
constexpr std::string_view kBase64Url = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

// One more than the largest value, 63, so it can't be mistaken for one.
constexpr std::uint8_t kNoValue = 64;
constexpr std::array<std::uint8_t, 256> kBase64UrlValues = [] {
    std::array<std::uint8_t, 256> values{};
    values.fill(kNoValue);
    for (std::size_t i = 0; i < kBase64Url.size(); ++i) {
        // The cast keeps the index in 0 to 255 where char is signed.
        values[static_cast<std::uint8_t>(kBase64Url[i])] = static_cast<std::uint8_t>(i);
    }
    return values;
}();

int hex_value(char digit) {
    if (digit >= '0' && digit <= '9') return digit - '0';
    if (digit >= 'a' && digit <= 'f') return digit - 'a' + 10;
    if (digit >= 'A' && digit <= 'F') return digit - 'A' + 10;
    return -1;
}

}  // namespace

std::string to_hex(ByteView bytes) {
    constexpr std::string_view kDigits = "0123456789abcdef";
    std::string text;
    text.reserve(bytes.size() * 2);
    for (const std::uint8_t byte : bytes) {
        // The high half comes first: 0x9f gives 9, then f.
        text += kDigits[byte >> 4];
        text += kDigits[byte & 15];
    }
    return text;
}

std::optional<Bytes> from_hex(std::string_view text) {
    if (text.size() % 2 != 0) return std::nullopt;
    Bytes bytes;
    bytes.reserve(text.size() / 2);
    for (std::size_t i = 0; i < text.size(); i += 2) {
        const int high = hex_value(text[i]);
        const int low = hex_value(text[i + 1]);
        if (high < 0 || low < 0) return std::nullopt;
        bytes.push_back(static_cast<std::uint8_t>(high << 4 | low));
    }
    return bytes;
}

std::string to_base64url(ByteView bytes) {
    std::string text;
    // Rounded up: 1, 2 and 3 bytes need 2, 3 and 4 characters.
    text.reserve((bytes.size() * 4 + 2) / 3);
    std::uint32_t pending = 0;
    int bits = 0;
    for (const std::uint8_t byte : bytes) {
        pending = pending << 8 | byte;
        // For "f", 0x66, the upper six bits are 25 and give Z, and two bits stay. Older bits
        // remain in pending, but the mask hides them.
        for (bits += 8; bits >= 6; bits -= 6) text += kBase64Url[pending >> (bits - 6) & 63];
    }
    // Fills the last group with zeros on the right: the two bits 10 left of "f" become 100000,
    // which is 32, or g.
    if (bits > 0) text += kBase64Url[pending << (6 - bits) & 63];
    return text;
}

std::optional<Bytes> from_base64url(std::string_view text) {
    Bytes bytes;
    bytes.reserve(text.size() * 3 / 4);
    std::uint32_t pending = 0;
    int bits = 0;
    for (const char character : text) {
        const std::uint8_t value = kBase64UrlValues[static_cast<std::uint8_t>(character)];
        if (value == kNoValue) return std::nullopt;
        pending = pending << 6 | value;
        bits += 6;
        if (bits >= 8) {
            bits -= 8;
            // The cast drops the bits of earlier bytes that are still in pending.
            bytes.push_back(static_cast<std::uint8_t>(pending >> bits));
        }
    }
    // Six bits left over mean a lone last character, which can't hold a byte.
    const bool whole_characters = bits < 6;
    // The leftover bits must be the zeros that the writer fills in. "Zg" leaves 0000 and passes;
    // "Zh" leaves 0001 and is refused, or two texts would give the same byte.
    const bool no_stray_bits = (pending & ((1U << bits) - 1)) == 0;
    if (!whole_characters || !no_stray_bits) return std::nullopt;
    return bytes;
}

}  // namespace pelisto::inline base
