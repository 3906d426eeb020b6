#pragma once

#include "platform/system_error.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string_view>

// What this machine runs on.
namespace pelisto::platform {

inline constexpr std::string_view kPowerSupplies = "/sys/class/power_supply";

// Of a machine with a battery of its own; those of mice and headsets don't count. Several count as one. What
// the machine doesn't tell is absent.
struct PowerStatus {
    std::optional<bool> external_power;  // false while the machine lives on its battery
    bool charging = false;
    std::optional<std::int32_t> level_percent;
    std::optional<std::int64_t> seconds_left;  // at the rate at which the battery is used now
    bool full = false;                         // as the firmware sees it, which may be below 100 percent

    bool operator==(const PowerStatus&) const = default;
};

// Nothing without a battery. Asks the firmware, which may take its time.
SystemResult<std::optional<PowerStatus>> power_status(
    const std::filesystem::path& power_supplies = kPowerSupplies);

// False where it can't be known.
bool has_battery(const std::filesystem::path& power_supplies = kPowerSupplies);

}  // namespace pelisto::platform
