#include "model/capability_tree.h"

#include "base/json.h"
#include "model/battery.h"
#include "model/device.h"

#include <algorithm>

namespace pelisto::model {

using json::field;

namespace {

DeviceCapabilityTree build(const GraphNodeId& node, const CapabilitySet& capabilities,
                           const CapabilityToggleState& toggles) {
    DeviceCapabilityTree tree{.node = node};
    for (const Capability& capability : capabilities) {
        if (const auto category = capability.category()) {
            tree.categories[*category].emplace_back(capability, toggles.is_enabled(node, capability));
        }
    }
    return tree;
}

bool holds(const DeviceCapabilityTree& tree, const Capability& capability) {
    return std::ranges::any_of(tree.categories, [&](const auto& category) {
        return std::ranges::find(category.second, capability, &CapabilityEntry::capability) !=
               category.second.end();
    });
}

}  // namespace

constinit const json::Record CapabilityToggleState::json_table{
    "CapabilityToggleState", {field<&CapabilityToggleState::off>("off")}, json::transparent};

constinit const json::Record CapabilityEntry::json_table{
    "CapabilityEntry",
    {
        field<&CapabilityEntry::capability>("capability"),
        field<&CapabilityEntry::enabled>("enabled"),
    }};

constinit const json::Record DeviceCapabilityTree::json_table{
    "DeviceCapabilityTree",
    {
        field<&DeviceCapabilityTree::node>("node"),
        field<&DeviceCapabilityTree::categories>("categories"),
    }};

bool CapabilityToggleState::is_enabled(const GraphNodeId& node, const Capability& capability) const {
    const auto entry = off.find(node);
    return entry == off.end() || !entry->second.contains(capability);
}

Validated CapabilityToggleState::set_enabled(const DeviceCapabilityTree& tree, const Capability& capability,
                                             bool enabled) {
    if (!holds(tree, capability)) return std::unexpected(ValidationError("unsupported capability"));
    if (!enabled) {
        off[tree.node].insert(capability);
    } else if (const auto entry = off.find(tree.node); entry != off.end()) {
        entry->second.erase(capability);
        // A node without anything switched off leaves no trace, so that equal states compare equal.
        if (entry->second.empty()) off.erase(entry);
    }
    return {};
}

DeviceCapabilityTree DeviceCapabilityTree::for_device(const DeviceRecord& device,
                                                      const BatterySource* battery,
                                                      const CapabilityToggleState& toggles) {
    const bool reports_own = battery && battery->id.is_self() && battery->fields.reporter == device.id;
    if (!reports_own) return build(device.id, device.fields.capabilities, toggles);
    CapabilitySet capabilities = device.fields.capabilities;
    capabilities.insert(kBatteryReport);
    return build(device.id, capabilities, toggles);
}

Result<DeviceCapabilityTree, ValidationError> DeviceCapabilityTree::for_accessory(
    const BatterySource& source, const CapabilitySet& capabilities, const CapabilityToggleState& toggles) {
    if (source.id.is_self()) return std::unexpected(ValidationError("accessory source"));
    CapabilitySet offered = capabilities;
    offered.insert(kBatteryReport);
    return build(source.id, offered, toggles);
}

}  // namespace pelisto::model
