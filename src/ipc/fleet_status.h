#pragma once

#include "base/json.h"

#include <string_view>

namespace pelisto::ipc {

// The state document before anything is known of the fleet: what status bars read, with nothing in it.
json::Value fleet_status(std::string_view status);

}  // namespace pelisto::ipc
