/*
 * Maps goodbye reasons to their names and errors, and picks which reason, if one applies, a failed
 * link gives its peer.
 */
#include "link/goodbye.h"

#include <array>

namespace pelisto::link {
namespace {

// Indexed by the value of GoodbyeReason, so the names must stay in that enumeration's order.
constexpr std::array<std::string_view, 4> kNames{"Unspecified", "Shutdown", "Revoked", "ProtocolMismatch"};

}  // namespace

std::string_view name_of(GoodbyeReason reason) {
    return kNames[static_cast<std::size_t>(reason)];
}

GoodbyeReason goodbye_reason(int number) {
    // A number outside 0 to 3, say 7, becomes Unspecified, which keeps the lookup in name_of
    // within the table.
    return number >= 0 && number < static_cast<int>(kNames.size()) ? static_cast<GoodbyeReason>(number)
                                                                   : GoodbyeReason::Unspecified;
}

LinkError goodbye_error(GoodbyeReason reason) {
    return {LinkError::Goodbye, std::string(name_of(reason))};
}

std::optional<GoodbyeReason> goodbye_for(const LinkError& error) {
    switch (error.kind) {
        case LinkError::Protocol: return GoodbyeReason::ProtocolMismatch;
        case LinkError::Closed: return GoodbyeReason::Shutdown;
        case LinkError::Revoked: return GoodbyeReason::Revoked;
        default: return std::nullopt;
    }
}

}  // namespace pelisto::link
