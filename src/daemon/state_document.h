#pragma once

#include "base/json.h"
#include "daemon/controller.h"
#include "daemon/observers.h"

#include <string_view>

namespace pelisto::daemon {

// From the present values of all its sources.
json::Value state_document(const Observers& observers, const Controller& controller);

// What people and the state document read of each feature, by name.
json::Value feature_health(const engine::FeatureSupervisor::Health& features);

// One that tells nothing but its status. "loading" until the first one is made.
json::Value empty_state_document(std::string_view status, ui_core::ReleaseProfile profile);

}  // namespace pelisto::daemon
