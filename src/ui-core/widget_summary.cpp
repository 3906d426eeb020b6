/*
 * Boils a fleet graph down to three counts and, if one is selected, a node with its controls, and
 * gives both structs the tables that name their fields in JSON. build only reads the graph: it
 * goes once over the nodes and once over the edges.
 */
#include "ui-core/widget_summary.h"

#include "base/json.h"

#include <algorithm>
#include <variant>

namespace pelisto::ui_core {

using json::field;

namespace {

std::size_t count(const auto& items, auto matches) {
    return static_cast<std::size_t>(std::ranges::count_if(items, matches));
}

}  // namespace

constinit const json::Record WidgetNode::json_table{
    "WidgetNode",
    {
        field<&WidgetNode::id>("id"),
        field<&WidgetNode::display_name>("display_name"),
        field<&WidgetNode::enabled_controls>("enabled_controls"),
        field<&WidgetNode::controls>("controls"),
    }};

constinit const json::Record WidgetSummary::json_table{
    "WidgetSummary",
    {
        field<&WidgetSummary::devices>("devices"),
        field<&WidgetSummary::accessories>("accessories"),
        field<&WidgetSummary::connected_pairs>("connected_pairs"),
        field<&WidgetSummary::selected>("selected"),
    }};

WidgetSummary WidgetSummary::build(const model::FleetGraph& graph, const model::GraphNode* selected) {
    WidgetSummary summary;
    summary.devices = count(graph.nodes, [](const model::GraphNode& node) {
        return std::holds_alternative<model::DeviceId>(node.id);
    });
    // What isn't a device counts as an accessory, so the two numbers add up to the node count:
    // three nodes with two devices leave one.
    summary.accessories = graph.nodes.size() - summary.devices;
    // Edges of other kinds, such as one between a device and its accessory, are left out.
    summary.connected_pairs = count(graph.edges, [](const model::GraphEdge& edge) {
        return std::holds_alternative<model::FleetLink>(edge);
    });
    if (selected) {
        const auto& controls = selected->quick_actions;
        // The order is that of the members. The two counts have the same type, so swapping them
        // would still compile.
        summary.selected = {selected->id, selected->display_name,
                            count(controls, [](const auto& control) { return control.enabled; }),
                            controls.size()};
    }
    return summary;
}

}  // namespace pelisto::ui_core
