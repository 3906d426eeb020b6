#pragma once

#include "desktop/view_blocks.h"
#include "ui-core/battery_view.h"
#include "ui-core/device_detail.h"

#include <optional>
#include <string>
#include <vector>

// Batteries look the same wherever they are shown.
namespace pelisto::desktop {

// The lowest level, with a ring of that many pixels. None if neither a level nor charging is reported.
std::optional<Element> battery_badge(const ui_core::BatteryView& battery, int ring_px);

// The same for screen readers, each word after a comma.
std::string battery_words(const ui_core::BatteryView& battery);
std::string battery_words(std::optional<std::int32_t> level, bool charging);

// Each component with all that it reports.
Element battery_values(const ui_core::BatteryView& battery);

// How old the reading is, and whether it still holds.
std::string battery_freshness(const ui_core::BatteryView& battery, Timestamp now);

// How the level has moved between the last two measurements. None if there aren't two to compare.
std::optional<std::string> history_summary(const std::vector<model::BatterySample>& samples);

}  // namespace pelisto::desktop
