#pragma once

#include "base/time.h"
#include "model/battery.h"
#include "model/device.h"
#include "model/ids.h"

#include <optional>
#include <span>
#include <vector>

namespace pelisto::fleet {

struct FleetDevice {
    model::DeviceRecord record;
    model::DevicePresence presence{};

    bool operator==(const FleetDevice&) const = default;
};

struct FleetBattery {
    model::BatterySource source;
    bool fresh = false;  // recent enough to be trusted

    bool operator==(const FleetBattery&) const = default;
};

// The fleet as it stood at one moment, without revoked devices and what they report. Both lists are in the
// order of their identifiers.
struct FleetView {
    std::vector<FleetDevice> devices;
    std::vector<FleetBattery> batteries;
    std::optional<Timestamp> updated_at;  // none until the fleet is known

    const FleetDevice* device(const model::DeviceId& id) const;  // null for one that isn't there

    bool operator==(const FleetView&) const = default;
};

FleetView fleet_view(std::span<const model::DeviceRecord> devices,
                     std::span<const model::BatterySource> batteries, Timestamp now);

}  // namespace pelisto::fleet
