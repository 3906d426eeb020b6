#pragma once

#include "fleet/fleet_view.h"
#include "ipc/state_document.h"

namespace pelisto::daemon {

// Fills in what status bars and the tray read: devices, batteries and their summary.
void add_fleet_status(const fleet::FleetView& view, ipc::StateDocument& document);

}  // namespace pelisto::daemon
