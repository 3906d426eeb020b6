#pragma once

#include "base/names.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

// The set-up guide: what a person has to permit or install on a device before its features work, one step
// after the other.
namespace pelisto::ui_core {

struct Preferences;

enum class SetupStep : std::uint8_t {
    RestrictedSettings,
    NotificationListener,
    CompanionWatch,
    LocalNetwork,
    Bluetooth,
    PostNotifications,
    PhonePermissions,
    SmsPermissions,
    Location,
    DoNotDisturb,
    Accessibility,
    PersistentConnection,
    ScreenComponents,
    FolderComponents,
    CameraComponents,
    AudioComponents,
    LockService,
    BluetoothHidService,
    AdvancedComponents
};
constexpr auto json_names(SetupStep) {
    return json::names("restricted_settings", "notification_listener", "companion_watch", "local_network",
                       "bluetooth", "post_notifications", "phone_permissions", "sms_permissions", "location",
                       "do_not_disturb", "accessibility", "persistent_connection", "screen_components",
                       "folder_components", "camera_components", "audio_components", "lock_service",
                       "bluetooth_hid_service", "advanced_components");
}

// The steps that a host knows, each with whether it is done.
using SetupSteps = std::map<SetupStep, bool>;

struct SetupStepView {
    SetupStep id{};
    std::string title;
    std::string detail;
    std::string action_label;  // of the button
    bool done = false;

    bool operator==(const SetupStepView&) const = default;
    static const json::Record json_table;
};

struct SetupView {
    std::vector<SetupStepView> steps;  // those that the modules in use need, done or not
    std::size_t pending = 0;           // how many of them are not done

    // Where the guide stands among the pending steps: at the person's place if that step is still pending,
    // else at the first one. The position counts from 1.
    std::optional<SetupStep> current;
    std::optional<std::size_t> position;
    std::optional<SetupStep> previous;
    std::optional<SetupStep> next;

    std::set<SetupStep> previously_completed;  // of `steps`, those that the person has completed before

    static SetupView build(const SetupSteps& steps, const Preferences& preferences);

    bool operator==(const SetupView&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ui_core
