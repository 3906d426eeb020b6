#pragma once

#include "async/task.h"
#include "engine/account_context.h"
#include "engine/error.h"

#include <functional>
#include <optional>
#include <string>

namespace pelisto::fleet {

// Asks the machine's push service for the token by which it reaches this device, if there is one now.
using PushTokenSource = std::function<async::Task<engine::EngineResult<std::optional<std::string>>>()>;

// Keeps the token in this device's record, so that other devices can wake it. Ends only with a failure.
async::Task<engine::EngineResult<void>> register_token(engine::AccountContext account,
                                                       PushTokenSource source);

}  // namespace pelisto::fleet
