#pragma once

#include "base/names.h"
#include "base/time.h"
#include "model/battery.h"
#include "model/capability_tree.h"
#include "model/modules.h"
#include "ui-core/coming_soon.h"
#include "ui-core/device_action.h"
#include "ui-core/device_view.h"

#include <optional>
#include <string>
#include <variant>
#include <vector>

// The page of one device or accessory, and what the host has to tell for it.
namespace pelisto::ui_core {

class Fleet;
struct HostSnapshot;
struct Preferences;

namespace battery_history {

struct Unavailable {
    bool operator==(const Unavailable&) const = default;
};
struct Loading {
    bool operator==(const Loading&) const = default;
};
struct Ready {
    std::vector<model::BatterySample> samples;

    bool operator==(const Ready&) const = default;
    static const json::Record json_table;
};
struct Failed {
    bool operator==(const Failed&) const = default;
};

using BatteryHistory = std::variant<Unavailable, Loading, Ready, Failed>;
constexpr auto json_union(const BatteryHistory*) {
    return json::tagged("BatteryHistory", "kind", "unavailable", "loading", "ready", "failed");
}

}  // namespace battery_history

using battery_history::BatteryHistory;

// Whether this host trusts another device, and whether a person may change that here.
struct PeerTrust {
    bool trusted = false;
    bool editable = false;

    bool operator==(const PeerTrust&) const = default;
    static const json::Record json_table;
};

using DetailIdentity = std::variant<DeviceView, AccessoryView>;
constexpr auto json_union(const DetailIdentity*) {
    return json::tagged("DetailIdentity", "kind", "device", "accessory");
}

// What a person can do with a device by one module.
struct ModuleCard {
    model::SyncFeatureModule module{};
    std::string title;
    std::vector<ActionView> actions;

    bool operator==(const ModuleCard&) const = default;
    static const json::Record json_table;
};

struct DeviceDetail {
    DetailIdentity identity;
    std::vector<ComingSoon> coming_soon;  // left empty: the release profile decides
    model::DeviceCapabilityTree tree;
    std::vector<ModuleCard> modules;                    // those that are switched on
    std::vector<model::SyncFeatureModule> add_modules;  // would have something to offer if switched on
    std::optional<BatteryHistory> battery_history;      // none for a device that reports no battery
    std::optional<PeerTrust> peer_trust;                // only of other devices

    // `local` is the device that shows it. Fails for what is not of the fleet.
    static Result<DeviceDetail, model::ValidationError> build(const Fleet& fleet,
                                                              const model::GraphNodeId& node,
                                                              const model::DeviceId& local, Timestamp now,
                                                              const HostSnapshot& host,
                                                              const Preferences& preferences);

    bool operator==(const DeviceDetail&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ui_core
