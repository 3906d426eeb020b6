#pragma once

#include "base/names.h"
#include "base/time.h"
#include "ipc/desktop_snapshot.h"
#include "ipc/pending_question.h"
#include "model/battery.h"
#include "model/capability.h"
#include "model/capability_tree.h"
#include "model/fleet_graph.h"
#include "model/ids.h"
#include "ui-core/device_action.h"
#include "ui-core/device_icon.h"
#include "ui-core/view_state.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace pelisto::ipc {

// Where the daemon is with the person's fleet.
enum class FleetStatus : std::uint8_t { Error, Stopped, SignedOut, Loading, Ready };
constexpr auto json_names(FleetStatus) {
    return json::names("error", "stopped", "signed_out", "loading", "ready");
}

enum class Edition : std::uint8_t { Full, Battery };
constexpr auto json_names(Edition) {
    return json::names("full", "battery");
}

// ---- For status bars, which read these keys and need to know nothing else of the document ----

struct DeviceStatus {
    model::DeviceId id;
    std::string display_name;
    bool online = false;
    Timestamp last_seen_at;

    bool operator==(const DeviceStatus&) const = default;
    static const json::Record json_table;
};

struct ComponentStatus {
    model::ComponentRole role{};
    std::optional<std::int32_t> level_percent;
    std::optional<model::ChargeState> charge_state;  // none stays null, not "UNKNOWN"

    bool operator==(const ComponentStatus&) const = default;
    static const json::Record json_table;
};

struct BatteryStatus {
    model::SourceId id;
    std::string display_name;
    ui_core::DeviceIcon icon{};
    model::DeviceId reporter;
    std::vector<ComponentStatus> components;
    bool stale = false;
    std::optional<std::int32_t> lowest_level;
    bool online = false;
    bool charging = false;

    bool operator==(const BatteryStatus&) const = default;
    static const json::Record json_table;
};

// Of the batteries whose readings are fresh.
struct FleetSummary {
    std::optional<std::int32_t> lowest_level;
    bool charging = false;
    std::uint32_t offline_count = 0;  // devices

    bool operator==(const FleetSummary&) const = default;
    static const json::Record json_table;
};

// ---- For people who wonder why something doesn't work ----

enum class FeatureRun : std::uint8_t { Running, Restarting, Stopped };
constexpr auto json_names(FeatureRun) {
    return json::names("running", "restarting", "stopped");
}

struct FeatureStatus {
    std::optional<std::string> error;
    std::uint64_t restarts = 0;
    std::optional<std::int64_t> retry_in_ms;
    FeatureRun state{};

    bool operator==(const FeatureStatus&) const = default;
    static const json::Record json_table;
};

// A notification that another device shows.
struct Notification {
    model::DeviceId peer;
    std::string key;
    std::string app_name;
    std::string title;
    std::string text;
    std::uint64_t posted_at_ms = 0;
    bool sensitive = false;
    bool alert = false;

    bool operator==(const Notification&) const = default;
    static const json::Record json_table;
};

// All that the daemon tells of itself and of the fleet: the desktop application, the tray and status bars
// show nothing else. It becomes JSON at the local channel, with its keys in order.
struct StateDocument {
    std::int32_t schema_version = 1;
    FleetStatus status = FleetStatus::Loading;
    std::vector<DeviceStatus> devices;
    std::vector<BatteryStatus> batteries;
    FleetSummary summary;
    Edition edition{};
    std::optional<model::CapabilitySet> advertised;  // what this device tells others of itself
    std::optional<std::string> message;              // why it is not ready, for people
    std::optional<bool> can_sign_in;                 // never false
    std::map<std::string, FeatureStatus> features;

    // Only of a fleet that is ready.
    std::optional<model::FleetGraph> graph;
    std::optional<std::vector<model::QuickNode>> quick_nodes;
    std::optional<std::map<model::DeviceId, ui_core::DeviceActions>> quick_device_actions;
    std::optional<std::vector<model::DeviceCapabilityTree>> capability_trees;
    std::optional<ui_core::ViewState> ui;
    std::optional<DesktopSnapshot> desktop;
    std::optional<std::vector<PendingQuestion>> pending_consents;
    std::optional<std::vector<Notification>> notifications;

    bool operator==(const StateDocument&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ipc
