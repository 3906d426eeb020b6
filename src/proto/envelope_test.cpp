/*
 * Holds the envelope codec to exact bytes and errors, both in its strict form for control frames
 * and in its lenient one. Most cases are hex strings. For the others, one_of_each walks the schema
 * by reflection and has example_of fill a message for each kind of body; those bytes must survive
 * decoding and encoding unchanged, and are then cut and damaged as well. The last tests are about
 * Body: its number, its equality and its negative zeros.
 */
#include "proto/envelope.h"

#include "proto/testing.h"

#include <random>

#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/io/zero_copy_stream_impl_lite.h>
#include <google/protobuf/wire_format.h>
#include <gtest/gtest.h>
#include <pelisto/v1/envelope.pb.h>

namespace pelisto::proto {
namespace {

using google::protobuf::Descriptor;
using google::protobuf::FieldDescriptor;
using google::protobuf::internal::WireFormat;
using google::protobuf::io::CodedOutputStream;
using google::protobuf::io::StringOutputStream;
using testing::from_digits;

std::string hex_of(const Envelope& envelope) {
    return to_hex(encode_envelope(envelope).value());
}

v1::Ping ping(std::uint64_t nonce) {
    v1::Ping message;
    message.set_nonce(nonce);
    return message;
}

TEST(Envelope, HasItsExactForm) {
    // The first byte is the length, then come keys of field number * 8 + wire type: 5a is 11 * 8 +
    // 2. An empty body still has its key and a length of 0, while a seq or sent_at_ms of 0 isn't
    // written.
    EXPECT_EQ(hex_of({.seq = 1}), "020801");
    EXPECT_EQ(hex_of({.body = ping(0)}), "025a00");
    EXPECT_EQ(hex_of({.seq = 300, .sent_at_ms = 1, .body = v1::Presence()}), "0808ac021001a20100");
    EXPECT_EQ(hex_of({.body = v1::FileSetResult()}), "03f20a00");
}

TEST(Envelope, KeepsTheLimitOfAFrame) {
    // At these sizes each of the two lengths takes four bytes and the keys take three together,
    // hence 11. With far smaller sizes the lengths would shrink and the sum would be wrong.
    const auto of_size = [](std::size_t size) {
        v1::AppIcon icon;
        icon.set_png(std::string(size - 11, 'x'));  // beside it are two keys and two lengths
        return Envelope{.body = std::move(icon)};
    };
    const std::size_t limit = 16'777'216;
    const auto largest = encode_envelope(of_size(limit));
    ASSERT_TRUE(largest);
    // 2^24 has 25 bits, so the length in front takes four bytes of seven bits each.
    EXPECT_EQ(largest->size(), limit + 4);
    EXPECT_TRUE(decode_control(ByteView(*largest).subspan(4)));

    for (const auto& [envelope, size] : {std::pair(of_size(limit + 1), limit + 1), {Envelope(), 0}}) {
        EXPECT_EQ(encode_envelope(envelope).error(),
                  (FrameError{.kind = FrameError::Kind::Size,
                              .text = "Control envelope exceeds size limit",
                              .value = size,
                              .limit = limit}));
    }
}

TEST(Envelope, TellsWhatAControlFrameMayNotHold) {
    constexpr std::string_view kMissing = "Missing envelope body";
    constexpr std::string_view kWrongField = "Invalid or duplicate envelope field";
    constexpr std::string_view kMalformed = "Malformed envelope";
    // Wrong fields include known numbers with another wire type (09 is field 1 as fixed64, 58
    // field 11 as a varint) and 9b03, which opens field 51 as a group. Malformed are field number
    // 0, wire type 6, a key beyond 32 bits, values cut short, a wrong wire type inside Ping and,
    // last, text that isn't UTF-8.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"", kMissing},
        {"08011001", kMissing},
        {"0801 0801 5a00", kWrongField},
        {"1001 1001 5a00", kWrongField},
        {"090100000000000000 5a00", kWrongField},
        {"2800 5a00", kWrongField},
        {"5a00 6200", kWrongField},
        {"5a00 5a00", kWrongField},
        {"5801", kWrongField},
        {"9b03 9c03", kWrongField},
        {"00", kMalformed},
        {"5e00", kMalformed},
        {"8080808010 00", kMalformed},
        {"08", kMalformed},
        {"5a0208", kMalformed},
        {"5a050d00000000", kMalformed},
        {"52030a01ff", kMalformed},
    };
    for (const auto& [hex, text] : cases) {
        EXPECT_EQ(decode_control(from_digits(hex)),
                  std::unexpected(FrameError{.kind = FrameError::Kind::Message, .text = text}))
            << hex;
    }
}

TEST(Envelope, KeepsTheNumberOfABodyThatNobodyKnows) {
    // 9a03 is 51 * 8 + 2. Of such a body only the number is kept, so the encoded size is just the
    // two bytes of seq.
    const auto envelope = decode_control(from_digits("0805 9a0301ff"));
    ASSERT_TRUE(envelope);
    EXPECT_EQ(envelope->seq, 5U);
    EXPECT_EQ(envelope->body.number(), 51U);
    EXPECT_EQ(envelope->body.message(), nullptr);
    EXPECT_EQ(encoded_size(*envelope), 2U);
}

TEST(Envelope, MayHoldAnythingOutsideAControlFrame) {
    // Here an unknown body leaves not even its number, and the last seq wins. The empty second
    // Ping sets nothing, so merging keeps the nonce of 7.
    const std::pair<std::string_view, Envelope> cases[] = {
        {"", {}},
        {"9a0301ff 2801", {}},
        {"5a020807 0801 0802", {.seq = 2, .body = ping(7)}},
        {"52021001 5a020807", {.body = ping(7)}},
        {"5a020807 5a00", {.body = ping(7)}},
    };
    for (const auto& [hex, envelope] : cases) EXPECT_EQ(decode_envelope(from_digits(hex)), envelope) << hex;

    // Merging replaces the single device_id but appends to the repeated capabilities.
    const auto hello = decode_envelope(from_digits("52060a01611a0178 52060a01621a0179"));
    ASSERT_TRUE(hello);
    EXPECT_EQ(hello->body.as<v1::Hello>()->device_id(), "b");
    EXPECT_EQ(hello->body.as<v1::Hello>()->capabilities_size(), 2);
}

TEST(Envelope, MayBeAHundredLevelsDeep) {
    // 7B opens field 15 as a group and 7C closes it, so each pair is one level.
    const auto groups = [](std::size_t count) {
        return std::string(count, '\x7B') + std::string(count, '\x7C');
    };
    // The Ping is a level too: with 99 groups, 198 bytes, it makes 100. C6 01 is 198 as a varint.
    const std::string in_ping = "\x5A\xC6\x01";  // 198 bytes long
    EXPECT_TRUE(decode_envelope(bytes_of(groups(100))));
    EXPECT_FALSE(decode_envelope(bytes_of(groups(101))));
    EXPECT_TRUE(decode_control(bytes_of(in_ping + groups(99))));
    EXPECT_FALSE(decode_control(bytes_of("\x5A\xC8\x01" + groups(100))));
}

// A message with a value in every field; of a oneof, in its last.
std::string example_of(const Descriptor& type) {
    // Goes into message fields by recursion, so a type that contained itself would never end.
    // Fields are written in declared order, which has to be the serializer's order too, as the
    // round trip compares bytes.
    std::string bytes;
    StringOutputStream stream(&bytes);
    CodedOutputStream out(&stream);
    for (int i = 0; i < type.field_count(); ++i) {
        const FieldDescriptor& field = *type.field(i);
        // An optional field sits in a synthetic oneof, for which this gives null, so it is still
        // written. Of a real oneof only one member survives decoding; the bytes of a second would
        // be missing afterwards.
        const auto* oneof = field.real_containing_oneof();
        if (oneof != nullptr && oneof->field(oneof->field_count() - 1) != &field) continue;

        // A single 01 serves as a varint, as the content of a bytes field and as a packed list of
        // one. A float needs exactly four bytes.
        std::string value = "\x01";
        if (field.message_type() != nullptr) value = example_of(*field.message_type());
        if (field.type() == FieldDescriptor::TYPE_STRING) value = "na\xC3\xAFve";
        if (field.type() == FieldDescriptor::TYPE_FLOAT) value = "half";
        const std::uint32_t tag = WireFormat::MakeTag(&field);
        out.WriteTag(tag);
        if ((tag & 7) == 2) out.WriteVarint32(static_cast<std::uint32_t>(value.size()));
        out.WriteString(value);
    }
    // The stream grows the string ahead of what is written, and the destructor of `out` may cut it
    // back only after the return value has been made.
    out.Trim();
    return bytes;
}

// An envelope for each kind of body.
std::vector<std::string> one_of_each() {
    std::vector<std::string> envelopes;
    const auto& bodies = *v1::Envelope::descriptor()->FindOneofByName("body");
    for (int i = 0; i < bodies.field_count(); ++i) {
        const std::string message = example_of(*bodies.field(i)->message_type());
        std::string& bytes = envelopes.emplace_back();
        StringOutputStream stream(&bytes);
        CodedOutputStream out(&stream);
        out.WriteTag(WireFormat::MakeTag(bodies.field(i)));
        out.WriteVarint32(static_cast<std::uint32_t>(message.size()));
        out.WriteString(message);
    }
    return envelopes;
}

TEST(Envelope, BringsBackEveryKindOfBody) {
    const auto envelopes = one_of_each();
    EXPECT_EQ(envelopes.size(), 95U);
    for (const std::string& bytes : envelopes) {
        const auto envelope = decode_control(bytes_of(bytes));
        ASSERT_TRUE(envelope) << to_hex(bytes_of(bytes));
        const Bytes frame = encode_envelope(*envelope).value();
        EXPECT_EQ(text_of(ByteView(frame).last(encoded_size(*envelope))), bytes)
            << ::testing::PrintToString(*envelope);
    }
}

// The same damage each time; decoding_fuzz.cpp looks for new ones.
TEST(Envelope, SurvivesDamage) {
    std::mt19937 random(20251);  // NOLINT: the same each time
    const auto below = [&random](std::size_t limit) { return random() % limit; };
    for (const std::string& whole : one_of_each()) {
        for (std::size_t size = 0; size < whole.size(); ++size) {
            EXPECT_EQ(testing::decoding_fault(bytes_of(whole.substr(0, size))), "");
        }
        for (int round = 0; round < 300; ++round) {
            std::string damaged = whole;
            for (std::size_t times = 1 + below(4); times > 0; --times) {
                const std::size_t place = below(damaged.size());
                // Overwrites a byte, flips a bit, inserts one to three copies of a byte, or
                // repeats a piece of up to 15 bytes. None of them shortens the string, so below()
                // never gets a limit of 0.
                switch (below(4)) {
                    case 0: damaged[place] = static_cast<char>(random()); break;
                    case 1: damaged[place] = static_cast<char>(damaged[place] ^ 1 << below(8)); break;
                    case 2: damaged.insert(place, 1 + below(3), static_cast<char>(random())); break;
                    default: damaged.insert(place, damaged.substr(below(damaged.size()), below(16)));
                }
            }
            ASSERT_EQ(testing::decoding_fault(bytes_of(damaged)), "") << to_hex(bytes_of(damaged));
        }
    }
}

TEST(Body, KnowsItsKind) {
    const Body body = ping(7);
    EXPECT_EQ(body.number(), 11U);
    EXPECT_EQ(body.as<v1::Ping>()->nonce(), 7U);
    EXPECT_EQ(body.as<v1::Pong>(), nullptr);
    EXPECT_EQ(Body().as<v1::Ping>(), nullptr);
    EXPECT_EQ(body, Body(ping(7)));
    EXPECT_NE(body, Body(ping(8)));
    EXPECT_NE(body, Body());
    EXPECT_THROW(Body{v1::SmsMessage()}, std::logic_error);
}

TEST(Body, TakesANegativeZeroForNothing) {
    v1::InputBatch batch;
    v1::TouchpadGesture& gesture = *batch.add_events()->mutable_touchpad_gesture();
    gesture.set_dx(-0.0F);
    gesture.set_dy(0.5F);
    batch.add_events()->mutable_stylus()->set_pressure(-0.0F);
    // dx has no presence, so its negative zero is left out like any zero; pressure has presence
    // and is written as 00000080. In the next line the same bits come in for a field without
    // presence and are gone when written again: the lengths 9, 7 and 5 become 4, 2 and 0.
    EXPECT_EQ(hex_of({.body = batch}), "15b206121a0732052d0000003f1a0742051d00000080");
    EXPECT_EQ(hex_of(*decode_control(from_digits("c20909 12073a050d00000080"))), "07c2090412023a00");
}

}  // namespace
}  // namespace pelisto::proto
