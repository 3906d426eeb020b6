#pragma once

#include "model/capability_tree.h"
#include "model/fleet_link.h"

#include <map>
#include <span>
#include <string>
#include <variant>
#include <vector>

// The picture of the fleet that people see: devices, the accessories that hang on them, and the links between
// devices.
namespace pelisto::model {

struct GraphNode {
    GraphNodeId id;
    std::string display_name;
    std::vector<CapabilityEntry> quick_actions;  // all that the tree holds, switched off or not

    static GraphNode make(std::string display_name, DeviceCapabilityTree tree);

    bool operator==(const GraphNode&) const = default;
    static const json::Record json_table;
};

// Joins an accessory to the device that reads its battery.
struct AccessoryEdge {
    DeviceId reporter;
    SourceId accessory;

    bool operator==(const AccessoryEdge&) const = default;
    static const json::Record json_table;
};

using GraphEdge = std::variant<FleetLink, AccessoryEdge>;
constexpr auto json_union(const GraphEdge*) {
    return json::tagged("GraphEdge", "kind", "link", "accessory");
}

struct FleetGraph {
    std::vector<GraphNode> nodes;  // in the order of their identifiers
    std::vector<GraphEdge> edges;  // accessories, then links; both ends of each are among the nodes

    // Leaves out revoked devices and whatever hangs on a device that is revoked or missing. Two devices have
    // one link at most, direct if any between them is, with the smaller identifier first.
    //
    // Fails if two devices that are not revoked have the same identifier, or two sources.
    static Result<FleetGraph, ValidationError> build(
        std::span<const DeviceRecord> devices, std::span<const BatterySource> batteries,
        const std::map<SourceId, CapabilitySet>& accessory_capabilities,
        std::span<const FleetLink> active_links, const CapabilityToggleState& toggles);

    bool operator==(const FleetGraph&) const = default;
    static const json::Record json_table;
};

// A node as the state document lists it beside the graph, under keys of its own.
struct QuickNode {
    GraphNodeId id;
    std::string display_name;
    std::vector<CapabilityEntry> capabilities;

    bool operator==(const QuickNode&) const = default;
    static const json::Record json_table;
};
std::vector<QuickNode> quick_nodes(const FleetGraph& graph);

}  // namespace pelisto::model
