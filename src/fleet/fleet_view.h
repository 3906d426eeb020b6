#pragma once

#include "base/time.h"
#include "model/battery.h"
#include "model/device.h"
#include "model/ids.h"

#include <map>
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
    std::optional<Timestamp> updated_at;  // by the fleet's clock; none until the fleet is known
    Duration clock_lag{};                 // by which this machine's own clock was behind

    const FleetDevice* device(const model::DeviceId& id) const;  // null for one that isn't there

    bool operator==(const FleetView&) const = default;
};

// What this device knows of itself, whether the cloud hears of it or not.
struct OwnState {
    model::DeviceId device;
    std::map<model::SourceId, model::BatterySource> readings;  // of its own battery and its accessories
};

// The cloud's lists, with what this device knows better laid over them: it is online, and its latest readings
// hold.
FleetView fleet_view(std::span<const model::DeviceRecord> devices,
                     std::span<const model::BatterySource> batteries, Timestamp now,
                     const OwnState& own = {});

}  // namespace pelisto::fleet
