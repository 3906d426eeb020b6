#pragma once

#include "ui-core/device_icon.h"
#include "ui-core/release_profile.h"

#include <string>
#include <vector>

namespace pelisto::ui_core {

// A feature that is announced but not offered yet.
struct ComingSoon {
    std::string title;
    std::string category;
    bool coming_soon = true;

    bool operator==(const ComingSoon&) const = default;
    static const json::Record json_table;
};

// What a release announces: for devices and the fleet as a whole, and for one accessory.
std::vector<ComingSoon> coming_soon(ReleaseProfile profile);
std::vector<ComingSoon> accessory_coming_soon(ReleaseProfile profile, DeviceIcon accessory);

}  // namespace pelisto::ui_core
