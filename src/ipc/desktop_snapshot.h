#pragma once

#include "base/names.h"
#include "base/time.h"
#include "ipc/desktop_command.h"
#include "ipc/feature_screen.h"
#include "ui-core/fleet_snapshot.h"
#include "ui-core/host_snapshot.h"
#include "ui-core/preferences.h"
#include "ui-core/release_profile.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace pelisto::ipc {

// The texts of one step of the set-up guide.
struct SetupDetail {
    std::string title;
    std::string detail;
    std::string action_label;

    bool operator==(const SetupDetail&) const = default;
    static const json::Record json_table;
};

enum class ViewerKind : std::uint8_t { Screen, Camera };
constexpr auto json_names(ViewerKind) {
    return json::names("screen", "camera");
}

// The picture of another device that is being watched here.
struct ViewerState {
    std::string id;
    std::string peer_name;
    ViewerKind kind{};
    bool presenting = false;
    bool control_active = false;
    std::optional<std::string> error;

    bool operator==(const ViewerState&) const = default;
    static const json::Record json_table;
};

// All that the desktop application draws from: the part "desktop" of the state document.
struct DesktopSnapshot {
    model::DeviceId local_device;
    ui_core::FleetSnapshot fleet;
    ui_core::HostSnapshot host;
    ui_core::Preferences preferences;
    std::map<std::string, Timestamp> consent_deadlines;  // by the ids of host.pending_consents
    std::map<ui_core::FeaturePage, FeatureScreen> features;
    std::optional<FeatureScreen> diagnostics;
    std::map<ui_core::SetupStep, SetupDetail> setup_details;
    std::optional<std::map<DesktopSetupStep, bool>> desktop_setup;  // whether each is done
    std::vector<PrivacyNotice> privacy;
    std::optional<FeatureScreen> settings;
    std::optional<ViewerState> viewer;
    ui_core::ReleaseProfile release{};
    std::optional<std::int64_t> clock_lag_minutes;  // of this machine's clock, where it is wrong
    std::optional<Timestamp> cloud_away_since;      // while what is shown may be out of date

    Timestamp now() const;  // by the clock that all times here go by

    bool operator==(const DesktopSnapshot&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ipc
