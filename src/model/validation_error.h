#pragma once

#include "base/result.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace pelisto::model {

// What a value breaks: a field by its JSON key ("levelPercent"), an identifier's type ("DeviceId") or a rule
// in a few words ("command lifetime"). Only texts of the program, so that no value from outside ends up in a
// message.
class ValidationError {
public:
    consteval ValidationError(const char* what) : what_(what) {}

    constexpr std::string_view what() const { return what_; }
    std::string text() const { return "invalid " + std::string(what_); }

    friend constexpr bool operator==(ValidationError, ValidationError) = default;

private:
    std::string_view what_;
};

// What each `validate` gives: nothing, or the first rule that is broken.
using Validated = Result<void, ValidationError>;

inline Validated validate_percent(std::uint32_t value, ValidationError error) {
    if (value > 100) return std::unexpected(error);
    return {};
}

}  // namespace pelisto::model
