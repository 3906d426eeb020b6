#pragma once

#include <cstdint>

namespace pelisto::engine {

// What the person at this device says to something that a peer asks for. No answer in time is a refusal too.
enum class ConsentAnswer : std::uint8_t { Deny, Allow };

}  // namespace pelisto::engine
