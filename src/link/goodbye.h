#pragma once

#include "link/error.h"

#include <cstdint>
#include <optional>
#include <string_view>

namespace pelisto::link {

// Why a device ends a link, in the numbers of the wire.
enum class GoodbyeReason : std::uint8_t { Unspecified, Shutdown, Revoked, ProtocolMismatch };

std::string_view name_of(GoodbyeReason reason);

// What the peer said, whatever number that was.
GoodbyeReason goodbye_reason(int number);
LinkError goodbye_error(GoodbyeReason reason);

// What the peer is told when a link ends by this error. Nothing where it said goodbye itself, or can't hear.
std::optional<GoodbyeReason> goodbye_for(const LinkError& error);

}  // namespace pelisto::link
