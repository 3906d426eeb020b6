#pragma once

#include "proto/strict_decoder.h"

#include <cstdint>
#include <memory>

namespace pelisto::proto {

// One of the kinds of message that an envelope may hold, taken from the schema.
class BodyType {
public:
    // By the number of its field in the envelope; null if there is none.
    static const BodyType* find(std::uint32_t number);

    // The number of a message's type, which is known to be one of them: for others it throws.
    static std::uint32_t number_of(const google::protobuf::Descriptor& type);

    explicit BodyType(const google::protobuf::Descriptor& type);

    // Null if the bytes are no such message.
    std::unique_ptr<google::protobuf::Message> decode(ByteView bytes) const;

    // The runtime would write a zero with a minus sign, which the protocol takes for nothing.
    void clear_negative_zeros(google::protobuf::Message& message) const;

private:
    const google::protobuf::Descriptor& descriptor_;
    const google::protobuf::Message& empty_;
    StrictDecoder decoder_;
    bool has_plain_floats_;
};

}  // namespace pelisto::proto
