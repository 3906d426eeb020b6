#include "engine/error.h"

#include "model/validation_error.h"

namespace pelisto::engine {
namespace {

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
    return std::holds_alternative<LocalSetup>(cause) || std::holds_alternative<LocalIdentityRevoked>(cause);
}

std::string EngineError::text() const {
    return std::visit(TextOf(), cause);
}

EngineResult<std::string> request_id(const RandomSource& random) {
    auto id = random_identifier(random);
    if (!id) return std::unexpected(EngineError::Temporary("OS random source unavailable"));
    return *std::move(id);
}

bool is_opaque_id(std::string_view text) {
    return model::lower_hex(text, 32);
}

std::string_view truncate_utf8(std::string_view text, std::size_t limit) {
    if (text.size() <= limit) return text;
    const auto continues = [&](std::size_t place) { return (text[place] & 0xC0) == 0x80; };
    std::size_t end = limit;
    for (int steps = 0; steps < 3 && end > 0 && continues(end); ++steps) --end;
    return text.substr(0, end);
}

}  // namespace pelisto::engine
