#pragma once

#include "base/names.h"
#include "base/time.h"
#include "model/battery.h"
#include "model/device.h"
#include "ui-core/battery_view.h"
#include "ui-core/device_icon.h"

#include <optional>
#include <string>

// Devices and accessories as lists and details show them.
namespace pelisto::ui_core {

DeviceIcon icon_of(model::FormFactor form_factor);
DeviceIcon icon_of(std::optional<model::AccessoryType> accessory);

struct DeviceView {
    model::DeviceId id;
    std::string name;  // the custom one if there is one
    std::string default_name;
    std::optional<std::string> custom_name;
    DeviceIcon icon{};
    model::Platform platform{};
    model::FormFactor form_factor{};
    bool local = false;  // whether it is the device that shows this
    model::DevicePresence presence{};
    Timestamp last_seen;
    std::optional<BatteryView> battery;

    static DeviceView build(const model::DeviceRecord& device, const model::BatterySource* battery,
                            const model::DeviceId& local, Timestamp now);

    bool operator==(const DeviceView&) const = default;
    static const json::Record json_table;
};

struct AccessoryView {
    model::SourceId id;
    std::string name;  // the custom one if there is one
    std::string default_name;
    std::optional<std::string> custom_name;
    DeviceIcon icon{};
    model::DeviceId reporter;
    std::optional<model::AccessoryType> accessory_type;
    BatteryView battery;

    static AccessoryView build(const model::BatterySource& source, const model::DeviceRecord& reporter,
                               Timestamp now);

    bool operator==(const AccessoryView&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ui_core
