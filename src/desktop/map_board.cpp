#include "desktop/map_board.h"

#include "desktop/icons.h"
#include "desktop/view_blocks.h"
#include "ui/sign.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>

namespace pelisto::desktop {

using model::GraphNodeId;
using ui::Point;
using ui::Shapes;
using ui_core::PositionedNode;

namespace intent = ui_core::intent;
namespace shape = ui::shape;

namespace {

ui::Pen line(ColorRole role, float width, bool dashed) {
    return {.ink = {role, dashed ? 0.38F : 0.75F}, .width = width, .dashed = dashed};
}

void append(Shapes& all, const Shapes& more) {
    all.insert(all.end(), more.begin(), more.end());
}

Point point(ui_core::Point whole) {
    return {static_cast<float>(whole.x), static_cast<float>(whole.y)};
}

std::set<GraphNodeId> stale_nodes(const ui_core::ViewState& view) {
    std::set<GraphNodeId> stale;
    for (const auto& device : view.devices) {
        if (device.battery && device.battery->stale) stale.emplace(device.id);
    }
    for (const auto& accessory : view.accessories) {
        if (accessory.battery.stale) stale.emplace(accessory.id);
    }
    return stale;
}

ColorRole status_color(const PositionedNode& node, bool stale) {
    if (stale) return ColorRole::Outline;
    if (node.charging) return ColorRole::Secondary;
    if (!node.level || *node.level > 20) return ColorRole::Primary;
    return *node.level > 10 ? ColorRole::Tertiary : ColorRole::Error;
}

// Of a node's size. The disc stands a little above its middle, for the name below it.
constexpr float kDiscRadius = 0.37F;
constexpr float kDiscRaise = 0.1F;

// In a smaller one the battery level would be written over the icon.
constexpr float kSmallestWithIcon = 56;

Shapes draw_node(const PositionedNode& node, ColorRole role, bool selected) {
    const auto size = static_cast<float>(node.size_px);
    const Point center = point(node.center());
    const Point middle{center.x, center.y - kDiscRaise * size};  // of the disc
    Shapes shapes = ui::draw_disc(middle, kDiscRadius * size, role);
    if (selected) {
        shapes.emplace_back(
            shape::Arc{middle, 0.41F * size, {.ink = {ColorRole::Primary}, .width = 2, .round = false}});
    }
    if (!node.level) {
        append(shapes, draw_icon(node.icon, middle, 0.31F * size, {role}));
        return shapes;
    }
    const std::string level = (node.charging ? "ϟ %" : "%") + std::to_string(*node.level);
    append(shapes, draw_ring(middle, 0.36F * size, *node.level, role));
    if (size < kSmallestWithIcon) {
        shapes.emplace_back(shape::Caption{level, middle, std::clamp(0.27F * size, 8.0F, 12.0F)});
        return shapes;
    }
    append(shapes, draw_icon(node.icon, {middle.x, middle.y - 0.09F * size}, 0.31F * size, {role}));
    shapes.emplace_back(shape::Caption{level, {center.x, center.y + 0.06F * size}});
    return shapes;
}

ui::Board::Piece piece(const Desktop& state, const PositionedNode& node, Shapes shapes) {
    const auto size = static_cast<float>(node.size_px);
    ui::Board::Piece piece{.key = std::visit([](const auto& id) { return std::string(id.text()); }, node.id),
                           .shapes = std::move(shapes),
                           .center = point(node.center()),
                           .corner = point({node.x_px, node.y_px}),
                           .width = size,
                           .height = size + kNameOverhangPx,
                           .press = when_ready(state, intent::FocusNode(node.id))};
    const auto* device = std::get_if<model::DeviceId>(&node.id);
    if (device && node.draggable) {
        piece.drop = when_ready(state, intent::PlaceAt{.device = *device,
                                                       .graph_width_px = map_width_px(state.window),
                                                       .graph_node_px = kMapNodePx,
                                                       .graph_gap_px = kMapGapPx});
    }
    return piece;
}

}  // namespace

int name_height_px(const PositionedNode& node) {
    const auto size = static_cast<float>(node.size_px);
    return static_cast<int>((0.5F + kDiscRaise - kDiscRadius) * size) + kNameOverhangPx;
}

ui::Board map_board(const Desktop& state, const ui_core::ViewState& view) {
    const ui_core::ManagerView& map = view.manager;
    const std::set<GraphNodeId> stale = stale_nodes(view);
    const Point hub = point(map.hub_center_px);
    ui::Board board{
        .pieces = {
            {.key = "hub", .shapes = ui::draw_hub(hub, static_cast<float>(map.hub_px) / 2), .center = hub}}};
    std::map<GraphNodeId, std::size_t> places;  // among the pieces
    for (const PositionedNode& node : map.nodes) {
        const std::size_t place = board.pieces.size();
        places[node.id] = place;
        if (std::holds_alternative<model::DeviceId>(node.id))
            board.links.push_back({0, place, line(ColorRole::Primary, 1.5F, node.offline)});
        board.pieces.push_back(
            piece(state, node,
                  draw_node(node, status_color(node, stale.contains(node.id)), map.selected == node.id)));
    }
    for (const ui_core::PositionedEdge& edge : map.edges) {
        const auto from = places.find(edge.from);
        const auto to = places.find(edge.to);
        if (from == places.end() || to == places.end()) continue;
        const bool offline = map.nodes[from->second - 1].offline || map.nodes[to->second - 1].offline;
        const bool is_link = std::holds_alternative<model::FleetLink>(edge.relation);
        board.links.push_back(
            {from->second, to->second,
             is_link ? line(ColorRole::Primary, 1, offline) : line(ColorRole::Secondary, 2.4F, offline)});
    }
    return board;
}

}  // namespace pelisto::desktop
