#pragma once

#include "base/names.h"

#include <cstdint>

namespace pelisto::ui_core {

// The picture that stands for a device or an accessory. The first five are the form factors of devices, in
// their order.
enum class DeviceIcon : std::uint8_t {
    Phone,
    Tablet,
    Watch,
    Desktop,
    Laptop,
    Headphones,
    Earbuds,
    Mouse,
    Keyboard,
    Gamepad,
    Stylus,
    Other
};
constexpr auto json_names(DeviceIcon) {
    return json::names("phone", "tablet", "watch", "desktop", "laptop", "headphones", "earbuds", "mouse",
                       "keyboard", "gamepad", "stylus", "other");
}

}  // namespace pelisto::ui_core
