/*
 * Checks the UTF-8 functions where they could go wrong by one: at the codes next to a forbidden
 * range, at sequences that break off, and at limits that fall inside a character.
 */
#include "base/text.h"

#include <gtest/gtest.h>

namespace pelisto {
namespace {

TEST(Text, Utf8IsStrict) {
    // U+D7FF and U+E000 are the neighbours of the surrogates, and U+10FFFF is the highest code.
    for (const std::string_view good :
         {"", "aé€😀", "\x7F", "\xED\x9F\xBF", "\xEE\x80\x80", "\xF4\x8F\xBF\xBF"}) {
        EXPECT_TRUE(is_utf8(good)) << good;
        // The words around it make the text long enough for the check of eight bytes at once.
        EXPECT_TRUE(is_utf8("in a longer " + std::string(good) + " text")) << good;
        EXPECT_EQ(to_valid_utf8(good), good);
    }
    // E0 9F fails at the second byte, so each of its three bytes is replaced singly; F0 9F 98 is a
    // good beginning and becomes one U+FFFD.
    const std::pair<std::string_view, std::string_view> broken[] = {
        {"\x80", "\uFFFD"},
        {"a\xC0\x80z", "a\uFFFD\uFFFDz"},                  // over-long
        {"\xE0\x9F\xBF", "\uFFFD\uFFFD\uFFFD"},            // over-long
        {"\xED\xA0\x80", "\uFFFD\uFFFD\uFFFD"},            // surrogate
        {"\xF4\x90\x80\x80", "\uFFFD\uFFFD\uFFFD\uFFFD"},  // above U+10FFFF
        {"\xF0\x9F\x98", "\uFFFD"},                        // cut off
        {"\xE2\x82z", "\uFFFDz"},
    };
    for (const auto& [text, valid] : broken) {
        EXPECT_FALSE(is_utf8(text));
        EXPECT_FALSE(is_utf8("in a longer " + std::string(text) + " text"));
        EXPECT_EQ(to_valid_utf8(text), valid);
    }
}

TEST(Text, LengthsAreThoseOfUtf16) {
    EXPECT_EQ(utf16_length(""), 0);
    EXPECT_EQ(utf16_length("aü€"), 3);
    EXPECT_EQ(utf16_length("😀\U00010000"), 4);
}

TEST(Text, IsCutBetweenCharacters) {
    const std::string text = "aş€😀";  // of 1, 2, 3 and 4 bytes
    // The index is the limit and the value is the length kept. Limits 3 to 5 keep 3 bytes, because
    // € fills places 3 to 5.
    const std::size_t lengths[] = {0, 1, 1, 3, 3, 3, 6, 6, 6, 6, 10, 10};
    for (std::size_t limit = 0; limit < std::size(lengths); ++limit)
        EXPECT_EQ(truncate_utf8(text, limit), text.substr(0, lengths[limit])) << limit;
}

TEST(Text, TrimsUnicodeWhiteSpaceOnly) {
    EXPECT_EQ(trim(" \t\u00A0\u2003a b\u3000\u0085\n"), "a b");
    EXPECT_EQ(trim("\u3000 \u2029"), "");
    // U+200B and U+FEFF show nothing, but don't have the property White_Space.
    EXPECT_EQ(trim("\u200Ba\uFEFF"), "\u200Ba\uFEFF");
    EXPECT_EQ(trim("\x80 "), "\x80");
}

}  // namespace
}  // namespace pelisto
