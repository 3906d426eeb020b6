#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace pelisto::inline base {

// Texts are UTF-8. "Strict" means what Unicode calls well-formed: no over-long forms, no surrogates, nothing
// above U+10FFFF.

inline constexpr char32_t kReplacementCharacter = 0xFFFD;

struct Character {
    char32_t code;     // kReplacementCharacter where the bytes are no UTF-8
    std::size_t size;  // bytes taken, at least one
    bool valid;
};

// The character at the start of a text that is not empty. Of broken bytes it takes as many as could have
// begun a character, so that each such piece becomes one replacement character.
Character first_character(std::string_view text);

bool is_utf8(std::string_view text);

// The text itself, with U+FFFD in place of what is no UTF-8.
std::string to_valid_utf8(std::string_view text);

void append_utf8(std::string& text, char32_t code);

// Length in UTF-16 code units, in which the limits of names are told: 2 for a character beyond U+FFFF,
// else 1.
std::size_t utf16_length(std::string_view text);

// The longest beginning that has at most so many bytes and splits no character.
std::string_view truncate_utf8(std::string_view text, std::size_t limit);

// Whether a text is that many bytes long and has only the digits 0-9 and a-f.
bool lower_hex(std::string_view text, std::size_t length);

// Unicode's property White_Space.
bool is_white_space(char32_t code);

// U+0000 to U+001F and U+007F to U+009F: nothing that people could read.
constexpr bool is_control(char32_t code) {
    return code < 0x20 || (code >= 0x7F && code < 0xA0);
}

// Without white space at both ends.
std::string_view trim(std::string_view text);

// With a to z in place of A to Z; all else stays.
std::string to_ascii_lower(std::string text);

}  // namespace pelisto::inline base
