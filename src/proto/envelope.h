#pragma once

#include "proto/frame.h"

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>

namespace google::protobuf {
class Descriptor;
class Message;
}  // namespace google::protobuf

// What the devices say to each other is written down in proto/pelisto/v1; start with envelope.proto. Each
// file there gives a header with the classes of its messages, such as <pelisto/v1/phone.pb.h>. They are
// heavy, so include only the features you speak, and only where you read or write them; this header needs
// none.
namespace pelisto::proto {

struct Envelope;

// The message in an envelope, of whichever kind:
//
//     link.send(answer);
//     if (const auto* call = envelope.body.as<v1::CallState>()) ring(*call);
//
// It never changes, and copies share it: telling many devices the same costs little more than telling one.
// All texts in it have to be UTF-8, else the other side ends the link.
class Body {
public:
    Body() = default;
    template <std::derived_from<google::protobuf::Message> Message>
    Body(Message message) : Body(number_of<Message>(), std::make_shared<Message>(std::move(message))) {}

    // The number of its field in the schema's Envelope, which tells the feature it is for; 0 if there is
    // nothing. What a later version sends may have a number and no message.
    std::uint32_t number() const { return number_; }

    // The message, if it is of this kind.
    template <std::derived_from<google::protobuf::Message> Message>
    const Message* as() const {
        return message_ && number_ == number_of<Message>() ? static_cast<const Message*>(message_.get())
                                                           : nullptr;
    }
    // Of whichever kind.
    const google::protobuf::Message* message() const { return message_.get(); }

    // Length of the encoded message, in bytes.
    std::size_t size() const { return size_; }

    friend bool operator==(const Body& one, const Body& other);

private:
    friend Result<Envelope, FrameError> decode_control(ByteView bytes);
    friend Result<Envelope, FrameError> decode_envelope(ByteView bytes);

    Body(std::uint32_t number, std::shared_ptr<google::protobuf::Message> message);

    template <class Message>
    static std::uint32_t number_of() {
        static const std::uint32_t number = find_number(*Message::descriptor());
        return number;
    }
    static std::uint32_t find_number(const google::protobuf::Descriptor& type);

    std::uint32_t number_ = 0;
    std::size_t size_ = 0;
    std::shared_ptr<const google::protobuf::Message> message_;
};

// The schema's Envelope, as the program holds it.
struct Envelope {
    std::uint64_t seq = 0;
    std::uint64_t sent_at_ms = 0;
    Body body;

    bool operator==(const Envelope&) const = default;
};

// Frames of the control stream.
inline constexpr FrameForm kControlFrames{.prefix_bits = 64, .largest = 16 << 20};

// In bytes, without the length in front.
std::size_t encoded_size(const Envelope& envelope);

// The whole frame. Fails where the envelope is empty or too large.
Result<Bytes, FrameError> encode_envelope(const Envelope& envelope);

// What came in a control frame: one body, which may be of a kind that this version doesn't know, `seq` and
// `sent_at_ms` at most once, and nothing else.
Result<Envelope, FrameError> decode_control(ByteView bytes);

// Any envelope. Of several bodies the last one counts; two of one kind are merged, as the encoding has it.
Result<Envelope, FrameError> decode_envelope(ByteView bytes);

}  // namespace pelisto::proto
