#pragma once

#include "engine/error.h"

#include <expected>

// Why something that a peer asks for, or that the machine tells, comes to nothing. None of it ends a session:
// it is noted as the engine's latest failure.
namespace pelisto::communication {

using Refusal = engine::EngineError::Temporary;

inline constexpr Refusal kDenied("communication capability denied");
inline constexpr Refusal kInvalid("invalid communication message");
inline constexpr Refusal kFull("communication capacity reached");
inline constexpr Refusal kLinkEnded("communication link ended");
inline constexpr Refusal kTimedOut("communication request timed out");

inline std::unexpected<engine::EngineError> refuse(Refusal why) {
    return std::unexpected(engine::EngineError(why));
}

}  // namespace pelisto::communication
