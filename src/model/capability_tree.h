#pragma once

#include "model/capability.h"
#include "model/ids.h"

#include <map>
#include <vector>

// What each node of the fleet offers, and what a person has switched off.
namespace pelisto::model {

struct BatterySource;
struct DeviceCapabilityTree;
struct DeviceRecord;

// The capabilities switched off for each node; all others are on.
struct CapabilityToggleState {
    std::map<GraphNodeId, CapabilitySet> off;

    // On too for what the node does not offer.
    bool is_enabled(const GraphNodeId& node, const Capability& capability) const;

    // Fails for a capability that the node's tree does not hold, which the person cannot have seen.
    Validated set_enabled(const DeviceCapabilityTree& tree, const Capability& capability, bool enabled);

    bool operator==(const CapabilityToggleState&) const = default;
    static const json::Record json_table;
};

struct CapabilityEntry {
    Capability capability;
    bool enabled = true;

    bool operator==(const CapabilityEntry&) const = default;
    static const json::Record json_table;
};

// The capabilities of one node as people see them: by category, in ascending order. Those that this version
// does not know have no category and are left out.
struct DeviceCapabilityTree {
    GraphNodeId node;
    std::map<CapabilityCategory, std::vector<CapabilityEntry>> categories;  // none of them empty

    // With the device's own battery, if it reports one, the device offers kBatteryReport too.
    static DeviceCapabilityTree for_device(const DeviceRecord& device, const BatterySource* battery,
                                           const CapabilityToggleState& toggles);

    // An accessory always offers kBatteryReport. Fails for a device's own battery, which is no accessory.
    static Result<DeviceCapabilityTree, ValidationError> for_accessory(const BatterySource& source,
                                                                       const CapabilitySet& capabilities,
                                                                       const CapabilityToggleState& toggles);

    bool operator==(const DeviceCapabilityTree&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::model
