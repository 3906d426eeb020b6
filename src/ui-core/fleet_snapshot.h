#pragma once

#include "base/names.h"
#include "base/time.h"
#include "model/alert.h"
#include "model/arrangement.h"
#include "model/battery.h"
#include "model/device.h"
#include "model/fleet_link.h"
#include "ui-core/arrangement_status.h"

#include <map>
#include <optional>
#include <vector>

namespace pelisto::ui_core {

// All that the daemon knows of a person's devices, as it sends it to the desktop application. It may hold
// revoked devices and what hangs on them: Fleet tells what of it is shown.
struct FleetSnapshot {
    std::vector<model::DeviceRecord> devices;
    std::vector<model::BatterySource> batteries;
    std::vector<model::BatteryAlert> alerts;
    std::map<model::SourceId, model::CapabilitySet> accessory_capabilities;
    std::vector<model::FleetLink> active_links;
    model::DeviceArrangement arrangement;
    ArrangementSyncState arrangement_state;
    std::optional<model::DeviceId> arrangement_updated_by;
    std::optional<Timestamp> arrangement_updated_at;

    bool operator==(const FleetSnapshot&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ui_core
