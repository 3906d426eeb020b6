/*
 * Gives the failures of terminals and folders their texts, makes identifiers for them, and sorts
 * the codes in a peer's answers.
 */
#include "engine/files_error.h"

#include <pelisto/v1/folder.pb.h>

namespace pelisto::engine::files {
namespace {

// These texts stand alone, without a prefix for their kind, since whoever asked sees them as they
// are.
struct TextOf {
    std::string operator()(const EngineError::Configuration& it) const { return std::string(it.text); }
    std::string operator()(const EngineError::Protocol& it) const { return std::string(it.text); }
    std::string operator()(const EngineError::Denied&) const { return "Request denied"; }
    std::string operator()(const EngineError::Timeout&) const { return "Operation timed out"; }
    std::string operator()(const EngineError::Random&) const { return "Secure randomness unavailable"; }
    std::string operator()(const EngineError::Link& it) const { return it.text(); }
    std::string operator()(const EngineError::Io& it) const { return it.message(); }
};

}  // namespace

std::string EngineError::text() const {
    return std::visit(TextOf(), cause);
}

EngineResult<std::string> random_id(const RandomSource& source) {
    // A source that fails gives the Random error, never a weaker identifier.
    return request_id(source);
}

Result<void, v1::FolderError> checked(std::int32_t code) {
    if (code == v1::FolderError::None) return {};
    // Has to come before the check below, which would let Cancelled through as a known code.
    if (code == v1::FolderError::Cancelled) return std::unexpected(v1::FolderError::IoError);
    // Tested before the cast, so that no number without a name gets on as a FolderError.
    return std::unexpected(v1::FolderError_IsValid(code) ? static_cast<v1::FolderError>(code)
                                                         : v1::FolderError::ProtocolError);
}

}  // namespace pelisto::engine::files
