#include "ui-core/grid_layout.h"

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <optional>
#include <utility>
#include <variant>
#include <vector>

namespace pelisto::ui_core {

using model::Cell;
using model::DeviceId;
using model::FormFactor;
using model::ScreenEdge;

namespace {

constexpr std::int64_t kSmallestCell = 40;
constexpr std::int64_t kSatelliteGap = 4;

struct Placed {
    PositionedNode device;
    std::vector<PositionedNode> satellites;
};

bool is_a(const DeviceId& id, FormFactor form_factor, const MapInputs& inputs) {
    const model::DeviceRecord* device = find_device(inputs.devices, id);
    return device && device->fields.form_factor == form_factor;
}

// The phone that a watch hangs on: one that it is linked to directly, if there is any.
std::optional<model::GraphNodeId> phone_of(const DeviceId& watch, const model::FleetGraph& graph,
                                           const MapInputs& inputs) {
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

std::vector<Placed> placed_by_rows(const std::vector<PositionedNode>& nodes,
                                   const model::DeviceArrangement& arrangement) {
    std::vector<Placed> placed;
    for (const PositionedNode& node : nodes) {
        const auto* device = std::get_if<DeviceId>(&node.id);
        const std::optional<Cell> cell = device ? arrangement.cell_of(*device) : std::nullopt;
        if (cell) placed.emplace_back(node).device.cell = cell;
    }
    std::ranges::sort(placed, {},
                      [](const Placed& one) { return std::pair(one.device.cell->y, one.device.cell->x); });
    return placed;
}

// Gives each node without a cell to the placed device that it hangs on. Returns the others: the tray.
std::vector<PositionedNode> hand_out(std::vector<PositionedNode> nodes, const model::FleetGraph& graph,
                                     const MapInputs& inputs, std::vector<Placed>& placed) {
    std::vector<PositionedNode> tray;
    tray.reserve(nodes.size());
    for (PositionedNode& node : nodes) {
        const auto* device = std::get_if<DeviceId>(&node.id);
        if (device && inputs.arrangement.cell_of(*device)) continue;
        std::optional<model::GraphNodeId> owner = node.satellite_of;
        if (device && is_a(*device, FormFactor::Watch, inputs)) owner = phone_of(*device, graph, inputs);

        const auto host = std::ranges::find(placed, owner, [](const Placed& one) { return one.device.id; });
        if (host != placed.end()) {
            host->satellites.emplace_back(std::move(node)).satellite_of = owner;
        } else {
            PositionedNode& waiting = tray.emplace_back(std::move(node));
            waiting.satellite_of.reset();
            waiting.tray = true;
        }
    }
    return tray;
}

// Room for the hub in the middle of the devices: between two columns or rows where their number is even, else
// beside the device that stands there.
void add_lanes(GridGeometry& grid, const std::vector<Placed>& placed) {
    const std::int32_t columns = grid.max_cell.x - grid.min_cell.x + 1;
    const std::int32_t rows = grid.max_cell.y - grid.min_cell.y + 1;
    const Cell middle{grid.min_cell.x + columns / 2, grid.min_cell.y + rows / 2};
    const bool taken =
        columns % 2 == 1 && rows % 2 == 1 &&
        std::ranges::any_of(placed, [&](const Placed& one) { return one.device.cell == middle; });

    const std::int64_t hub = grid.cell_px / 2 + 2;
    const std::int64_t band = grid.pitch_y_px - grid.pitch_x_px;
    if (columns % 2 == 0) {
        grid.lane_x = {middle.x - 1, hub};
    } else if (taken && columns > 1) {
        grid.lane_x = {middle.x, grid.pitch_x_px + hub};
    } else if (taken && rows == 1) {
        grid.lane_x = {middle.x, grid.gap_px + hub};
    }
    if (rows % 2 == 0) {
        grid.lane_y = {middle.y - 1, band + hub};
    } else if (taken && rows > 1 && columns == 1) {
        grid.lane_y = {middle.y, grid.pitch_x_px + 2 * band + hub};
    }
}

void add_spare_cells(GridGeometry& grid) {
    const auto step = [](Cell& cell, ScreenEdge edge) { cell = cell.step(edge).value_or(cell); };
    step(grid.min_cell, ScreenEdge::Left);
    step(grid.min_cell, ScreenEdge::Top);
    step(grid.max_cell, ScreenEdge::Right);
    step(grid.max_cell, ScreenEdge::Bottom);
}

// The grid for devices of that size, with the corner of its area at (0, 0).
GridGeometry make_grid(const std::vector<Placed>& placed, std::int64_t cell, const MapInputs& inputs) {
    GridGeometry grid{.min_cell = *placed.front().device.cell,
                      .max_cell = *placed.front().device.cell,
                      .cell_px = cell,
                      .gap_px = inputs.gap_px,
                      .pitch_x_px = cell + inputs.gap_px,
                      .pitch_y_px = cell + inputs.gap_px,
                      .satellite_px = (cell - kSatelliteGap) / 2};
    std::size_t most_satellites = 0;
    for (const auto& [device, satellites] : placed) {
        most_satellites = std::max(most_satellites, satellites.size());
        grid.min_cell = {std::min(grid.min_cell.x, device.cell->x),
                         std::min(grid.min_cell.y, device.cell->y)};
        grid.max_cell = {std::max(grid.max_cell.x, device.cell->x),
                         std::max(grid.max_cell.y, device.cell->y)};
    }
    if (most_satellites > 0) {
        const auto pairs = static_cast<std::int64_t>((most_satellites + 1) / 2);  // they hang two by two
        grid.pitch_y_px += inputs.gap_px / 2 + pairs * (grid.satellite_px + kSatelliteGap) - kSatelliteGap;
    }
    add_lanes(grid, placed);
    if (inputs.dragging) add_spare_cells(grid);

    const auto extent = [&](std::int32_t cells, std::int64_t pitch, const std::optional<GridLane>& lane) {
        return cells * pitch - inputs.gap_px + (lane ? lane->px : 0);
    };
    grid.area_px.right = extent(grid.max_cell.x - grid.min_cell.x + 1, grid.pitch_x_px, grid.lane_x);
    grid.area_px.bottom = extent(grid.max_cell.y - grid.min_cell.y + 1, grid.pitch_y_px, grid.lane_y);
    return grid;
}

// The places on the border of an area for squares of that size, clockwise from its top left corner.
std::vector<Point> places_along(const Area& ring, std::int64_t size, std::int64_t pitch) {
    std::vector<Point> places;
    const std::int64_t right = ring.right - size;
    const std::int64_t bottom = ring.bottom - size;
    for (std::int64_t x = ring.left; x <= right; x += pitch) places.emplace_back(x, ring.top);
    std::vector<std::int64_t> rows;
    for (std::int64_t y = ring.top + pitch; y + pitch <= bottom; y += pitch) rows.push_back(y);
    for (const std::int64_t y : rows) places.emplace_back(right, y);
    for (std::int64_t x = right; x >= ring.left; x -= pitch) places.emplace_back(x, bottom);
    for (auto y = rows.rbegin(); y != rows.rend(); ++y) places.emplace_back(ring.left, *y);
    return places;
}

struct Tray {
    std::vector<Point> places;
    std::int64_t width_px = 0;  // of all its rings, on each side of the grid
};

// Rings around the grid. The last one is as a rule not full; its nodes spread over all of it.
Tray make_tray(const GridGeometry& grid, std::size_t nodes) {
    Tray tray;
    while (tray.places.size() < nodes) {
        tray.width_px += grid.pitch_x_px;
        const std::vector<Point> ring =
            places_along(grid.area_px.widened(tray.width_px, tray.width_px), grid.cell_px, grid.pitch_x_px);
        const std::size_t taken = std::min(ring.size(), nodes - tray.places.size());
        for (std::size_t i = 0; i < taken; ++i) tray.places.push_back(ring[i * ring.size() / taken]);
    }
    return tray;
}

struct Layout {
    GridGeometry grid;
    Tray tray;

    std::int64_t width_px() const { return grid.area_px.width() + 2 * tray.width_px; }
};

// With the largest devices that fit into the view, from the wanted size down.
Layout fit(const std::vector<Placed>& placed, std::size_t waiting, const MapInputs& inputs) {
    const auto with_size = [&](std::int64_t size) {
        Layout layout{.grid = make_grid(placed, size, inputs)};
        layout.tray = make_tray(layout.grid, waiting);
        return layout;
    };
    // None that is larger than the whole view can fit.
    std::int64_t size = std::max(std::min(inputs.node_px, inputs.available_px), kSmallestCell);
    Layout layout = with_size(size);
    while (size > kSmallestCell && layout.width_px() > inputs.available_px) layout = with_size(--size);
    return layout;
}

void put(PositionedNode& node, Point corner, std::int64_t size) {
    node.x_px = corner.x;
    node.y_px = corner.y;
    node.size_px = size;
}

void put_satellites(Placed& placed, const GridGeometry& grid) {
    const std::int64_t pitch = grid.satellite_px + kSatelliteGap;
    const std::int64_t left = placed.device.x_px;
    const std::int64_t top = placed.device.y_px + grid.cell_px + grid.gap_px / 2;
    std::int64_t i = 0;
    for (PositionedNode& satellite : placed.satellites) {
        put(satellite, {left + i % 2 * pitch, top + i / 2 * pitch}, grid.satellite_px);
        ++i;
    }
}

Point hub_center(const std::vector<Placed>& placed, const GridGeometry& grid) {
    const PositionedNode& first = placed.front().device;
    const std::int64_t size = grid.cell_px;
    if (placed.size() == 1) return {first.x_px + size + grid.gap_px / 2 + size / 4 + 1, first.center().y};
    Area box{first.x_px, first.y_px, first.x_px, first.y_px};
    for (const auto& [device, satellites] : placed) {
        box = {std::min(box.left, device.x_px), std::min(box.top, device.y_px),
               std::max(box.right, device.x_px + size), std::max(box.bottom, device.y_px + size)};
    }
    return box.center();
}

}  // namespace

bool lay_out_grid(ManagerView& view, const model::FleetGraph& graph, const MapInputs& inputs) {
    std::vector<Placed> placed = placed_by_rows(view.nodes, inputs.arrangement);
    if (placed.empty()) return false;
    std::vector<PositionedNode> waiting = hand_out(std::exchange(view.nodes, {}), graph, inputs, placed);

    auto [grid, tray] = fit(placed, waiting.size(), inputs);
    const std::int64_t width = grid.area_px.width();
    const std::int64_t height = grid.area_px.height();
    view.width_px = std::max(inputs.available_px, width + 2 * tray.width_px);
    view.height_px = height + 2 * tray.width_px;
    const Point origin{(view.width_px - width) / 2, tray.width_px};
    grid.origin_px = origin;
    grid.area_px = {origin.x, origin.y, origin.x + width, origin.y + height};

    for (Placed& one : placed) {
        const Cell cell = *one.device.cell;
        put(one.device, {grid.column_x(cell.x), grid.row_y(cell.y)}, grid.cell_px);
        put_satellites(one, grid);
    }
    for (std::size_t i = 0; i < waiting.size(); ++i) {
        put(waiting[i], {origin.x + tray.places[i].x, origin.y + tray.places[i].y}, grid.cell_px);
    }

    view.nodes.reserve(graph.nodes.size());
    for (const Placed& one : placed) view.nodes.push_back(one.device);
    for (Placed& one : placed) std::ranges::move(one.satellites, std::back_inserter(view.nodes));
    std::ranges::move(waiting, std::back_inserter(view.nodes));

    view.mode = MapMode::Placed;
    view.hub_center_px = hub_center(placed, grid);
    view.hub_px = grid.cell_px / 2;
    view.grid = grid;
    view.editable = inputs.editable;
    return true;
}

}  // namespace pelisto::ui_core
