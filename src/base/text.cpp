/*
 * Decodes, checks, repairs, measures and cuts UTF-8. Most of the walks over a text rest on
 * first_character, which tells how many bytes to take from the start; the caller drops them and
 * goes on until nothing is left. It takes at least one byte even of broken input, which is why
 * these loops end. It reads the first byte unchecked, so its callers first make sure that there is
 * one.
 */
#include "base/text.h"

#include <bit>
#include <cstdint>
#include <cstring>

namespace pelisto::inline base {
namespace {

// How a first byte begins a character: its size, the bits that it gives, and the range of the second byte,
// which is what keeps out over-long forms, surrogates and codes that are too high.
struct Lead {
    // 0 for a byte that can begin no character: 0x80 to 0xC1, and 0xF5 and above.
    std::size_t size;
    std::uint8_t bits;
    std::uint8_t low = 0x80;
    std::uint8_t high = 0xBF;
};

// The leads with a narrower second byte are tested before the ranges that contain them. After
// 0xE0, for example, the second byte starts at 0xA0: E0 9F BF would give 0x7FF, which fits in two
// bytes.
constexpr Lead lead(std::uint8_t byte) {
    if (byte < 0x80) return {1, 0x7F};
    if (byte < 0xC2) return {0, 0};
    if (byte < 0xE0) return {2, 0x1F};
    if (byte == 0xE0) return {3, 0x0F, 0xA0, 0xBF};
    if (byte == 0xED) return {3, 0x0F, 0x80, 0x9F};
    if (byte < 0xF0) return {3, 0x0F};
    if (byte == 0xF0) return {4, 0x07, 0x90, 0xBF};
    if (byte < 0xF4) return {4, 0x07};
    if (byte == 0xF4) return {4, 0x07, 0x80, 0x8F};
    return {0, 0};
}

// How many of the first eight bytes stand before one that is not ASCII.
std::size_t leading_ascii(std::string_view text) {
    std::uint64_t bytes;
    // Eight bytes are read at once, so a shorter text gives 0 and is left to the decoder.
    if (text.size() < sizeof bytes) return 0;
    std::memcpy(&bytes, text.data(), sizeof bytes);
    // Only bytes that are not ASCII have their top bit set. On a little-endian machine the first
    // byte is the lowest: if the third one is the first with that bit, 23 zeros stand below it,
    // and 23 / 8 = 2. If there is none, the count is 64, which gives 8.
    return static_cast<std::size_t>(std::countr_zero(bytes & 0x8080'8080'8080'8080)) / 8;
}

}  // namespace

Character first_character(std::string_view text) {
    const auto byte = [text](std::size_t i) { return static_cast<std::uint8_t>(text[i]); };
    const Lead form = lead(byte(0));
    if (form.size == 0) return {kReplacementCharacter, 1, false};
    // Each further byte adds six bits: E2 82 AC goes from 0x2 over 0x82 to 0x20AC.
    char32_t code = byte(0) & form.bits;
    for (std::size_t i = 1; i < form.size; ++i) {
        const std::uint8_t low = i == 1 ? form.low : 0x80;
        const std::uint8_t high = i == 1 ? form.high : 0xBF;
        // Here i is the number of bytes that fitted, so the piece ends before the byte that spoils
        // it. E2 82 followed by z takes two bytes and leaves the z to the next call.
        if (i == text.size() || byte(i) < low || byte(i) > high) return {kReplacementCharacter, i, false};
        code = code << 6 | (byte(i) & 0x3F);
    }
    return {code, form.size, true};
}

bool is_utf8(std::string_view text) {
    while (!text.empty()) {
        // A count of 0 means that a byte beyond ASCII comes first or that fewer than eight bytes
        // are left; then the decoder takes one character.
        if (const std::size_t count = leading_ascii(text); count > 0) {
            text.remove_prefix(count);
            continue;
        }
        const Character character = first_character(text);
        if (!character.valid) return false;
        text.remove_prefix(character.size);
    }
    return true;
}

std::string to_valid_utf8(std::string_view text) {
    std::string valid;
    // Enough for a valid text. A replacement character takes three bytes and may stand for a
    // single one, so a broken text can outgrow this.
    valid.reserve(text.size());
    while (!text.empty()) {
        const Character character = first_character(text);
        if (character.valid) {
            valid.append(text.substr(0, character.size));
        } else {
            append_utf8(valid, kReplacementCharacter);
        }
        text.remove_prefix(character.size);
    }
    return valid;
}

void append_utf8(std::string& text, char32_t code) {
    const auto put = [&text](char32_t byte) { text += static_cast<char>(byte); };
    if (code < 0x80) {
        put(code);
    } else if (code < 0x800) {
        put(0xC0 | code >> 6);
        put(0x80 | (code & 0x3F));
    } else if (code < 0x10000) {
        put(0xE0 | code >> 12);
        put(0x80 | (code >> 6 & 0x3F));
        put(0x80 | (code & 0x3F));
    } else {
        put(0xF0 | code >> 18);
        put(0x80 | (code >> 12 & 0x3F));
        put(0x80 | (code >> 6 & 0x3F));
        put(0x80 | (code & 0x3F));
    }
}

std::size_t utf16_length(std::string_view text) {
    std::size_t length = 0;
    while (!text.empty()) {
        const Character character = first_character(text);
        // A broken piece counts 1, just like the U+FFFD that would replace it.
        length += character.code > 0xFFFF ? 2 : 1;
        text.remove_prefix(character.size);
    }
    return length;
}

std::string_view truncate_utf8(std::string_view text, std::size_t limit) {
    if (text.size() <= limit) return text;
    const auto continues = [&](std::size_t place) { return (text[place] & 0xC0) == 0x80; };
    std::size_t end = limit;
    // text[end] is the first byte left out. While it continues a character, the cut moves back, at
    // most three steps, since no character has more such bytes. With "aş" and a limit of 2,
    // text[2] is the second byte of ş, so the cut goes to 1.
    for (int steps = 0; steps < 3 && end > 0 && continues(end); ++steps) --end;
    return text.substr(0, end);
}

bool lower_hex(std::string_view text, std::size_t length) {
    return text.size() == length && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

bool is_white_space(char32_t code) {
    return (code >= 0x09 && code <= 0x0D) || code == 0x20 || code == 0x85 || code == 0xA0 || code == 0x1680 ||
           (code >= 0x2000 && code <= 0x200A) || code == 0x2028 || code == 0x2029 || code == 0x202F ||
           code == 0x205F || code == 0x3000;
}

std::string_view trim(std::string_view text) {
    while (!text.empty()) {
        const Character character = first_character(text);
        // Broken bytes decode to U+FFFD, which is no white space, so they stop the trimming at the
        // front.
        if (!is_white_space(character.code)) break;
        text.remove_prefix(character.size);
    }
    while (!text.empty()) {
        std::size_t start = text.size() - 1;
        while (start > 0 && (static_cast<std::uint8_t>(text[start]) & 0xC0) == 0x80) --start;
        if (!is_white_space(first_character(text.substr(start)).code)) break;
        text.remove_suffix(text.size() - start);
    }
    return text;
}

std::string to_ascii_lower(std::string text) {
    for (char& character : text) {
        // The bytes of longer characters are 0x80 and above, so none is taken for a letter.
        if (character >= 'A' && character <= 'Z') character = static_cast<char>(character - 'A' + 'a');
    }
    return text;
}

}  // namespace pelisto::inline base
