#pragma once

#include "base/result.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

namespace pelisto::inline base {

struct RandomError {
    std::string_view text() const { return "the system gave no random bytes"; }
    bool operator==(const RandomError&) const = default;
};

// Fills all of the bytes, or says that it could not. Tests give their own.
using RandomSource = std::function<bool(std::span<std::uint8_t>)>;

// The operating system's source for keys.
bool system_random(std::span<std::uint8_t> bytes);

// Nobody ever sees bytes that were not filled.
template <std::size_t Count>
Result<std::array<std::uint8_t, Count>, RandomError> random_bytes(
    const RandomSource& source = system_random) {
    std::array<std::uint8_t, Count> bytes{};
    if (!source(bytes)) return std::unexpected(RandomError{});
    return bytes;
}

// Names a request, a command or an installation: 32 lower-case hexadecimal digits that nobody can guess.
Result<std::string, RandomError> request_id(const RandomSource& source = system_random);

// Whether a text has the form of such a name.
bool is_opaque_id(std::string_view text);

}  // namespace pelisto::inline base
