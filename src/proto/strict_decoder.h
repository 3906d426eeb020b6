#pragma once

#include "base/bytes.h"
#include "proto/wire_reader.h"

#include <map>
#include <optional>
#include <vector>

namespace google::protobuf {
class Descriptor;
class Message;
}  // namespace google::protobuf

namespace pelisto::proto {

// Reads messages of one type as strictly as the protocol wants it. The runtime alone would pass over a known
// field that has the wrong wire type, cut off what a number has too much, and write a line to standard error
// where a text is no UTF-8. So the bytes are looked through first, along the type's descriptor.
class StrictDecoder {
public:
    // So many levels of messages and groups may stand inside one.
    explicit StrictDecoder(const google::protobuf::Descriptor& type, int levels = kDeepestMessage);

    // Whether the bytes are such a message. It then stands in `message`, which was empty, without the fields
    // that its type doesn't know.
    bool decode(ByteView bytes, google::protobuf::Message& message) const;

private:
    struct Type;
    struct Field {
        WireType wire_type;
        bool may_be_packed;
        bool is_text;
        const Type* message;  // null for other fields
    };
    struct Type {
        std::vector<std::optional<Field>> fields;  // by their numbers
    };
    struct Check;

    const Type* add(const google::protobuf::Descriptor& type);

    int levels_;
    std::map<const google::protobuf::Descriptor*, Type> types_;
    const Type* root_;
};

}  // namespace pelisto::proto
