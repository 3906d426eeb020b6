/*
 * Turns the cause of an engine's failure into text for people, and tells whether waiting may help.
 */
#include "engine/error.h"

namespace pelisto::engine {
namespace {

// std::visit needs an overload for every kind in Cause, so a new kind needs its text here.
struct TextOf {
    std::string operator()(const EngineError::LocalSetup& it) const {
        return "Local setup: " + std::string(it.text);
    }
    std::string operator()(const EngineError::LocalIdentityRevoked&) const {
        return "Local identity was revoked";
    }
    std::string operator()(const EngineError::Temporary& it) const {
        return "Temporary failure: " + std::string(it.text);
    }
    std::string operator()(const EngineError::Cloud& it) const { return it.text(); }
    std::string operator()(const EngineError::Link& it) const { return "Link: " + it.text(); }
};

}  // namespace

bool EngineError::is_permanent() const {
    // Failures of the cloud and of links count as passing, as would any kind added to Cause and
    // not named here.
    return std::holds_alternative<LocalSetup>(cause) || std::holds_alternative<LocalIdentityRevoked>(cause);
}

std::string EngineError::text() const {
    return std::visit(TextOf(), cause);
}

}  // namespace pelisto::engine
