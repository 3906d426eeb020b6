#pragma once

#include "base/json.h"
#include "base/time.h"
#include "tests/cloud/document_requests.h"

#include <compare>
#include <string>

namespace pelisto::small_cloud {

// Fields as the store keeps them and gives them out again, which is not always as they came: times are cut to
// microseconds, whole floats lose their point, empty maps and lists the member with their contents. The error
// says what is no value.
Result<Fields, std::string> stored_form(const Fields& fields);

// Where a value stands in the order of a query. Those of other kinds stand apart.
struct SortKey {
    std::string kind;
    double number = 0;
    Timestamp time;
    std::string text;
    friend auto operator<=>(const SortKey&, const SortKey&) = default;
};
SortKey sort_key(const json::Value& value);

}  // namespace pelisto::small_cloud
