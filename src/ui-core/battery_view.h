#pragma once

#include "base/names.h"
#include "base/time.h"
#include "model/battery.h"
#include "ui-core/tone.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace pelisto::ui_core {

struct BatteryComponentView {
    model::ComponentRole role{};
    std::optional<std::int32_t> level_percent;
    std::optional<model::ChargeState> charge_state;
    std::optional<std::int32_t> charge_rate_milliwatts;
    std::optional<std::int32_t> health_percent;
    std::optional<std::int32_t> temperature_deci_celsius;
    std::optional<std::int64_t> time_to_full_seconds;
    std::optional<std::int64_t> time_to_empty_seconds;
    Tone tone;

    static BatteryComponentView build(const model::BatteryComponent& component);

    bool operator==(const BatteryComponentView&) const = default;
    static const json::Record json_table;
};

// The latest reading of a device's or an accessory's battery.
struct BatteryView {
    model::SourceId source;
    Timestamp observed_at;
    Timestamp fresh_until;
    bool stale = false;
    std::vector<BatteryComponentView> components;

    static BatteryView build(const model::BatterySource& source, const model::DeviceRecord& reporter,
                             Timestamp now);

    bool operator==(const BatteryView&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ui_core
