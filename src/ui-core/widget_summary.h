/*
 * Plain values that compare member by member and are filled from a graph by build.
 */
#pragma once

#include "model/fleet_graph.h"

#include <cstddef>
#include <optional>
#include <string>

// The fleet in a few numbers, for the small window.
namespace pelisto::ui_core {

struct WidgetNode {
    model::GraphNodeId id;
    std::string display_name;
    // Not above controls, as build counts both over the same list.
    std::size_t enabled_controls = 0;
    std::size_t controls = 0;

    bool operator==(const WidgetNode&) const = default;
    static const json::Record json_table;
};

struct WidgetSummary {
    std::size_t devices = 0;
    std::size_t accessories = 0;
    std::size_t connected_pairs = 0;
    // Empty if build was given no node, which differs from a node without controls.
    std::optional<WidgetNode> selected;

    static WidgetSummary build(const model::FleetGraph& graph, const model::GraphNode* selected);

    bool operator==(const WidgetSummary&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ui_core
