/*
 * Holds the reason for a failed read as a kind with details, and puts it into words for
 * diagnostics.
 */
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace pelisto::accessory_helper {

// Why one accessory could not be read.
struct HelperError {
    enum class Kind : std::uint8_t { AccessoryIo, Protocol, Unreachable };

    Kind kind;
    std::string details;  // none for Unreachable

    static HelperError protocol(std::string_view details) { return {Kind::Protocol, std::string(details)}; }

    std::string text() const {
        switch (kind) {
            case Kind::AccessoryIo: return "Accessory I/O: " + details;
            case Kind::Protocol: return "Protocol: " + details;
            // Leaves the switch for the sentence below it, which takes no details; the return
            // there also gives every path a value.
            case Kind::Unreachable: break;
        }
        return "Accessory unreachable (sleeping or out of range)";
    }

    bool operator==(const HelperError&) const = default;
};

}  // namespace pelisto::accessory_helper
