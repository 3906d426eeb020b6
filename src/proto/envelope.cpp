/*
 * Turns envelopes into length-prefixed control frames and bytes back into envelopes. For writing,
 * Head encodes everything up to the message, which is then added using the sizes computed when its
 * Body was made. Reading exists in two degrees: decode_envelope merges repeated bodies and skips
 * unknown fields, while decode_control first checks that each field comes once and that there is a
 * body. Either way a malformed input gives an error instead of a partial envelope.
 */
#include "proto/envelope.h"

#include "proto/body_type.h"
#include "proto/equality.h"
#include "proto/wire_reader.h"

#include <algorithm>
#include <array>

#include <google/protobuf/io/coded_stream.h>
#include <google/protobuf/message.h>

namespace pelisto::proto {
namespace {

using google::protobuf::Message;
using google::protobuf::io::CodedOutputStream;

constexpr std::uint32_t kFirstBody = 10;

std::unexpected<FrameError> refused(std::string_view text) {
    return std::unexpected(FrameError{.kind = FrameError::Kind::Message, .text = text});
}
std::unexpected<FrameError> malformed() {
    return refused("Malformed envelope");
}

// All of an envelope but the message itself, which follows.
class Head {
public:
    // Zero numbers are left out, as usual in proto3. A message is announced even when it is empty,
    // with length 0, or the reader could not tell it from none.
    explicit Head(const Envelope& envelope) {
        if (envelope.seq != 0) add(1, WireType::Varint, envelope.seq);
        if (envelope.sent_at_ms != 0) add(2, WireType::Varint, envelope.sent_at_ms);
        if (envelope.body.message()) add(envelope.body.number(), WireType::Delimited, envelope.body.size());
    }

    std::size_t size() const { return static_cast<std::size_t>(end_ - bytes_.data()); }
    std::uint8_t* copy_to(std::uint8_t* place) const { return std::copy_n(bytes_.data(), size(), place); }

private:
    void add(std::uint32_t number, WireType type, std::uint64_t value) {
        // A key is the field's number shifted by three bits, plus the wire type: body 10,
        // delimited (2), gives 82.
        end_ = CodedOutputStream::WriteTagToArray(number << 3 | static_cast<std::uint32_t>(type), end_);
        end_ = CodedOutputStream::WriteVarint64ToArray(value, end_);
    }

