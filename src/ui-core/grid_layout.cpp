#include "ui-core/grid_layout.h"

#include <algorithm>
#include <cstddef>
#include <limits>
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

bool is_a(const DeviceId& device, FormFactor form_factor, const MapInputs& inputs) {
    const auto found = inputs.form_factors.find(device);
    return found != inputs.form_factors.end() && found->second == form_factor;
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
                                   const model::DeviceArrangement& placement) {
    std::vector<Placed> placed;
    for (const PositionedNode& node : nodes) {
        const auto* device = std::get_if<DeviceId>(&node.id);
        const std::optional<Cell> cell = device ? placement.cell_of(*device) : std::nullopt;
        if (cell) placed.emplace_back(node).device.cell = cell;
    }
    std::ranges::sort(placed, {},
                      [](const Placed& one) { return std::pair(one.device.cell->y, one.device.cell->x); });
    return placed;
}

// Gives each node without a cell to the placed device that it hangs on. Returns the others: the tray.
std::vector<PositionedNode> hand_out(const std::vector<PositionedNode>& nodes, const model::FleetGraph& graph,
                                     const MapInputs& inputs, std::vector<Placed>& placed) {
    std::vector<PositionedNode> tray;
    for (const PositionedNode& node : nodes) {
        const auto* device = std::get_if<DeviceId>(&node.id);
        if (device && inputs.placement.cell_of(*device)) continue;
        std::optional<model::GraphNodeId> owner = node.satellite_of;
        if (device && is_a(*device, FormFactor::Watch, inputs)) owner = phone_of(*device, graph, inputs);

        const auto host = std::ranges::find(placed, owner, [](const Placed& one) { return one.device.id; });
        if (host != placed.end()) {
            host->satellites.emplace_back(node).satellite_of = owner;
        } else {
            PositionedNode& waiting = tray.emplace_back(node);
            waiting.satellite_of.reset();
            waiting.tray = true;
        }
    }
    return tray;
}

// The columns or the rows from the first to the last that is taken.
struct Span {
    std::int32_t first = std::numeric_limits<std::int32_t>::max();
    std::int32_t last = std::numeric_limits<std::int32_t>::min();

    void include(std::int32_t index) {
        first = std::min(first, index);
        last = std::max(last, index);
    }
    std::int32_t count() const { return last - first + 1; }
    std::int32_t middle() const { return first + count() / 2; }
};

void add_spare_cells(GridGeometry& grid) {
    const auto step = [](Cell& cell, ScreenEdge edge) { cell = cell.step(edge).value_or(cell); };
    step(grid.min_cell, ScreenEdge::Left);
    step(grid.min_cell, ScreenEdge::Top);
    step(grid.max_cell, ScreenEdge::Right);
    step(grid.max_cell, ScreenEdge::Bottom);
}

