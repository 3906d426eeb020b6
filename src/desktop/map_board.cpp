/*
 * Turns the manager view into a board of pieces and links. The hub becomes piece 0 and the nodes
 * follow in their order in the view, so a piece's number less one is its node's place; links name
 * their ends by these numbers, and pushing anything else in between would break both. A node's
 * colour comes from its battery state and runs through disc, ring and icon. Presses and drops are
 * wrapped with the desktop's state, while the drawing itself depends on the view alone.
 */
#include "desktop/map_board.h"

#include "desktop/icons.h"
#include "desktop/view_blocks.h"
#include "ui/sign.h"

#include <algorithm>
#include <cmath>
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

// A dashed line is also fainter, 0.38 against 0.75, so an offline end shows twice.
ui::Pen line(ColorRole role, float width, bool dashed) {
    return {.ink = {role, dashed ? 0.38F : 0.75F}, .width = width, .dashed = dashed};
}

// To the hub. Where many run beside each other, they step back behind the devices.
ui::Pen spoke(const PositionedNode& node, const ui_core::ManagerView& map) {
    // Counts accessories too, though they get no spoke. Above 20 nodes the fainter ink replaces
    // that of dashed lines as well, and offline then shows by the dashes alone.
    constexpr std::size_t many = 20;
    ui::Pen pen = line(ColorRole::Primary, 1.5F, node.offline);
    if (map.nodes.size() > many) pen.ink.alpha = 0.2F;
    return pen;
}

void append(Shapes& all, const Shapes& more) {
    all.insert(all.end(), more.begin(), more.end());
}

Point point(ui_core::Point whole) {
    return {static_cast<float>(whole.x), static_cast<float>(whole.y)};
}

// A device may have no battery reading, and then it isn't stale; an accessory has one in any case.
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

// The order decides: a stale reading is grey even while charging, and charging hides a low level.
// Otherwise 21 gives Primary, 20 and 11 Tertiary, 10 Error. An unknown level looks like a good
// one.
ColorRole status_color(const PositionedNode& node, bool stale) {
    if (stale) return ColorRole::Outline;
    if (node.charging) return ColorRole::Secondary;
    if (!node.level || *node.level > 20) return ColorRole::Primary;
    return *node.level > 10 ? ColorRole::Tertiary : ColorRole::Error;
}

// Of a node's size. The disc stands a little above its middle, for the name below it.
constexpr float kDiscRadius = 0.37F;
// For a node of 84 the disc's middle lies 8.4 above the centre and its radius is 31.08, so it ends
// 64.68 below the node's top.
constexpr float kDiscRaise = 0.1F;
constexpr float kRingRadius = 0.36F;

// A smaller one has no room for the battery level with its sign, for both level and icon, or for any text.
constexpr float kSmallestWithSign = 64;
constexpr float kSmallestWithIcon = 54;
constexpr float kSmallestWithLevel = 28;

// What the ring leaves free at the height of a line, below or above its middle.
float width_in_ring(float radius, float line_middle, float line_height) {
    constexpr float ring = 3;
    // The edge of the line farther from the middle has the shorter chord, so that one counts. With
    // radius 30.24, a middle 13.44 below and height 8.4 it lies at 17.64, which leaves about 41.5
    // in width.
    const float farthest = std::abs(line_middle) + line_height / 2;
    // A line that reaches past the circle would give a negative root; it gets width 0 instead.
    return 2 * std::sqrt(std::max(0.0F, (radius - ring) * (radius - ring) - farthest * farthest));
}

// The node must have a level, as it is read without a check.
void draw_level(Shapes& shapes, const PositionedNode& node, Point middle, ColorRole role) {
    const auto size = static_cast<float>(node.size_px);
    const float radius = kRingRadius * size;
    append(shapes, draw_ring(middle, radius, *node.level, role));
    // From 54 up the icon sits above the level; from 28 the level stands alone in the middle;
    // below that the ring is all there is.
    const bool has_icon = size >= kSmallestWithIcon;
    if (has_icon)
        append(shapes, draw_icon(node.icon, {middle.x, middle.y - 0.09F * size}, 0.31F * size, {role}));
    if (size < kSmallestWithLevel) return;
    const float below = has_icon ? 0.16F * size : 0;
    constexpr float letters = 12;
    // The sign goes before the number, as Turkish writes it: "%87" at size 64, "87" at 63.
    std::string level = (size < kSmallestWithSign ? "" : "%") + std::to_string(*node.level);
    if (node.charging && has_icon) level = "ϟ " + level;  // the others tell it by their colour
    shapes.emplace_back(shape::Caption{.text = level,
                                       .center = {middle.x, middle.y + below},
                                       .size = letters,
                                       .width = width_in_ring(radius, below, 0.7F * letters)});
}