    // That makes 45 bytes at most, so add needs no check.
    std::array<std::uint8_t, 48> bytes_;  // three keys of up to 5 bytes and numbers of up to 10
    // Points into this object's own array, so a copied Head would still point into the first one.
    std::uint8_t* end_ = bytes_.data();
};

// The number of the body in a control frame.
Result<std::uint32_t, FrameError> check_control_fields(ByteView bytes) {
    std::uint32_t body = 0;
    // Bodies share place 0, which makes two different bodies, say 10 and 12, a duplicate as well.
    // Places 1 and 2 belong to the two numbers.
    std::array<bool, kFirstBody> seen{};
    for (WireReader reader(bytes); !reader.at_end();) {
        const auto key = reader.key();
        if (!key) return malformed();
        const bool is_body = key->number >= kFirstBody;
        const bool is_allowed =
            is_body ? key->type == WireType::Delimited : key->number <= 2 && key->type == WireType::Varint;
        // The exchange marks the field as seen and tells whether it already was.
        if (!is_allowed || std::exchange(seen[is_body ? 0 : key->number], true)) {
            return refused("Invalid or duplicate envelope field");
        }
        if (is_body) body = key->number;
        // Steps over the value, and so finds one that is cut short.
        if (!(is_body ? reader.delimited().has_value() : reader.varint().has_value())) return malformed();
    }
    if (body == 0) return refused("Missing envelope body");
    return body;
}

}  // namespace

Body::Body(std::uint32_t number, std::shared_ptr<Message> message) : number_(number) {
    if (!message) return;
    // Has to come before the size is taken, since clearing a field makes the message shorter.
    // ByteSizeLong also stores the sizes within the message for encode_envelope, so the message
    // must not change afterwards. With a message, the number has to be that of a known body.
    BodyType::find(number)->clear_negative_zeros(*message);
    size_ = message->ByteSizeLong();
    message_ = std::move(message);
}

std::uint32_t Body::find_number(const google::protobuf::Descriptor& type) {
    return BodyType::number_of(type);
}

bool operator==(const Body& one, const Body& other) {
    // Without both messages there is nothing to compare in depth: the bodies are equal if the
    // numbers agree and both messages are missing.
    if (one.number_ != other.number_ || !one.message_ || !other.message_) {
        return one.number_ == other.number_ && one.message_ == other.message_;
    }
    return are_equal(*one.message_, *other.message_);
}

// Counts the envelope without the length in front of it.
std::size_t encoded_size(const Envelope& envelope) {
    return Head(envelope).size() + envelope.body.size();
}

Result<Bytes, FrameError> encode_envelope(const Envelope& envelope) {
    const std::size_t size = encoded_size(envelope);
    if (size == 0 || size > kControlFrames.largest) {
        return std::unexpected(FrameError{.kind = FrameError::Kind::Size,
                                          .text = "Control envelope exceeds size limit",
                                          .value = size,
                                          .limit = kControlFrames.largest});
    }
    // The length in front takes room, too: an envelope of 300 bytes needs two more for it, 302 in
    // all.
    Bytes frame(CodedOutputStream::VarintSize64(size) + size);
    std::uint8_t* end = CodedOutputStream::WriteVarint64ToArray(size, frame.data());
    end = Head(envelope).copy_to(end);
    // The sizes inside the message have been known since it became a body.
    if (const Message* message = envelope.body.message()) message->SerializeWithCachedSizesToArray(end);
    return frame;
}

Result<Envelope, FrameError> decode_envelope(ByteView bytes) {
    Envelope envelope;
    std::uint32_t number = 0;
    std::shared_ptr<Message> message;
    for (WireReader reader(bytes); !reader.at_end();) {
        const auto key = reader.key();
        if (!key) return malformed();
        if (const BodyType* type = BodyType::find(key->number)) {
            // A body with another wire type becomes malformed here, and is not skipped like an
            // unknown field.
            const auto encoded = key->type == WireType::Delimited ? reader.delimited() : std::nullopt;
            std::shared_ptr<Message> read = encoded ? type->decode(*encoded) : nullptr;
            if (!read) return malformed();
            // The same body again is merged into the first, as protobuf does; a different one
            // replaces it. So after 10, 12, 10 just the last remains. The number starts as 0,
            // which no field has, so there is a message whenever the two agree.
            if (key->number == number) {
                message->MergeFrom(*read);
            } else {
                number = key->number;
                message = std::move(read);
            }
        } else if (key->number < 3) {
            // If a number is repeated, the last value wins.
            const auto value = reader.varint();
            if (key->type != WireType::Varint || !value) return malformed();
            (key->number == 1 ? envelope.seq : envelope.sent_at_ms) = *value;
        } else if (!reader.skip(*key, kDeepestMessage)) {
            return malformed();
        }
    }
    envelope.body = Body(number, std::move(message));
    return envelope;
}

// The check comes first because decode_envelope would quietly merge or replace duplicates.
Result<Envelope, FrameError> decode_control(ByteView bytes) {
    const auto number = check_control_fields(bytes);
    if (!number) return std::unexpected(number.error());
    auto envelope = decode_envelope(bytes);
    // A body number that the schema lacks passes the check but is skipped in decoding. It is kept
    // without a message, so the caller can still see which body came.
    if (envelope && !envelope->body.message()) envelope->body = Body(*number, nullptr);
    return envelope;
}

}  // namespace pelisto::proto
