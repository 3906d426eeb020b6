/*
 * Turns the text of a device's public key into a key and back. The length alone decides how parse
 * reads a text; then the key must have the right size and be a valid one. Since text() writes
 * hexadecimal digits whatever was read, both forms of a key end up as the same text.
 */
#include "link/node_id.h"

#include "base/text.h"

#include <algorithm>
#include <optional>

namespace pelisto::link {
namespace {

// RFC 4648, section 6: five bits a character, the highest first. Those left over at the end have to be zero.
std::optional<Bytes> from_base32(std::string_view text) {
    constexpr std::string_view kAlphabet = "abcdefghijklmnopqrstuvwxyz234567";
    Bytes bytes;
    unsigned bits = 0;
    int count = 0;
    for (const char character : to_ascii_lower(std::string(text))) {
        const std::size_t value = kAlphabet.find(character);
        if (value == std::string_view::npos) return std::nullopt;
        // At most 7 bits are left from the characters before, so that 12 have room for them and
        // five new ones.
        bits = (bits << 5 | static_cast<unsigned>(value)) & 0xfff;
        count += 5;
        if (count < 8) continue;
        count -= 8;
        bytes.push_back(static_cast<std::uint8_t>(bits >> count));
    }
    if ((bits & ((1U << count) - 1)) != 0) return std::nullopt;
    return bytes;
}

}  // namespace

Result<NodeId, InvalidNodeId> NodeId::parse(std::string_view text) {
    NodeId result;
    // A key of 32 bytes takes 64 hexadecimal digits, but 52 characters in base 32: 260 bits, the
    // last four of them zero.
    const auto bytes = text.size() == 2 * result.key_.size() ? from_hex(text) : from_base32(text);
    if (!bytes || bytes->size() != result.key_.size()) return std::unexpected(InvalidNodeId());
    std::ranges::copy(*bytes, result.key_.begin());
    if (!is_ed25519_public_key(result.key_)) return std::unexpected(InvalidNodeId());
    return result;
}

std::string NodeId::text() const {
    return to_hex(key_);
}

}  // namespace pelisto::link
