/*
 * Turns the nodes of a view into a grid of cells with rings of other devices around it, and gives
 * them their pixels. `lay_out_grid` first sorts the nodes into groups, a device with what hangs on
 * it, either placed or waiting. `fit` then tries device sizes, and for each one builds the grid
 * and, from its area, the tray. Both count from a corner at (0, 0) until the origin is known; only
 * then do the `put` functions write positions into the groups. The hub comes last, because its
 * centre is taken from those positions.
 */
#include "ui-core/grid_layout.h"

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <optional>
#include <span>
#include <utility>
#include <variant>
#include <vector>

namespace pelisto::ui_core {

using model::Cell;
using model::DeviceId;
using model::FormFactor;
using model::ScreenEdge;

namespace {

// The search for a size stops here even if the layout is still too wide; the view then becomes
// wider than the room available.
constexpr std::int64_t kSmallestCell = 40;
constexpr std::int64_t kSatelliteGap = 4;

// A device with what hangs on it.
struct Group {
    PositionedNode device;
    std::vector<PositionedNode> satellites;

    // Satellites count too, so the accessory of a watch that already hangs on a phone finds that
    // phone's group.
    bool has(const model::GraphNodeId& node) const {
        return device.id == node || std::ranges::count(satellites, node, &PositionedNode::id) > 0;
    }
};

bool is_a(const DeviceId& id, FormFactor form_factor, const MapInputs& inputs) {
    const model::DeviceRecord* device = find_device(inputs.devices, id);
    return device && device->fields.form_factor == form_factor;
}

// The phone that a watch hangs on: one that it is linked to directly, if there is any.
std::optional<model::GraphNodeId> phone_of(const DeviceId& watch, const model::FleetGraph& graph,
                                           const MapInputs& inputs) {
    // The smallest pair of path and id wins, so the choice does not depend on the order of the
    // edges, and two links with the same path are settled by the id.
    std::optional<std::pair<model::LinkPath, DeviceId>> best;
    for (const model::GraphEdge& edge : graph.edges) {
        const auto* link = std::get_if<model::FleetLink>(&edge);
        if (!link || (link->first != watch && link->second != watch)) continue;
        const DeviceId& other = link->first == watch ? link->second : link->first;
        if (!is_a(other, FormFactor::Phone, inputs)) continue;
        const std::pair candidate{link->path, other};
        if (!best || candidate < *best) best = candidate;
    }
    if (!best) return std::nullopt;
    return best->second;
}

std::vector<Group> placed_by_rows(const std::vector<PositionedNode>& nodes,
                                  const model::DeviceArrangement& arrangement) {
    std::vector<Group> placed;
    for (const PositionedNode& node : nodes) {
        const auto* device = std::get_if<DeviceId>(&node.id);
        const std::optional<Cell> cell = device ? arrangement.cell_of(*device) : std::nullopt;
        // The node is copied and stays in `nodes`; `hand_out` later skips it by the same look into
        // the arrangement. Both must therefore be given the same one.
        if (cell) placed.emplace_back(node).device.cell = cell;
    }
    std::ranges::sort(placed, {},
                      [](const Group& one) { return std::pair(one.device.cell->y, one.device.cell->x); });
    return placed;
}

// The pointer is into the vector, so it holds only until a group is added to it.
Group* group_of(std::vector<Group>& groups, const model::GraphNodeId& node) {
    const auto found = std::ranges::find_if(groups, [&](const Group& group) { return group.has(node); });
    return found == groups.end() ? nullptr : &*found;
}

// Hangs each node without a cell on what it belongs to: a watch on a phone that has one, an accessory on its
// device wherever that is. Returns the devices that are left: the tray. Those with accessories come first, so
// that further out nothing needs room under it.
std::vector<Group> hand_out(std::vector<PositionedNode> nodes, const model::FleetGraph& graph,
                            const MapInputs& inputs, std::vector<Group>& placed) {
    std::vector<Group> tray;
    for (PositionedNode& node : nodes) {
        const auto* device = std::get_if<DeviceId>(&node.id);
        // Already copied into `placed`; without this the device would appear twice.
        if (device && inputs.arrangement.cell_of(*device)) continue;
        std::optional<model::GraphNodeId> owner = node.satellite_of;
        // For a watch the phone replaces any owner it came with, and a watch with no linked phone
        // has none.
        if (device && is_a(*device, FormFactor::Watch, inputs)) owner = phone_of(*device, graph, inputs);

        Group* host = owner ? group_of(placed, *owner) : nullptr;
        // Only accessories look for a host in the tray; a watch whose phone has no cell gets a
        // place of its own. An owner without a cell is found only if it came earlier in `nodes`.
        if (!host && owner && !device) host = group_of(tray, *owner);
        if (host) {
            // Names the device of the group as the owner, which may differ from the one looked up,
            // as with an accessory of a watch on a phone.
            host->satellites.emplace_back(std::move(node)).satellite_of = host->device.id;
        } else {
            tray.emplace_back(std::move(node)).device.tray = true;
        }
    }
    std::ranges::stable_partition(tray, [](const Group& group) { return !group.satellites.empty(); });
    return tray;
}

// How much higher a row is for what hangs under its devices, two by two.
std::int64_t band_under(std::span<const Group> groups, const GridGeometry& grid) {
    std::size_t most = 0;
    for (const Group& group : groups) most = std::max(most, group.satellites.size());
    if (most == 0) return 0;
    const auto pairs = static_cast<std::int64_t>((most + 1) / 2);
    // The gap after the last line is taken off again. Three satellites of 26 with a gap of 16 make
    // two lines: 8 + 2 * 30 - 4 = 64.
    return grid.gap_px / 2 + pairs * (grid.satellite_px + kSatelliteGap) - kSatelliteGap;
}

// Room for the hub in the middle of the devices: between two columns or rows where their number is even, else
// beside the device that stands there.
void add_lanes(GridGeometry& grid, const std::vector<Group>& placed) {
    const std::int32_t columns = grid.max_cell.x - grid.min_cell.x + 1;
    const std::int32_t rows = grid.max_cell.y - grid.min_cell.y + 1;
    const Cell middle{grid.min_cell.x + columns / 2, grid.min_cell.y + rows / 2};
    // Only odd numbers of both columns and rows have a cell in the exact middle, and it may be
    // empty.
    const bool taken =
        columns % 2 == 1 && rows % 2 == 1 &&
        std::ranges::any_of(placed, [&](const Group& one) { return one.device.cell == middle; });

    const std::int64_t hub = grid.cell_px / 2 + 2;
    // The two pitches differ by just the band under a row, so `pitch_y_px` must already include it
    // here.
    const std::int64_t band = grid.pitch_y_px - grid.pitch_x_px;
    if (columns % 2 == 0) {
        grid.lane_x = {middle.x - 1, hub};
    } else if (taken && columns > 1) {
        // The extra pitch moves the centre of all devices past the middle one. With three columns,
        // devices of 56 and a gap of 16, the lane is 72 + 30 = 102 and the last column starts at
        // 246. The centre is then (0 + 302) / 2 = 151, and the hub of 28 starts at 137, clear of
        // the middle device that ends at 128.
        grid.lane_x = {middle.x, grid.pitch_x_px + hub};
    } else if (taken && rows == 1) {
        grid.lane_x = {middle.x, grid.gap_px + hub};
    }
    if (rows % 2 == 0) {
        // The band is in the pitch already. Counting it again moves the centre down by one whole
        // band, so the hub stands below the satellites of the row above it.
        grid.lane_y = {middle.y - 1, band + hub};
    } else if (taken && rows > 1 && columns == 1) {
        grid.lane_y = {middle.y, grid.pitch_x_px + 2 * band + hub};
    }
}

void add_spare_cells(GridGeometry& grid) {
    // Where there is no further cell in that direction, the border stays as it is.
    const auto step = [](Cell& cell, ScreenEdge edge) { cell = cell.step(edge).value_or(cell); };
    step(grid.min_cell, ScreenEdge::Left);
    step(grid.min_cell, ScreenEdge::Top);
    step(grid.max_cell, ScreenEdge::Right);
    step(grid.max_cell, ScreenEdge::Bottom);
}

// The grid for devices of that size, with the corner of its area at (0, 0).
GridGeometry make_grid(const std::vector<Group>& placed, std::int64_t cell, const MapInputs& inputs) {
    // Needs at least one placed device, since the borders start from the first one and grow from
    // there.
    GridGeometry grid{.min_cell = *placed.front().device.cell,
                      .max_cell = *placed.front().device.cell,
                      .cell_px = cell,
                      .gap_px = inputs.gap_px,
                      .pitch_x_px = cell + inputs.gap_px,
                      .pitch_y_px = cell + inputs.gap_px,
                      .satellite_px = (cell - kSatelliteGap) / 2};
    // `band_under` reads `gap_px` and `satellite_px`, which are set by now. The satellite size
    // lets two of them and their gap fill the width of a device: (56 - 4) / 2 = 26.
    grid.pitch_y_px += band_under(placed, grid);
    for (const auto& [device, satellites] : placed) {
        grid.min_cell = {std::min(grid.min_cell.x, device.cell->x),
                         std::min(grid.min_cell.y, device.cell->y)};
        grid.max_cell = {std::max(grid.max_cell.x, device.cell->x),
                         std::max(grid.max_cell.y, device.cell->y)};
    }
    add_lanes(grid, placed);
    // Comes after the lanes: with the spare cells counted, a single device would look like the
    // middle of three columns and three rows, and get another lane.
    if (inputs.dragging) add_spare_cells(grid);

    const auto extent = [&](std::int32_t cells, std::int64_t pitch, const std::optional<GridLane>& lane) {
        // No gap follows the last cell, but the band under the last row stays in. Two columns with
        // a pitch of 72 and a lane of 30 take 144 - 16 + 30 = 158.
        return cells * pitch - inputs.gap_px + (lane ? lane->px : 0);
    };
    grid.area_px.right = extent(grid.max_cell.x - grid.min_cell.x + 1, grid.pitch_x_px, grid.lane_x);
    grid.area_px.bottom = extent(grid.max_cell.y - grid.min_cell.y + 1, grid.pitch_y_px, grid.lane_y);
    return grid;
}

// The places on the border of an area, clockwise from its top left corner. A pitch is what one takes with the
// gap to the next, so the area ends with a gap too.
std::vector<Point> places_along(const Area& ring, Point pitch) {
    std::vector<Point> places;
    const std::int64_t right = ring.right - pitch.x;
    const std::int64_t bottom = ring.bottom - pitch.y;
    for (std::int64_t x = ring.left; x <= right; x += pitch.x) places.emplace_back(x, ring.top);
    std::vector<std::int64_t> rows;
    // The sides leave out the first and the last row, which the top and the bottom fill. The
    // bottom is filled from the right, so room that is no full pitch is left at the end of each
    // run.
    for (std::int64_t y = ring.top + pitch.y; y + pitch.y <= bottom; y += pitch.y) rows.push_back(y);
    for (const std::int64_t y : rows) places.emplace_back(right, y);
    for (std::int64_t x = right; x >= ring.left; x -= pitch.x) places.emplace_back(x, bottom);
    for (auto y = rows.rbegin(); y != rows.rend(); ++y) places.emplace_back(ring.left, *y);
    return places;
}

struct Tray {
    // Counted from the corner of the grid; place i belongs to waiting group i.
    std::vector<Point> places;
    Point around_px;  // how far all its rings reach, on each side of the grid
};

// Rings around the grid. The last one is as a rule not full; its devices spread over all of it.
Tray make_tray(const GridGeometry& grid, std::span<const Group> waiting) {
    Tray tray;
    while (!waiting.empty()) {
        // The band is measured anew for the groups still waiting, so an outer ring may be lower
        // than an inner one.
        const Point pitch{grid.pitch_x_px, grid.cell_px + grid.gap_px + band_under(waiting, grid)};
        tray.around_px = {tray.around_px.x + pitch.x, tray.around_px.y + pitch.y};
        Area ring = grid.area_px.widened(tray.around_px.x, tray.around_px.y);
        // Makes up for the gap in the last pitch, so that the outermost devices end exactly
        // `around_px` beyond the grid, as `width_px` assumes.
        ring.right += grid.gap_px;
        ring.bottom += grid.gap_px;
        const std::vector<Point> places = places_along(ring, pitch);
        const std::size_t taken = std::min(places.size(), waiting.size());
        // Spreads by whole steps: three devices on eight places take 0, 2 and 5. A full ring takes
        // each place in turn.
        for (std::size_t i = 0; i < taken; ++i) tray.places.push_back(places[i * places.size() / taken]);
        waiting = waiting.subspan(taken);
    }
    return tray;
}

struct Layout {
    GridGeometry grid;
    Tray tray;

