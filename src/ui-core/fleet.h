#pragma once

#include "base/time.h"
#include "model/battery.h"
#include "model/capability_tree.h"
#include "model/device.h"
#include "model/fleet_graph.h"
#include "ui-core/device_index.h"
#include "ui-core/device_view.h"

#include <map>
#include <set>
#include <vector>

namespace pelisto::ui_core {

struct FleetSnapshot;
struct ManagerView;
struct Preferences;

// What a snapshot holds that may be shown, by identifier: the devices that are not revoked, and the batteries
// that they report. Made anew for each screen. The snapshot must outlive it.
class Fleet {
public:
    explicit Fleet(const FleetSnapshot& snapshot);

    const DeviceIndex& devices() const { return devices_; }

    // Null for what may not be shown.
    const model::DeviceRecord* device(const model::DeviceId& id) const;
    const model::BatterySource* source(const model::SourceId& id) const;  // a device's own battery too
    const model::BatterySource* battery(const model::DeviceRecord& device) const;

    // The device that reports a source of this fleet.
    const model::DeviceRecord& reporter(const model::BatterySource& source) const;

    // Whether it is a device or an accessory of the fleet. A device's own battery is neither.
    bool contains(const model::GraphNodeId& node) const;

    std::vector<DeviceView> device_views(const model::DeviceId& local, Timestamp now) const;  // by identifier
    std::vector<AccessoryView> accessory_views(Timestamp now) const;                          // by name

    // The capabilities of one node and the whole graph, without what belongs to modules that are off.
    Result<model::DeviceCapabilityTree, model::ValidationError> tree(const model::GraphNodeId& node,
                                                                     const Preferences& preferences) const;
    Result<model::FleetGraph, model::ValidationError> graph(const Preferences& preferences) const;

    // Gives the nodes of a map their icons, battery levels and whether they are offline.
    void describe_graph(ManagerView& map, Timestamp now, const std::set<model::DeviceId>& online) const;

private:
    const FleetSnapshot& snapshot_;
    DeviceIndex devices_;
    std::map<model::SourceId, const model::BatterySource*> batteries_;
};

}  // namespace pelisto::ui_core
