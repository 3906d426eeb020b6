#pragma once

#include "base/bytes.h"

#include <cstdint>
#include <optional>

namespace pelisto::proto {

// How many messages and groups may stand inside each other. The runtime keeps the same limit.
inline constexpr int kDeepestMessage = 100;

enum class WireType : std::uint8_t { Varint, Fixed64, Delimited, GroupStart, GroupEnd, Fixed32 };

struct FieldKey {
    std::uint32_t number;
    WireType type;
};

// Takes the parts of an encoded message from its front. What is cut off or malformed gives nothing; then the
// reader is of no more use.
class WireReader {
public:
    explicit WireReader(ByteView bytes) : rest_(bytes) {}

    bool at_end() const { return rest_.empty(); }

    // Up to 64 bits in up to 10 bytes.
    std::optional<std::uint64_t> varint() {
        if (!rest_.empty() && rest_[0] < 0x80) return bytes(1)->front();  // most are this short
        std::uint64_t value = 0;
        for (std::size_t i = 0; i < rest_.size() && i < 10; ++i) {
            const std::uint8_t byte = rest_[i];
            if (i == 9 && byte > 1) return std::nullopt;
            value |= std::uint64_t{byte & 0x7FU} << (7 * i);
            if (byte < 0x80) {
                rest_ = rest_.subspan(i + 1);
                return value;
            }
        }
        return std::nullopt;
    }

    std::optional<FieldKey> key() {
        const auto key = varint();
        if (!key || *key > 0xFFFF'FFFF || *key < 8 || (*key & 7) > 5) return std::nullopt;
        return FieldKey{static_cast<std::uint32_t>(*key >> 3), static_cast<WireType>(*key & 7)};
    }

    std::optional<ByteView> bytes(std::uint64_t count) {
        if (count > rest_.size()) return std::nullopt;
        const ByteView taken = rest_.first(count);
        rest_ = rest_.subspan(count);
        return taken;
    }

    // With its length before it.
    std::optional<ByteView> delimited() {
        const auto length = varint();
        return length ? bytes(*length) : std::nullopt;
    }

    // Passes over the value of a field that nobody knows.
    bool skip(FieldKey key, int levels_left);

private:
    ByteView rest_;
};

}  // namespace pelisto::proto
