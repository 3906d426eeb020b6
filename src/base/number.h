#pragma once

#include <charconv>
#include <concepts>
#include <optional>
#include <string_view>

namespace pelisto::inline base {

// What the whole text says in decimal digits, with a minus before them where T has a sign. Nothing when it
// says anything else, or a number that T can't hold.
template <std::integral T>
std::optional<T> read_number(std::string_view text) {
    T number = 0;
    const auto [stop, error] = std::from_chars(text.begin(), text.end(), number);
    if (error != std::errc() || stop != text.end()) return std::nullopt;
    return number;
}

}  // namespace pelisto::inline base
