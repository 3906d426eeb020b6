#include "model/fleet_graph.h"

#include "base/json.h"
#include "model/battery.h"
#include "model/device.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace pelisto::model {

using json::field;

namespace {

template <class Id, class Record>
const Record* find(const std::map<Id, const Record*>& index, const Id& id) {
    const auto found = index.find(id);
    return found == index.end() ? nullptr : found->second;
}

void add_links(std::span<const FleetLink> links, const std::map<DeviceId, const DeviceRecord*>& devices,
               std::vector<GraphEdge>& edges) {
    std::map<std::pair<DeviceId, DeviceId>, LinkPath> paths;
    for (const auto& [first, second, path] : links) {
        if (first == second || !devices.contains(first) || !devices.contains(second)) continue;
        const auto [known, added] = paths.emplace(std::minmax(first, second), path);
        if (path == LinkPath::Direct) known->second = path;
    }
    for (const auto& [ends, path] : paths) edges.emplace_back(FleetLink{ends.first, ends.second, path});
}

}  // namespace

constinit const json::Record GraphNode::json_table{"GraphNode",
                                                   {
                                                       field<&GraphNode::id>("id"),
                                                       field<&GraphNode::display_name>("display_name"),
                                                       field<&GraphNode::quick_actions>("quick_actions"),
                                                   }};

constinit const json::Record AccessoryEdge::json_table{"Accessory",
                                                       {
                                                           field<&AccessoryEdge::reporter>("reporter"),
                                                           field<&AccessoryEdge::accessory>("accessory"),
                                                       }};

constinit const json::Record FleetGraph::json_table{"FleetGraph",
                                                    {
                                                        field<&FleetGraph::nodes>("nodes"),
                                                        field<&FleetGraph::edges>("edges"),
                                                    }};

constinit const json::Record QuickNode::json_table{"QuickNode",
                                                   {
                                                       field<&QuickNode::id>("id"),
                                                       field<&QuickNode::display_name>("displayName"),
                                                       field<&QuickNode::capabilities>("capabilities"),
                                                   }};

GraphNode GraphNode::make(std::string display_name, DeviceCapabilityTree tree) {
    GraphNode node{tree.node, std::move(display_name), {}};
    for (auto& [category, entries] : tree.categories) {
        std::ranges::move(entries, std::back_inserter(node.quick_actions));
    }
    return node;
}

Result<FleetGraph, ValidationError> FleetGraph::build(
    std::span<const DeviceRecord> devices, std::span<const BatterySource> batteries,
    const std::map<SourceId, CapabilitySet>& accessory_capabilities, std::span<const FleetLink> active_links,
    const CapabilityToggleState& toggles) {
    std::map<DeviceId, const DeviceRecord*> shown;
    for (const DeviceRecord& device : devices) {
        if (!device.fields.revoked && !shown.emplace(device.id, &device).second) {
            return std::unexpected(ValidationError("duplicate device"));
        }
    }
    std::map<SourceId, const BatterySource*> sources;
    for (const BatterySource& source : batteries) {
        if (!sources.emplace(source.id, &source).second) {
            return std::unexpected(ValidationError("duplicate battery source"));
        }
    }

    FleetGraph graph;
    for (const auto& [id, device] : shown) {
        const BatterySource* battery = find(sources, SourceId::for_device(id));
        graph.nodes.push_back(GraphNode::make(device->display_name(),
                                              DeviceCapabilityTree::for_device(*device, battery, toggles)));
    }
    for (const auto& [id, source] : sources) {
        const DeviceRecord* reporter = find(shown, source->fields.reporter);
        if (id.is_self() || !reporter) continue;
        const auto advertised = accessory_capabilities.find(id);
        auto tree = DeviceCapabilityTree::for_accessory(
            *source, advertised == accessory_capabilities.end() ? CapabilitySet() : advertised->second,
            toggles);
        if (!tree) return failure(tree);
        graph.nodes.push_back(GraphNode::make(source->display_name(reporter), std::move(*tree)));
        graph.edges.emplace_back(AccessoryEdge{reporter->id, id});
    }
    add_links(active_links, shown, graph.edges);
    return graph;
}

std::vector<QuickNode> quick_nodes(const FleetGraph& graph) {
    std::vector<QuickNode> nodes;
    nodes.reserve(graph.nodes.size());
    for (const GraphNode& node : graph.nodes) {
        nodes.emplace_back(node.id, node.display_name, node.quick_actions);
    }
    return nodes;
}

}  // namespace pelisto::model
