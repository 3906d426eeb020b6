/*
 * Turns a fleet graph into a picture with positions in pixels, and lists the JSON fields of its
 * types. ManagerView::map first makes the nodes without positions, then lets the grid layout place
 * them or, if that declines, the topology layout, and only then draws the edges between the
 * finished centres. The cursor badge is made separately, from a view that is already laid out.
 */
#include "ui-core/device_map.h"

#include "base/json.h"
#include "ui-core/grid_layout.h"
#include "ui-core/topology_layout.h"

#include <algorithm>
#include <map>
#include <utility>
#include <variant>

namespace pelisto::ui_core {

using json::field;
using model::DeviceId;
using model::GraphNodeId;

namespace {

// Accessories fail the get_if, and revoked or unknown devices are missing from the index, so both
// end as a null device and stay fixed. Watches are turned down by form factor even when they are
// known.
bool may_be_dragged(const GraphNodeId& node, const MapInputs& inputs) {
    const auto* id = std::get_if<DeviceId>(&node);
    const model::DeviceRecord* device = id ? find_device(inputs.devices, *id) : nullptr;
    return inputs.editable && device && device->fields.form_factor != model::FormFactor::Watch;
}

// All nodes with what does not depend on the layout: devices first, accessories as satellites of the devices
// that report them.
std::vector<PositionedNode> nodes_of(const model::FleetGraph& graph, const MapInputs& inputs) {
    std::map<GraphNodeId, DeviceId> reporters;
    for (const model::GraphEdge& edge : graph.edges) {
        const auto* accessory = std::get_if<model::AccessoryEdge>(&edge);
        // emplace keeps the first entry, so an accessory with several edges hangs on the reporter
        // of the first one. A link between two devices adds nothing here.
        if (accessory) reporters.emplace(accessory->accessory, accessory->reporter);
    }
    std::vector<PositionedNode> nodes;
    nodes.reserve(graph.nodes.size());
    for (const model::GraphNode& node : graph.nodes) {
        // Position and size stay 0 until a layout fills them in. The reference is used only within
        // this round, before the next emplace_back could move the nodes.
        PositionedNode& positioned = nodes.emplace_back(PositionedNode{
            .id = node.id, .display_name = node.display_name, .draggable = may_be_dragged(node.id, inputs)});
        const auto reporter = reporters.find(node.id);
        if (reporter != reporters.end()) positioned.satellite_of = reporter->second;
    }
    return nodes;
}

// An accessory edge runs from the device to its accessory, a link as it is stored. std::get throws
// std::bad_variant_access for any other alternative, so a new kind of edge needs a branch here.
std::pair<GraphNodeId, GraphNodeId> endpoints(const model::GraphEdge& edge) {
    if (const auto* link = std::get_if<model::FleetLink>(&edge)) return {link->first, link->second};
    const auto& accessory = std::get<model::AccessoryEdge>(edge);
    return {accessory.reporter, accessory.accessory};
}

// Needs nodes that are laid out, as it copies their centres. Looks them up by id because a layout
// may reorder the nodes: with device 2 left of device 1 on the grid, 2 comes first.
std::vector<PositionedEdge> edges_between(const std::vector<PositionedNode>& nodes,
                                          const std::vector<model::GraphEdge>& relations) {
    std::map<GraphNodeId, Point> centers;
    for (const PositionedNode& node : nodes) centers.emplace(node.id, node.center());
    std::vector<PositionedEdge> edges;
    edges.reserve(relations.size());
    for (const model::GraphEdge& relation : relations) {
        const auto [from, to] = endpoints(relation);
        const auto start = centers.find(from);
        const auto end = centers.find(to);
        // A relation with an end that is not among the nodes is dropped, so there may be fewer
        // edges than relations.
        if (start == centers.end() || end == centers.end()) continue;
        edges.emplace_back(from, to, start->second, end->second, relation);
    }
    return edges;
}

}  // namespace

// constinit makes the compiler refuse a table that would need code at start-up, so it can be used
// while other statics are still being initialized.
constinit const json::Record PositionedNode::json_table{
    "PositionedNode",
    {
        field<&PositionedNode::id>("id"),
        field<&PositionedNode::display_name>("display_name"),
        field<&PositionedNode::x_px>("x_px"),
        field<&PositionedNode::y_px>("y_px"),
        field<&PositionedNode::size_px>("size_px"),
        field<&PositionedNode::cell>("cell"),
        field<&PositionedNode::tray>("tray"),
        field<&PositionedNode::satellite_of>("satellite_of"),
        field<&PositionedNode::draggable>("draggable"),
        field<&PositionedNode::icon>("icon"),
        field<&PositionedNode::level>("level"),
        field<&PositionedNode::charging>("charging"),
        field<&PositionedNode::offline>("offline"),
    }};

constinit const json::Record PositionedEdge::json_table{
    "PositionedEdge",
    {
        field<&PositionedEdge::from>("from"),
        field<&PositionedEdge::to>("to"),
        field<&PositionedEdge::from_center_px>("from_center_px"),
        field<&PositionedEdge::to_center_px>("to_center_px"),
        field<&PositionedEdge::relation>("relation"),
    }};

constinit const json::Record CursorBadge::json_table{"CursorBadge",
                                                     {
                                                         field<&CursorBadge::device>("device"),
                                                         field<&CursorBadge::device_name>("device_name"),
                                                         field<&CursorBadge::center_px>("center_px"),
                                                         field<&CursorBadge::title>("title"),
                                                         field<&CursorBadge::reclaim_title>("reclaim_title"),
                                                     }};

// The keys are written in the order of this list, not of the struct: editable comes after
// last_change here but before coming_soon there. The test of the written text depends on that
// order.
constinit const json::Record ManagerView::json_table{"ManagerView",
                                                     {
                                                         field<&ManagerView::width_px>("width_px"),
                                                         field<&ManagerView::height_px>("height_px"),
                                                         field<&ManagerView::nodes>("nodes"),
                                                         field<&ManagerView::edges>("edges"),
                                                         field<&ManagerView::selected>("selected"),
                                                         field<&ManagerView::quick_actions>("quick_actions"),
                                                         field<&ManagerView::coming_soon>("coming_soon"),
                                                         field<&ManagerView::mode>("mode"),
                                                         field<&ManagerView::hub_center_px>("hub_center_px"),
                                                         field<&ManagerView::hub_px>("hub_px"),
                                                         field<&ManagerView::grid>("grid"),
                                                         field<&ManagerView::sides>("sides"),
                                                         field<&ManagerView::drag>("drag"),
                                                         field<&ManagerView::notice>("notice"),
                                                         field<&ManagerView::banner_tr>("banner_tr"),
                                                         field<&ManagerView::sync_tr>("sync_tr"),
                                                         field<&ManagerView::last_change>("last_change"),
                                                         field<&ManagerView::editable>("editable"),
                                                         field<&ManagerView::confirm>("confirm"),
                                                         field<&ManagerView::cursor>("cursor"),
                                                     }};

// The id is wrapped in a GraphNodeId to compare with those of the nodes. A device that is not
// among them still gets a badge, with center_px left empty.
CursorBadge CursorBadge::build(const ManagerView& map, const DeviceId& device,
                               std::optional<std::string> device_name) {
    CursorBadge badge{.device = device, .device_name = std::move(device_name)};
    const auto node = std::ranges::find(map.nodes, GraphNodeId(device), &PositionedNode::id);
    if (node != map.nodes.end()) badge.center_px = node->center();
    return badge;
}

ManagerView ManagerView::map(const model::FleetGraph& graph, const model::GraphNode* selected,
                             const MapInputs& inputs) {
    ManagerView view;
    view.nodes = nodes_of(graph, inputs);
    // The topology is laid out only if lay_out_grid returns false, as when no device has a cell.
    if (!lay_out_grid(view, graph, inputs)) lay_out_topology(view, inputs);
    view.edges = edges_between(view.nodes, graph.edges);
    // Without a selection both fields stay empty. The node is taken as given and not looked up in
    // the view.
    if (selected) {
        view.selected = selected->id;
        view.quick_actions = selected->quick_actions;
    }
    return view;
}

}  // namespace pelisto::ui_core
