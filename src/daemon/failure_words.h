#pragma once

#include "engine/error.h"

#include <string>

namespace pelisto::daemon {

// Why what a person has asked for failed, as they read it. The log has the failure's own text.
std::string words_for(const engine::EngineError& error);

}  // namespace pelisto::daemon