// As large as the neighbours of a node allow.
shape::Label label(const PositionedNode& node, const ui_core::ManagerView& map) {
    const auto size = static_cast<float>(node.size_px);
    // The name may use the gap to the next node except for 4 pixels: 96 for a node of 84.
    shape::Label label{.text = node.display_name, .width = size + kMapGapPx - 4, .lines = 2};
    if (!node.satellite_of && size < kSmallestWithIcon) label.size = 10;
    if (!map.grid) return label;
    // Satellites lie below their node, where a second line of its name would run into them.
    const auto has_below = [&](const PositionedNode& other) { return other.satellite_of == node.id; };
    if (node.satellite_of || std::ranges::any_of(map.nodes, has_below)) label.lines = 1;
    const auto is_beside = [&](const PositionedNode& other) {
        // Beside means in the same row and of the same parent; without the last test a node would
        // be its own neighbour.
        return other.satellite_of == node.satellite_of && other.y_px == node.y_px && other.id != node.id;
    };
    if (!node.satellite_of) return label;
    const bool has_neighbour = std::ranges::any_of(map.nodes, is_beside);
    // With a neighbour the name gets 3 pixels more than the node, alone it gets 20.
    label.width = size + (has_neighbour ? 3.0F : 20.0F);
    if (has_neighbour) label.size = 10;
    return label;
}

// Shapes are painted in this order, so the disc must come first or it would cover the rest.
Shapes draw_node(const PositionedNode& node, const ui_core::ManagerView& map, ColorRole role) {
    const auto size = static_cast<float>(node.size_px);
    const Point center = point(node.center());
    const Point middle{center.x, center.y - kDiscRaise * size};  // of the disc
    Shapes shapes = ui::draw_disc(middle, kDiscRadius * size, role);
    // At 0.41 of the size the mark of the selection runs outside both disc and battery ring.
    if (map.selected == node.id) {
        shapes.emplace_back(
            shape::Arc{middle, 0.41F * size, {.ink = {ColorRole::Primary}, .width = 2, .round = false}});
    }
    if (node.level) {
        draw_level(shapes, node, middle, role);
    } else {
        append(shapes, draw_icon(node.icon, middle, 0.31F * size, {role}));
    }
    shape::Label name = label(node, map);
    // The painter takes this height as the top of the first line, not as its middle.
    name.center = {center.x, middle.y + kDiscRadius * size + 3};
    shapes.emplace_back(std::move(name));
    return shapes;
}

ui::Board::Piece piece(const Desktop& state, const PositionedNode& node, Shapes shapes) {
    const auto size = static_cast<float>(node.size_px);
    // The height includes the name's overhang, while centre and corner are those of the node
    // itself.
    ui::Board::Piece piece{.key = std::visit([](const auto& id) { return std::string(id.text()); }, node.id),
                           .shapes = std::move(shapes),
                           .center = point(node.center()),
                           .corner = point({node.x_px, node.y_px}),
                           .width = size,
                           .height = size + kNameOverhangPx,
                           .press = when_ready(state, intent::FocusNode(node.id))};
    // An accessory can't be dropped, since the intent names a device.
    const auto* device = std::get_if<model::DeviceId>(&node.id);
    if (device && node.draggable) {
        piece.drop =
            when_ready(state, intent::PlaceAt{.device = *device,
                                              .graph_width_px = map_width_px(state.window),
                                              .graph_node_px = static_cast<std::uint32_t>(node.size_px),
                                              .graph_gap_px = kMapGapPx});
    }
    return piece;
}

}  // namespace

ui::Board map_board(const Desktop& state, const ui_core::ViewState& view) {
    const ui_core::ManagerView& map = view.manager;
    const std::set<GraphNodeId> stale = stale_nodes(view);
    const Point hub = point(map.hub_center_px);
    ui::Board board{
        .pieces = {
            {.key = "hub", .shapes = ui::draw_hub(hub, static_cast<float>(map.hub_px) / 2), .center = hub}}};
    std::map<GraphNodeId, std::size_t> places;  // among the pieces
    for (const PositionedNode& node : map.nodes) {
        // Taken before the piece is pushed, so it is the number the piece will get.
        const std::size_t place = board.pieces.size();
        places[node.id] = place;
        if (std::holds_alternative<model::DeviceId>(node.id))
            board.links.push_back({0, place, spoke(node, map)});
        const ColorRole color = status_color(node, stale.contains(node.id));
        board.pieces.push_back(piece(state, node, draw_node(node, map, color)));
    }
    for (const ui_core::PositionedEdge& edge : map.edges) {
        const auto from = places.find(edge.from);
        const auto to = places.find(edge.to);
        // An edge to something that isn't on the map is left out.
        if (from == places.end() || to == places.end()) continue;
        // Less one for the hub. One offline end is enough to dash the line.
        const bool offline = map.nodes[from->second - 1].offline || map.nodes[to->second - 1].offline;
        const bool is_link = std::holds_alternative<model::FleetLink>(edge.relation);
        // Links within the fleet are thin; other relations are thicker and in the second colour.
        board.links.push_back(
            {from->second, to->second,
             is_link ? line(ColorRole::Primary, 1, offline) : line(ColorRole::Secondary, 2.4F, offline)});
    }
    return board;
}

}  // namespace pelisto::desktop
