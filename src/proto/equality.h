#pragma once

#include <concepts>

namespace google::protobuf {
class Message;
}

namespace pelisto::proto {

// Whether both are of one type and would be written as the same bytes.
bool are_equal(const google::protobuf::Message& one, const google::protobuf::Message& other);

}  // namespace pelisto::proto

namespace pelisto::v1 {

template <std::derived_from<google::protobuf::Message> Message>
bool operator==(const Message& one, const Message& other) {
    return proto::are_equal(one, other);
}

}  // namespace pelisto::v1
