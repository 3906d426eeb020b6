#pragma once

#include "base/names.h"
#include "fleet/readings.h"
#include "model/battery.h"
#include "model/ids.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// What pelisto-accessory-helper prints, one snapshot a line.
namespace pelisto::fleet {

struct HelperReading {
    std::string usb_vendor_id;
    std::string usb_product_id;
    std::optional<std::string> serial;
    std::optional<std::string> path_suffix;  // tells apart accessories of one model without serials
    std::string name;
    model::AccessoryType accessory_type{};
    std::vector<model::BatteryComponent> components;
    std::optional<std::int64_t> observed_at_ms;  // of what an earlier snapshot had measured
    bool unreachable = false;

    static const json::Record json_table;
};

struct HelperSnapshot {
    std::uint8_t version = 0;
    std::int64_t observed_at_ms = 0;
    std::vector<HelperReading> accessories;

    // Without those that never answered. An accessory with a serial has the same key on every device that it
    // is attached to; one without is known on this device only.
    std::vector<AccessoryReading> readings(const model::DeviceId& device) &&;

    static const json::Record json_table;
};

}  // namespace pelisto::fleet