// The grid for devices of that size, with the corner of its area at (0, 0).
GridGeometry make_grid(const std::vector<Placed>& placed, std::int64_t cell, const MapInputs& inputs) {
    const std::int64_t gap = inputs.gap_px;
    const std::int64_t satellite = (cell - kSatelliteGap) / 2;
    std::size_t most_satellites = 0;
    Span columns;
    Span rows;
    for (const auto& [device, satellites] : placed) {
        most_satellites = std::max(most_satellites, satellites.size());
        columns.include(device.cell->x);
        rows.include(device.cell->y);
    }
    const auto pairs = static_cast<std::int64_t>((most_satellites + 1) / 2);  // satellites hang two by two
    const std::int64_t band = pairs > 0 ? gap / 2 + pairs * (satellite + kSatelliteGap) - kSatelliteGap : 0;

    GridGeometry grid{.min_cell = {columns.first, rows.first},
                      .max_cell = {columns.last, rows.last},
                      .cell_px = cell,
                      .gap_px = gap,
                      .pitch_x_px = cell + gap,
                      .pitch_y_px = cell + gap + band,
                      .satellite_px = satellite};

    // The hub stands in the middle: between two columns or rows where their number is even, else beside the
    // device that is there.
    const std::int64_t hub = cell / 2 + 2;
    const Cell middle{columns.middle(), rows.middle()};
    const bool taken =
        columns.count() % 2 == 1 && rows.count() % 2 == 1 &&
        std::ranges::any_of(placed, [&](const Placed& one) { return one.device.cell == middle; });
    if (columns.count() % 2 == 0) {
        grid.lane_x = {middle.x - 1, hub};
    } else if (taken && columns.count() > 1) {
        grid.lane_x = {middle.x, gap + cell + hub};
    } else if (taken && rows.count() == 1) {
        grid.lane_x = {middle.x, gap + hub};
    }
    if (rows.count() % 2 == 0) {
        grid.lane_y = {middle.y - 1, band + hub};
    } else if (taken && rows.count() > 1 && columns.count() == 1) {
        grid.lane_y = {middle.y, gap + cell + 2 * band + hub};
    }

    if (inputs.dragging) add_spare_cells(grid);
    grid.area_px.right =
        grid.pitch_x_px * (grid.max_cell.x - grid.min_cell.x + 1) - gap + (grid.lane_x ? grid.lane_x->px : 0);
    grid.area_px.bottom =
        grid.pitch_y_px * (grid.max_cell.y - grid.min_cell.y + 1) - gap + (grid.lane_y ? grid.lane_y->px : 0);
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

void put(PositionedNode& node, Point corner, std::int64_t size) {
    node.x_px = corner.x;
    node.y_px = corner.y;
    node.size_px = size;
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
    std::vector<Placed> placed = placed_by_rows(view.nodes, inputs.placement);
    if (placed.empty()) return false;
    std::vector<PositionedNode> waiting = hand_out(view.nodes, graph, inputs, placed);

    // Devices shrink until all fits. None larger than the whole width can.
    std::int64_t size = std::max(std::min(inputs.node_px, inputs.available_px), kSmallestCell);
    GridGeometry grid = make_grid(placed, size, inputs);
    Tray tray = make_tray(grid, waiting.size());
    while (size > kSmallestCell && grid.area_px.width() + 2 * tray.width_px > inputs.available_px) {
        grid = make_grid(placed, --size, inputs);
        tray = make_tray(grid, waiting.size());
    }

    const Area area = grid.area_px;
    view.width_px = std::max(inputs.available_px, area.width() + 2 * tray.width_px);
    view.height_px = area.height() + 2 * tray.width_px;
    grid.origin_px = {(view.width_px - area.width()) / 2, tray.width_px};
    grid.area_px = {grid.origin_px.x, grid.origin_px.y, grid.origin_px.x + area.width(),
                    grid.origin_px.y + area.height()};

    view.nodes.clear();
    for (Placed& one : placed) {
        put(one.device, {grid.column_x(one.device.cell->x), grid.row_y(one.device.cell->y)}, size);
        view.nodes.push_back(one.device);
    }
    const std::int64_t satellite_pitch = grid.satellite_px + kSatelliteGap;
    for (Placed& one : placed) {
        const std::int64_t top = one.device.y_px + size + grid.gap_px / 2;
        for (std::int64_t i = 0; PositionedNode & satellite : one.satellites) {
            put(satellite, {one.device.x_px + i % 2 * satellite_pitch, top + i / 2 * satellite_pitch},
                grid.satellite_px);
            view.nodes.push_back(std::move(satellite));
            ++i;
        }
    }
    for (std::size_t i = 0; i < waiting.size(); ++i) {
        put(waiting[i], {grid.origin_px.x + tray.places[i].x, grid.origin_px.y + tray.places[i].y}, size);
        view.nodes.push_back(std::move(waiting[i]));
    }

    view.mode = MapMode::Placed;
    view.hub_center_px = hub_center(placed, grid);
    view.hub_px = size / 2;
    view.grid = grid;
    view.editable = inputs.editable;
    return true;
}

}  // namespace pelisto::ui_core
