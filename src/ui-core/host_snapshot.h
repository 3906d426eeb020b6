#pragma once

#include "base/names.h"
#include "model/ids.h"
#include "model/modules.h"
#include "ui-core/device_action.h"
#include "ui-core/device_detail.h"
#include "ui-core/edge_crossing.h"
#include "ui-core/edges_page.h"
#include "ui-core/feature_page.h"
#include "ui-core/setup.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace pelisto::ui_core {

// A request of another device that waits for the person's answer.
struct PendingConsent {
    std::string id;
    model::DeviceId peer;
    std::string peer_name;
    model::SyncFeatureModule module{};
    std::string subject;  // what is asked for
    bool can_remember = false;

    bool operator==(const PendingConsent&) const = default;
    static const json::Record json_table;
};

// What the machine that shows the interface offers and knows right now. Sent from the daemon to the desktop
// application, which puts in the measures of its own window.
struct HostSnapshot {
    // Of the interface, and of the map of devices in it.
    std::uint32_t width_dp = 0;
    std::uint32_t height_dp = 0;
    std::uint32_t graph_width_px = 0;
    std::uint32_t graph_node_px = 56;
    std::uint32_t graph_gap_px = 16;

    DeviceActions routes;  // the actions that it can carry out
    FeaturePages pages;
    std::optional<SetupSteps> setup;  // none where there is nothing to set up
    std::vector<PendingConsent> pending_consents;
    std::map<model::SourceId, BatteryHistory> battery_history;
    std::map<model::DeviceId, PeerTrust> peer_trust;

    // The pointer's way across the edges of this machine's screen. `edge_enabled` is none where the machine
    // cannot say.
    EdgeRuntimes edge_runtime;
    std::optional<bool> edge_enabled;
    HelloCapabilities hello_capabilities;
    EdgePairs edge_pairs;
    std::optional<model::DeviceId> cursor_on;  // the device that has the pointer

    bool operator==(const HostSnapshot&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ui_core
