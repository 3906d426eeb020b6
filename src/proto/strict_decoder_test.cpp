/*
 * Decodes short messages written as hexadecimal digits and looks at what comes out, or that
 * nothing does. Each field starts with its key, the number times 8 plus the wire type: 12 is field
 * 2 with a length and bytes behind it.
 */
#include "proto/strict_decoder.h"

#include "proto/testing.h"

#include <gtest/gtest.h>
#include <pelisto/v1/everyday.pb.h>
#include <pelisto/v1/phone.pb.h>
#include <pelisto/v1/settings.pb.h>
#include <pelisto/v1/terminal.pb.h>

namespace pelisto::proto {
namespace {

using testing::from_digits;

template <class Message>
std::optional<Message> decode(std::string_view hex) {
    Message message;
    if (!StrictDecoder(*Message::descriptor()).decode(from_digits(hex), message)) return std::nullopt;
    return message;
}

TEST(StrictDecoder, TakesEveryFormOfANumber) {
    // Field 2 comes singly, as a packed list and singly again, and the order holds. In the list,
    // f803 is 0x78 + (3 << 7) = 504.
    const auto sync = decode<v1::SettingsSyncRequest>("1005 1006 120307f803 1008");
    ASSERT_TRUE(sync);
    EXPECT_EQ(std::vector<int>(sync->supported_keys().begin(), sync->supported_keys().end()),
              (std::vector{5, 6, 7, 504, 8}));

    // The first value is 2^32, whose low 32 bits are 0; the second is 1, stretched to nine bytes.
    const auto resize = decode<v1::TerminalResize>("108080808010 18818080808080808000");
    ASSERT_TRUE(resize) << "over-long, or more than 32 bits";
    EXPECT_EQ(resize->cols(), 0U);
    EXPECT_EQ(resize->rows(), 1U);

    // Again 2^32: it counts as true, though its low 32 bits are 0.
    EXPECT_TRUE(decode<v1::RingDevice>("088080808010")->start());
    EXPECT_EQ(decode<v1::NotificationRemoved>("1063")->reason(), 99);
}

TEST(StrictDecoder, MergesWhatComesTwice) {
    // Field 2 comes three times, and each adds to the entry without wiping out what came before.
    const auto update = decode<v1::SettingsUpdate>("12042a020801 12042a021003 12021007");
    ASSERT_TRUE(update);
    EXPECT_TRUE(update->entry().dnd().enabled());
    EXPECT_EQ(update->entry().dnd().mode(), 3);
    EXPECT_EQ(update->entry().updated_at_ms(), 7U);

    // Fields 3 and 4 share a oneof, where the later one wins.
    EXPECT_EQ(decode<v1::ClipboardItem>("1a0161 220162")->content_case(), v1::ClipboardItem::kImage);
}

TEST(StrictDecoder, DropsWhatItDoesNotKnow) {
    // Field 9 comes in every wire type, as a group from 4b to 4c; only field 3 is known.
    const auto send = decode<v1::SmsSend>("4801 1a0161 4a0100 4b08014c 4d00000000 490000000000000000");
    ASSERT_TRUE(send);
    EXPECT_EQ(send->SerializeAsString(), "\x1A\x01\x61");
}

TEST(StrictDecoder, RefusesWhatIsMalformed) {
    // The length of eleven bytes would be 1 if it were cut to 64 bits, and so would fit the one
    // byte after it. The keys a301 and a401 start and end a group of field 20, while ac01 ends one
    // of field 21.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"0801", "a text with a number's wire type"},
        {"120101", "a number with a text's wire type"},
        {"3d00000000", "a message with a float's wire type"},
        {"0a0261", "a text that is cut off"},
        {"0a8180808080808080808001 61", "a length beyond 64 bits"},
        {"0a", "no length"},
        {"0a01ff", "no UTF-8"},
        {"0a03eda080", "a surrogate"},
        {"0a02c080", "an over-long character"},
        {"30", "no number"},
        {"30ffffffffffffffffff02", "a number beyond 64 bits"},
        {"30ffffffffffffffffffff01", "a number of eleven bytes"},
        {"6a020a05", "a text that ends after its message"},
        {"00", "a field without number"},
        {"0e", "no wire type"},
        {"8080808010 00", "a key beyond 32 bits"},
        {"a401", "the end of no group"},
        {"a301", "a group without end"},
        {"a301ac01", "a group with another's end"},
    };
    for (const auto& [hex, what] : cases) {
        EXPECT_FALSE(decode<v1::CallState>(hex)) << what;
    }
    EXPECT_FALSE(decode<v1::SettingsSyncRequest>("120180")) << "a number cut off in a packed list";
    EXPECT_FALSE(decode<v1::SettingsSyncRequest>("1500000000")) << "a list of another wire type";
}

TEST(StrictDecoder, RefusesAFloodOfEmptyMessages) {
    const auto snapshot = [](std::size_t count) {
        std::string digits;
        while (count-- > 0) digits += "0a00";
        return decode<v1::NotificationSnapshot>(digits);
    };
    EXPECT_EQ(snapshot(200'000)->notifications_size(), 200'000);
    // One more than the check lets pass, in about two megabytes.
    EXPECT_FALSE(snapshot(1'000'001));
}

}  // namespace
}  // namespace pelisto::proto
