#pragma once

#include "base/names.h"

#include <cstdint>
#include <set>

namespace pelisto::model {

// An area of the system that a person switches on or off as a whole. Reporting batteries is none: it is
// always on.
enum class SyncFeatureModule : std::uint8_t {
    ScreenControl,
    EverydaySharing,
    Communication,
    SharedFolder,
    Camera,
    Audio,
    Terminal,
    ProximityHid,
    AdvancedTools
};
constexpr auto json_names(SyncFeatureModule) {
    return json::names("screen_control", "everyday_sharing", "communication", "shared_folder", "camera",
                       "audio", "terminal", "proximity_hid", "advanced_tools");
}
using ModuleSet = std::set<SyncFeatureModule>;

// Sets of modules that are offered as one choice.
enum class SyncModulePreset : std::uint8_t { Minimal, ScreenAndBattery, Daily, Full };
constexpr auto json_names(SyncModulePreset) {
    return json::names("minimal", "screen_and_battery", "daily", "full");
}
ModuleSet modules(SyncModulePreset preset);

}  // namespace pelisto::model
