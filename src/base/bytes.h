#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace pelisto::inline base {

using Bytes = std::vector<std::uint8_t>;
using ByteView = std::span<const std::uint8_t>;

inline ByteView bytes_of(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}
inline std::string_view text_of(ByteView bytes) {
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Two lower-case digits for each byte. Reading takes upper case too, and nothing but whole pairs of digits.
std::string to_hex(ByteView bytes);
std::optional<Bytes> from_hex(std::string_view text);

// The alphabet that is safe in addresses, without padding. Reading is strict: no padding, no white space, and
// no text but the one that the bytes would be written as.
std::string to_base64url(ByteView bytes);
std::optional<Bytes> from_base64url(std::string_view text);

}  // namespace pelisto::inline base
