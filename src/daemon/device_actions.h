#pragma once

#include "model/ids.h"
#include "ui-core/device_action.h"
#include "ui-core/fleet_snapshot.h"
#include "ui-core/host_snapshot.h"
#include "ui-core/release_profile.h"
#include "ui-core/ui_state.h"

#include <string>

namespace pelisto::daemon {

// Those that this daemon can carry out.
ui_core::DeviceActions action_routes(ui_core::ReleaseProfile profile);

// Whether an action may be started from this device now. Fails with a text for people.
Result<void, std::string> validate_device_action(const ui_core::UiState& state,
                                                 const ui_core::FleetSnapshot& fleet,
                                                 const ui_core::HostSnapshot& host,
                                                 const model::DeviceId& local, const model::DeviceId& device,
                                                 ui_core::DeviceAction action, Timestamp now);

}  // namespace pelisto::daemon
