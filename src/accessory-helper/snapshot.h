#pragma once

#include "base/names.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// What the helper prints: one snapshot a line, as JSON. The daemon reads exactly this form.
namespace pelisto::accessory_helper {

enum class AccessoryType : std::uint8_t { Earbuds, Headset, Mouse, Keyboard, Gamepad, Stylus, Watch, Other };
constexpr auto json_names(AccessoryType) {
    return json::names("EARBUDS", "HEADSET", "MOUSE", "KEYBOARD", "GAMEPAD", "STYLUS", "WATCH", "OTHER");
}

enum class ChargeState : std::uint8_t { Unknown, Discharging, Charging, Full, NotCharging };
constexpr auto json_names(ChargeState) {
    return json::names("UNKNOWN", "DISCHARGING", "CHARGING", "FULL", "NOT_CHARGING");
}

enum class ComponentRole : std::uint8_t { Main, Left, Right, Case };
constexpr auto json_names(ComponentRole) {
    return json::names("MAIN", "LEFT", "RIGHT", "CASE");
}

// One battery of an accessory.
struct ComponentReading {
    ComponentRole role = ComponentRole::Main;
    std::optional<std::uint8_t> level_percent;
    ChargeState charge_state = ChargeState::Unknown;

    bool operator==(const ComponentReading&) const = default;
    static const json::Record json_table;
};

// One accessory: one physical USB device.
struct AccessoryReading {
    std::string usb_vendor_id;  // four lower-case hexadecimal digits, as the product's
    std::string usb_product_id;
    std::optional<std::string> serial;
    std::string name;
    AccessoryType accessory_type = AccessoryType::Other;
    std::vector<ComponentReading> components;
    bool unreachable = false;
    std::optional<std::int64_t> observed_at_ms;  // of components that an earlier scan has measured
    std::optional<std::string> path_suffix;      // tells apart accessories of one model without serials

    // Of an accessory that did not answer: its battery is unknown.
    static AccessoryReading sleeping(std::string usb_vendor_id, std::string usb_product_id, std::string name,
                                     AccessoryType accessory_type, std::optional<std::string> serial);

    bool operator==(const AccessoryReading&) const = default;
    static const json::Record json_table;
};

// The order of accessories in a snapshot: by vendor, product, serial and path suffix; what is absent first.
bool stands_before(const AccessoryReading& one, const AccessoryReading& other);

struct Snapshot {
    std::uint8_t v = 1;               // version of this form
    std::int64_t observed_at_ms = 0;  // since the start of 1970 in UTC
    std::vector<AccessoryReading> accessories;

    bool operator==(const Snapshot&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::accessory_helper
