#pragma once

#include "fleet/readings.h"
#include "platform/power.h"

#include <filesystem>
#include <vector>

namespace pelisto::fleet {

// Reads this machine's own battery every ten seconds. Empty where it has none.
BatteryReader detect_host_battery(const std::filesystem::path& power_supplies = platform::kPowerSupplies);

// What the fleet is told of it: one component, or none where nothing is known.
std::vector<model::BatteryComponent> host_components(const platform::PowerStatus& status);

}  // namespace pelisto::fleet
