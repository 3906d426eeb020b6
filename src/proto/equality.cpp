/*
 * Compares messages by their encoded form, cheapest check first: same object, same type, same
 * length, and only then the bytes themselves.
 */
#include "proto/equality.h"

#include <google/protobuf/message.h>

namespace pelisto::proto {

// A NaN therefore equals one with the same bits.
bool are_equal(const google::protobuf::Message& one, const google::protobuf::Message& other) {
    return &one == &other ||
           (one.GetDescriptor() == other.GetDescriptor() && one.ByteSizeLong() == other.ByteSizeLong() &&
            one.SerializePartialAsString() == other.SerializePartialAsString());
}

}  // namespace pelisto::proto
