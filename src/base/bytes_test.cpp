/*
 * Checks hexadecimal and base64url in both directions with fixed examples, and that malformed text
 * is refused.
 */
#include "base/bytes.h"

#include <gtest/gtest.h>

namespace pelisto {
namespace {

TEST(Bytes, Hexadecimal) {
    EXPECT_EQ(to_hex(Bytes{0x00, 0x9f, 0xff}), "009fff");
    EXPECT_EQ(from_hex("009FfF"), (Bytes{0x00, 0x9f, 0xff}));
    EXPECT_FALSE(from_hex("0"));
    EXPECT_FALSE(from_hex("0g"));
}

TEST(Bytes, Base64UrlGivesEachTextOneMeaning) {
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", ""}, {"f", "Zg"}, {"fo", "Zm8"}, {"foo", "Zm9v"}, {"\xFB\xFF\xBF", "-_-_"}};
    for (const auto& [bytes, text] : cases) {
        EXPECT_EQ(to_base64url(bytes_of(bytes)), text);
        const auto back = from_base64url(text);
        ASSERT_TRUE(back);
        EXPECT_EQ(text_of(*back), bytes);
    }
    // In turn: a lone character, padding, stray bits after one byte and after two, the other
    // alphabet, a space, and a lone character after a whole group.
    for (const std::string_view broken : {"Z", "Zg==", "Zh", "Zm9", "+/+/", "Zm 9v", "Zm9vY"}) {
        EXPECT_FALSE(from_base64url(broken)) << broken;
    }
}

}  // namespace
}  // namespace pelisto
