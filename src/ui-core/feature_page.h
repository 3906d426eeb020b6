#pragma once

#include "base/names.h"
#include "model/modules.h"

#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <vector>

// The modules that a person switches on and off, and the pages that each of them brings.
namespace pelisto::ui_core {

enum class FeaturePage : std::uint8_t {
    Screen,
    Everyday,
    Communication,
    Folder,
    Camera,
    Audio,
    Terminal,
    Proximity,
    BluetoothHid,
    Edges,
    WirelessDebugging
};
constexpr auto json_names(FeaturePage) {
    return json::names("screen", "everyday", "communication", "folder", "camera", "audio", "terminal",
                       "proximity", "bluetooth_hid", "edges", "wireless_debugging");
}
using FeaturePages = std::set<FeaturePage>;

model::SyncFeatureModule module_of(FeaturePage page);

std::string_view module_title(model::SyncFeatureModule module);

// A link to a page. Its title is shorter than the heading of the page itself.
struct PageChip {
    FeaturePage page{};
    std::string title;

    bool operator==(const PageChip&) const = default;
    static const json::Record json_table;
};

struct SettingsModule {
    model::SyncFeatureModule module{};
    std::string title;
    std::string subtitle;
    bool enabled = false;
    std::vector<PageChip> pages;  // none while the module is off

    bool operator==(const SettingsModule&) const = default;
    static const json::Record json_table;
};

// A preset, selected if exactly its modules are switched on.
struct ProfileChip {
    model::SyncModulePreset preset{};
    std::string title;
    bool selected = false;

    bool operator==(const ProfileChip&) const = default;
    static const json::Record json_table;
};

// All modules and all presets, as the settings show them. `offered` are the pages that the host has.
std::vector<SettingsModule> settings(const model::ModuleSet& enabled, const FeaturePages& offered);
std::vector<ProfileChip> profiles(const model::ModuleSet& enabled);

}  // namespace pelisto::ui_core
