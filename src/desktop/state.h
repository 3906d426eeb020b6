#pragma once

#include "base/time.h"
#include "desktop/appearance.h"
#include "desktop/job.h"
#include "desktop/model.h"
#include "desktop/transition.h"
#include "ui/message.h"
#include "ui/modes.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <variant>

namespace pelisto::desktop {

// The inputs of an action, being filled in.
struct Form {
    ipc::FeatureAction action;
    ipc::ActionScope scope;
    std::map<std::string, std::string> values;  // by the inputs' ids

    bool is_complete() const;  // nothing that is required is missing or blank
};

// What a person is about to do to a device or an accessory.
struct Rename {
    model::GraphNodeId target;
    std::string typed_name;
};
struct Removal {
    model::GraphNodeId target;
};
using DeviceEdit = std::variant<Rename, Removal>;

struct ShownHistory {
    model::SourceId source;
    ui_core::BatteryHistory history;
};

// What is known of the fleet: nothing yet, why there is none, or all that the daemon told.
struct Connecting {};
using KnownFleet = std::variant<Connecting, ipc::HostError, Model>;

// What the daemon was asked to do. Nothing else can be changed until it is done, nor after a failure until
// the next snapshot, since what is shown may be wrong.
struct Idle {};
struct SigningIn {};
struct Executing {
    std::optional<ui_core::UiState> ui{};  // holds once the command has succeeded
    bool signs_out = false;                // ends this machine's access
};
struct Failed {};
using Command = std::variant<Idle, SigningIn, Executing, Failed>;

// What an update leaves to be done elsewhere.
struct Todo {
    std::optional<Job> job{};
    std::string focus{};   // the id of the text field that shall have the focus once it is shown
    std::string reveal{};  // that of an element to be scrolled into view
};

inline constexpr const char* kDeviceNameField = "device-name";
inline constexpr const char* kStatus = "status";
inline constexpr const char* kDetailsName = "details-name";
inline constexpr const char* kDeviceEdit = "device-edit";
inline constexpr const char* kModuleChoice = "module-choice";
inline constexpr const char* kControlsInList = "controls-in-list";  // of the device that was chosen there

// The whole state of the application. It changes in `update` alone, and that waits for nothing: jobs are done
// elsewhere and come back as answers. What comes too late, such as a click on a button that has just gone, is
// judged by the state as it is then, and dropped.
struct Desktop {
    ui::Mode mode{};
    ui_core::ReleaseProfile profile{};
    Appearance appearance;
    WindowSize window;

    KnownFleet fleet;
    Command command;
    std::optional<std::string> status;  // what went wrong with the last thing that was asked for

    // What is open beside the pages.
    bool diagnostics = false;
    bool add_module = false;
    std::optional<Form> form;
    std::optional<DeviceEdit> device_edit;
    std::optional<ShownHistory> history;
    std::optional<ipc::DesktopSetupStep> setup_step;
    Transition transition;

    // What the machine's own desktop looks like.
    ui::ColorMode system_mode{};
    std::optional<std::uint32_t> accent;  // 0xAARRGGBB

    // What is under way beside a command.
    bool refreshing = false;
    std::optional<Appearance> chosen;  // being saved
    std::uint64_t generation = 0;      // of snapshots: a command makes those before it stale
    std::uint64_t history_generation = 0;

    // With the window as large as each mode opens it.
    static Desktop open(ui::Mode mode, ui_core::ReleaseProfile profile, Appearance appearance);

    Todo update(ui::Message message, Timestamp now);
    Todo update(Answer answer, Timestamp now);

    // Null without a fleet.
    Model* model() { return std::get_if<Model>(&fleet); }
    const Model* model() const { return std::get_if<Model>(&fleet); }

    bool is_busy() const {
        return std::holds_alternative<SigningIn>(command) || std::holds_alternative<Executing>(command);
    }

    // Whether anything may be changed now. Controls that would do so are disabled otherwise.
    bool is_ready() const { return model() && std::holds_alternative<Idle>(command); }
};

}  // namespace pelisto::desktop
