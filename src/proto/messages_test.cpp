/*
 * Pins down the encoding of single messages in both directions. Each example names a type, its
 * content in protobuf's text format and the bytes expected. The test builds the message by
 * reflection, compares what it writes, then has StrictDecoder read the same bytes into a second
 * message and compares the two.
 */
#include "proto/equality.h"
#include "proto/strict_decoder.h"
#include "proto/testing.h"

#include <google/protobuf/message.h>
#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>
#include <pelisto/v1/envelope.pb.h>

namespace pelisto::proto {
namespace {

using testing::from_digits;

// `type` is the name below pelisto.v1, with the outer message in front of a nested one, as in
// CallHistoryList.Entry. `hex` has no length in front. Some forms to know: a negative enum or
// plain integer takes ten bytes (-1 is nine ff and 01), a zigzag one stays short (-120 becomes
// 239, ef01), and a repeated enum is packed behind one key and length.
struct Example {
    std::string_view type;
    std::string_view text;
    std::string_view hex;
};

// The bytes on which other programs rely, above all where a value is there and yet nothing or a default.
constexpr Example kExamples[] = {
    {"Hello", "", ""},
    {"Hello", "protocol_version: 1", "1001"},
    {"Hello", "capabilities: ''", "1a00"},
    {"Goodbye", "reason: ProtocolMismatch", "0803"},
    {"PhoneStatus", "roaming: false", "2000"},
    {"PhoneStatus", "carrier_name: ''", "1200"},
    {"NotificationPosted", "alerting: true", "800101"},
    {"NotificationRemoved", "reason: -1", "10ffffffffffffffffff01"},
    {"SmsSend", "body: 'abc'", "1a03616263"},
    {"ContactsSearchRequest", "query: ''", "1200"},
    {"ContactsSearchRequest", "own_contact: false", "1800"},
    {"ContactsList", "error: ''", "2200"},
    {"CallHistoryList.Entry", "duration_ms: 0", "2800"},
    {"ClipboardItem", "image: ''", "2200"},
    {"TabSnapshot.Tab", "title: '' last_active_at_ms: 0", "1a002000"},
    {"MediaSession", "can_set_volume: true", "900101"},
    {"MediaCommand", "volume: -1", "20ffffffffffffffffff01"},
    {"RecentMediaItem", "captured_at_ms: 0", "1800"},
    {"UnlockResult", "request_id: 'r1' outcome: 1 reason: 2", "0a02723110012002"},
    {"UnlockChallenge", "validity_ms: 30000", "38b0ea01"},
    {"ScreenRequest", "window {}", "2200"},
    {"InputState", "supported_gestures: [1, 2]", "3a020102"},
    {"InputBatch", "events {}", "1a00"},
    {"InputEvent", "scroll_stop { x: true cancel: true }", "3a0408011801"},
    {"InputEvent", "key { text: '' }", "0a022200"},
    {"InputEvent", "relative_pointer { dx: -1 }", "12020801"},
    {"InputEvent", "scroll { vertical_units_120: -120 }", "2a0310ef01"},
    {"InputEvent", "stylus { pressure: 0 }", "42051d00000000"},
    {"InputEvent", "touchpad_gesture { kind: -1 scale: nan }", "321008ffffffffffffffffff01350000c07f"},
    {"CameraRequest", "effect {}", "3200"},
    {"CameraEffect", "blur_level: 3 mirror: true", "30033801"},
    {"CameraControl", "numeric_value: 0", "2000"},
    {"CameraControl", "video_feedback {}", "2a00"},
    {"SystemActionRequest", "action: 0", "1000"},
    {"AudioFeedback", "packet_loss_rate: 0.25", "2d0000803e"},
    {"SettingEntry", "dark_mode {}", "3200"},
    {"SettingsSyncRequest", "supported_keys: -1", "120affffffffffffffffff01"},
    {"FolderMountState", "error: IoError", "3816"},
    {"FolderOpRequest", "statfs {}", "6a00"},
    {"FolderOpRequest", "getattr {}", "2200"},
    {"FolderOpRequest", "setattr { has_size: true }", "4a022001"},
    {"FolderOpResult", "attrs {}", "2200"},
    {"FileSetEntry", "file {}", "0a00"},
};

// The name has to exist in the schema, as the descriptor found goes on unchecked to the factory.
// The prototype belongs to the factory; New gives a fresh message that the caller owns.
std::unique_ptr<google::protobuf::Message> empty(std::string_view type) {
    const auto* descriptor =
        v1::Envelope::descriptor()->file()->pool()->FindMessageTypeByName("pelisto.v1." + std::string(type));
    const auto* message = google::protobuf::MessageFactory::generated_factory()->GetPrototype(descriptor);
    return std::unique_ptr<google::protobuf::Message>(message->New());
}

TEST(Messages, HaveTheirExactForm) {
    for (const auto& [type, text, hex] : kExamples) {
        SCOPED_TRACE(std::string(type) + " " + std::string(text));
        const auto message = empty(type);
        ASSERT_TRUE(google::protobuf::TextFormat::ParseFromString(std::string(text), message.get()));
        EXPECT_EQ(to_hex(bytes_of(message->SerializeAsString())), hex);

        // Reading is checked apart from writing, since a decoder could lose the presence of a
        // field that holds a default: after 2000, `roaming` has to be there and false, not absent.
        const auto read = empty(type);
        EXPECT_TRUE(StrictDecoder(*read->GetDescriptor()).decode(from_digits(hex), *read));
        // Comparing encoded forms notices such a loss, as an absent field has no bytes. It also
        // lets the example with a NaN pass, which a comparison of floats would not.
        EXPECT_TRUE(are_equal(*message, *read)) << read->DebugString();
    }
}

}  // namespace
}  // namespace pelisto::proto
