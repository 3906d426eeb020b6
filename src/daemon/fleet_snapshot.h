#pragma once

#include "engine/account_context.h"
#include "fleet/fleet_view.h"
#include "model/alert.h"
#include "model/capability_tree.h"
#include "ui-core/fleet_snapshot.h"

#include <vector>

// From what the fleet engine knows to what screens and status bars are made of.
namespace pelisto::daemon {

// Without the arrangement, which comes from elsewhere, and without what must not leave the daemon.
ui_core::FleetSnapshot fleet_snapshot(const fleet::FleetView& view, const engine::AccountContext& account,
                                      std::vector<model::BatteryAlert> alerts);

// Of all devices, then of all accessories.
std::vector<model::DeviceCapabilityTree> capability_trees(const ui_core::FleetSnapshot& fleet,
                                                          const model::CapabilityToggleState& toggles);

}  // namespace pelisto::daemon
