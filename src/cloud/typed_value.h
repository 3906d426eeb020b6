#pragma once

#include "base/json.h"
#include "base/time.h"
#include "cloud/failure.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace pelisto::cloud {

// The fields of a stored document by their names, each value together with its type:
// {"name": {"stringValue": "Desk"}}.
using DocumentFields = std::map<std::string, json::Value>;

// Between model records, whose JSON has bare values, and those fields. Which texts are times is told by where
// they stand: "observedAt" in the document itself, "at" in its "lastLocation", and none in lists or other
// maps. Times are stored in whole microseconds; compare with Timestamp::cut_to_microseconds().
//
// Whatever doesn't fit is InvalidData, on the way out too, and nothing of the rest is given.
namespace documents {

json::Value string(std::string_view text);
json::Value optional_string(const std::optional<std::string>& text);
json::Value boolean(bool value);
json::Value timestamp(Timestamp time);

CloudResult<DocumentFields> encode_fields(const json::Value& object);
CloudResult<json::Value> decode_fields(const DocumentFields& fields);

// A value by itself, which stands in no document.
CloudResult<json::Value> decode_value(const json::Value& typed, bool is_timestamp = false);

// Whether they mean the same, however a store writes that: it may leave out what is empty, and keep no
// fractions of a second.
bool say_the_same(const DocumentFields& one, const DocumentFields& other);

// All fields of a record, whose own rules are looked at first.
template <class Record>
CloudResult<DocumentFields> encode(const Record& record) {
    const auto object = json::write_tree(record);
    if (!object) return std::unexpected(CloudFailure::InvalidData);
    return encode_fields(*object);
}

}  // namespace documents
}  // namespace pelisto::cloud
