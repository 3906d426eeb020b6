#pragma once

#include "base/json.h"

#include <source_location>
#include <string>
#include <string_view>

#include <gtest/gtest.h>

namespace pelisto::inline base::json {

// One case of a record in one line: what is written after reading `in` as a T, or the message of what fails.
//
//     json::text<Cell>(R"({"y":2,"x":1})", R"({"x":1,"y":2})");
//     json::text<Cell>(R"({"y":2})", "missing field `x`");
template <class T>
void text(std::string_view in, std::string_view out,
          std::source_location where = std::source_location::current()) {
    std::string result;
    if (auto value = read_text<T>(in); !value) {
        result = value.error().text();
    } else if (auto written = write_text(*value); !written) {
        result = written.error().text();
    } else {
        result = *written;
    }
    if (result != out) {
        ADD_FAILURE_AT(where.file_name(), static_cast<int>(where.line()))
            << "gives  " << result << "\nnot    " << out << "\nfrom   " << in;
    }
}

}  // namespace pelisto::inline base::json