    std::int64_t width_px() const { return grid.area_px.width() + 2 * tray.around_px.x; }
};

// With the largest devices that fit into the view, from the wanted size down.
Layout fit(const std::vector<Group>& placed, const std::vector<Group>& waiting, const MapInputs& inputs) {
    const auto with_size = [&](std::int64_t size) {
        Layout layout{.grid = make_grid(placed, size, inputs)};
        layout.tray = make_tray(layout.grid, waiting);
        return layout;
    };
    // None that is larger than the whole view can fit.
    std::int64_t size = std::max(std::min(inputs.node_px, inputs.available_px), kSmallestCell);
    // Grid and tray are both built again for each size, as lanes and rings change with it. One
    // device with one waiting, a gap of 16 and 240 available: 56 needs 246, 55 needs 242, and 54
    // fits with 239.
    Layout layout = with_size(size);
    while (size > kSmallestCell && layout.width_px() > inputs.available_px) layout = with_size(--size);
    return layout;
}

void put(PositionedNode& node, Point corner, std::int64_t size) {
    node.x_px = corner.x;
    node.y_px = corner.y;
    node.size_px = size;
}

void put(Group& group, Point corner, const GridGeometry& grid) {
    put(group.device, corner, grid.cell_px);
    const std::int64_t pitch = grid.satellite_px + kSatelliteGap;
    // Must agree with `band_under`, which reserves this half gap and the lines below it. The third
    // satellite, i = 2, starts the second line.
    const std::int64_t top = corner.y + grid.cell_px + grid.gap_px / 2;
    std::int64_t i = 0;
    for (PositionedNode& satellite : group.satellites) {
        put(satellite, {corner.x + i % 2 * pitch, top + i / 2 * pitch}, grid.satellite_px);
        ++i;
    }
}

Point hub_center(const std::vector<Group>& placed, const GridGeometry& grid) {
    const PositionedNode& first = placed.front().device;
    const std::int64_t size = grid.cell_px;
    // Beside a single device, in the middle of its lane: a device of 56 with a gap of 16 puts the
    // centre at 56 + 8 + 14 + 1 = 79, and the lane runs from 56 to 102.
    if (placed.size() == 1) return {first.x_px + size + grid.gap_px / 2 + size / 4 + 1, first.center().y};
    // Measures the devices alone, because the area of the grid may also hold spare cells and
    // satellites.
    Area box{first.x_px, first.y_px, first.x_px, first.y_px};
    for (const auto& [device, satellites] : placed) {
        box = {std::min(box.left, device.x_px), std::min(box.top, device.y_px),
               std::max(box.right, device.x_px + size), std::max(box.bottom, device.y_px + size)};
    }
    return box.center();
}

}  // namespace

bool lay_out_grid(ManagerView& view, const model::FleetGraph& graph, const MapInputs& inputs) {
    std::vector<Group> placed = placed_by_rows(view.nodes, inputs.arrangement);
    if (placed.empty()) return false;
    // Empties `view.nodes`, which is filled again below; the placed devices are already copies.
    std::vector<Group> waiting = hand_out(std::exchange(view.nodes, {}), graph, inputs, placed);

    auto [grid, tray] = fit(placed, waiting, inputs);
    const std::int64_t width = grid.area_px.width();
    const std::int64_t height = grid.area_px.height();
    view.width_px = std::max(inputs.available_px, width + 2 * tray.around_px.x);
    view.height_px = height + 2 * tray.around_px.y;
    // Centres the grid across the view. A grid of 102 in a view of 1000 starts at 449.
    const Point origin{(view.width_px - width) / 2, tray.around_px.y};
    grid.origin_px = origin;
    grid.area_px = {origin.x, origin.y, origin.x + width, origin.y + height};

    for (Group& one : placed) {
        const Cell cell = *one.device.cell;
        put(one, {grid.column_x(cell.x), grid.row_y(cell.y)}, grid);
    }
    for (std::size_t i = 0; i < waiting.size(); ++i)
        put(waiting[i], {origin.x + tray.places[i].x, origin.y + tray.places[i].y}, grid);

    view.nodes.reserve(graph.nodes.size());
    for (std::vector<Group>* groups : {&placed, &waiting}) {
        // Devices are copied, since `hub_center` still reads `placed` below; satellites are not
        // needed again and are moved.
        for (const Group& one : *groups) view.nodes.push_back(one.device);
        for (Group& one : *groups) std::ranges::move(one.satellites, std::back_inserter(view.nodes));
    }

    view.mode = MapMode::Placed;
    view.hub_center_px = hub_center(placed, grid);
    view.hub_px = grid.cell_px / 2;
    view.grid = grid;
    view.editable = inputs.editable;
    return true;
}

}  // namespace pelisto::ui_core
