#pragma once

#include "ipc/desktop_command.h"
#include "ipc/feature_screen.h"
#include "ui-core/intent.h"
#include "ui/modes.h"

#include <cstdint>
#include <optional>
#include <string>
#include <variant>

// All that the window tells the application's state: what a person does, and what the desktop reports. What
// the daemon answers isn't here, since elements hold messages and want to stay small.
//
// A message may hold a secret that was typed. Nothing logs one.
namespace pelisto::ui {

namespace message {

struct Intent {
    ui_core::Intent intent;

    bool operator==(const Intent&) const = default;
};
struct SwitchMode {
    Mode mode{};

    bool operator==(const SwitchMode&) const = default;
};
struct ToggleDiagnostics {
    bool operator==(const ToggleDiagnostics&) const = default;
};
struct ToggleAddModule {
    bool open = false;  // from now on

    bool operator==(const ToggleAddModule&) const = default;
};

// The steps that set this desktop up.
struct ShowSetupStep {
    ipc::DesktopSetupStep step{};

    bool operator==(const ShowSetupStep&) const = default;
};
struct RunSetupStep {
    ipc::DesktopSetupStep step{};

    bool operator==(const RunSetupStep&) const = default;
};

// Every 1.4 seconds, and when a person asks for it.
struct Refresh {
    bool starts_daemon = false;  // if none runs

    bool operator==(const Refresh&) const = default;
};
struct GoogleSignIn {
    bool operator==(const GoogleSignIn&) const = default;
};

// Screens that the daemon describes, and the form that an action with inputs opens.
struct RunAction {
    ipc::FeatureAction action;
    ipc::ActionScope scope;

    bool operator==(const RunAction&) const = default;
};
struct SetField {
    std::string input;
    std::string text;

    bool operator==(const SetField&) const = default;
};
struct SubmitForm {
    bool operator==(const SubmitForm&) const = default;
};
struct CancelForm {
    bool operator==(const CancelForm&) const = default;
};

// Names and removal of a device or an accessory.
struct StartRename {
    model::GraphNodeId target;
    std::string name;  // the present one

    bool operator==(const StartRename&) const = default;
};
struct EditDeviceName {
    std::string text;

    bool operator==(const EditDeviceName&) const = default;
};
struct SaveName {
    bool reset = false;  // to the name that the device itself reports

    bool operator==(const SaveName&) const = default;
};
struct AskRemove {
    model::GraphNodeId target;

    bool operator==(const AskRemove&) const = default;
};
struct ConfirmRemove {
    bool operator==(const ConfirmRemove&) const = default;
};
struct CancelEdit {
    bool operator==(const CancelEdit&) const = default;
};

// The look that a person chose.
struct SetColorMode {
    ColorMode mode{};

    bool operator==(const SetColorMode&) const = default;
};
struct SetSurface {
    SurfaceMode surface{};

    bool operator==(const SetSurface&) const = default;
};

// What the desktop has. System: it doesn't say whether it is light or dark.
struct SystemTheme {
    ColorMode mode{};

    bool operator==(const SystemTheme&) const = default;
};
struct SystemAccent {
    std::optional<std::uint32_t> argb;

    bool operator==(const SystemAccent&) const = default;
};

struct WindowResized {
    int width = 0;
    int height = 0;

    bool operator==(const WindowResized&) const = default;
};

// Time went by: a page moves in, or something on it has ended.
struct Frame {
    bool operator==(const Frame&) const = default;
};

}  // namespace message

using Message =
    std::variant<message::Intent, message::SwitchMode, message::ToggleDiagnostics, message::ToggleAddModule,
                 message::ShowSetupStep, message::RunSetupStep, message::Refresh, message::GoogleSignIn,
                 message::RunAction, message::SetField, message::SubmitForm, message::CancelForm,
                 message::StartRename, message::EditDeviceName, message::SaveName, message::AskRemove,
                 message::ConfirmRemove, message::CancelEdit, message::SetColorMode, message::SetSurface,
                 message::SystemTheme, message::SystemAccent, message::WindowResized, message::Frame>;

// The message of a text field, with what was typed.
Message with_text(Message message, std::string text);

}  // namespace pelisto::ui
