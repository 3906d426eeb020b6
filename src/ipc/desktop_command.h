#pragma once

#include "base/names.h"
#include "base/time.h"
#include "model/ids.h"
#include "ui-core/effect.h"
#include "ui-core/feature_page.h"
#include "ui-core/preferences.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <variant>

// What the desktop application has the daemon do for a person. Reading refuses keys that it does not know, so
// that no part of what was asked for goes by unheard.
namespace pelisto::ipc {

using DesktopEffect = ui_core::Effect;

// The preferences as the person saw them, and as they shall be.
struct PreferenceChange {
    ui_core::Preferences previous;
    ui_core::Preferences next;

    bool operator==(const PreferenceChange&) const = default;
    static const json::Record json_table;
};

// A part of the desktop that can be set up for Pelisto. Not a step of the set-up guide (ui_core::SetupStep).
enum class DesktopSetupStep : std::uint8_t {
    Autostart,
    FileManagerBookmarks,
    SshConfiguration,
    HyprlandPortal,
    Bluetooth,
    Pam
};
constexpr auto json_names(DesktopSetupStep) {
    return json::names("autostart", "file_manager_bookmarks", "ssh_configuration", "hyprland_portal",
                       "bluetooth", "pam");
}

namespace action_scope {

struct Feature {
    ui_core::FeaturePage page{};

    bool operator==(const Feature&) const = default;
    static const json::Record json_table;
};
struct Diagnostics {
    bool operator==(const Diagnostics&) const = default;
};
struct Privacy {
    bool operator==(const Privacy&) const = default;
};
struct Settings {
    bool operator==(const Settings&) const = default;
};

// The screen that an action stands on.
using ActionScope = std::variant<Feature, Diagnostics, Privacy, Settings>;
constexpr auto json_union(const ActionScope*) {
    return json::tagged("ActionScope", "kind", "feature", "diagnostics", "privacy", "settings");
}

}  // namespace action_scope

using action_scope::ActionScope;

namespace desktop_command {

struct Apply {
    std::optional<PreferenceChange> preferences;
    std::optional<DesktopEffect> effect;

    bool operator==(const Apply&) const = default;
    static const json::Record json_table;
};

struct BatteryHistory {
    model::SourceId source;

    bool operator==(const BatteryHistory&) const = default;
    static const json::Record json_table;
};

struct Setup {
    DesktopSetupStep step{};

    bool operator==(const Setup&) const = default;
    static const json::Record json_table;
};

// An action of a FeatureScreen, with what was typed into its inputs.
struct Feature {
    ActionScope scope;
    std::string action;
    std::map<std::string, std::string> fields;

    bool operator==(const Feature&) const = default;
    static const json::Record json_table;
};

using DesktopCommand = std::variant<Apply, BatteryHistory, Setup, Feature>;
constexpr auto json_union(const DesktopCommand*) {
    return json::tagged("DesktopCommand", "kind", "apply", "battery_history", "setup", "feature") |
           json::refuse_unknown;
}

}  // namespace desktop_command

using desktop_command::DesktopCommand;

// How long the daemon may take to carry it out.
Duration time_limit(const DesktopCommand& command);
inline constexpr Duration kUsualTimeLimit = std::chrono::seconds(15);

}  // namespace pelisto::ipc
