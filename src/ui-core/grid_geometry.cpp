/*
 * Converts between cells of a grid and points in pixels. column_x() and row_y() give the start of
 * a column or row, and cell_at() goes the other way by searching for the nearest centres computed
 * from them. cell_at_drop() builds on cell_at() but also takes points a little outside the grid,
 * for which it steps to the neighbouring cell. Because both directions share the same two
 * functions, a lane that widens one gap shifts drawing and hit testing alike.
 */
#include "ui-core/grid_geometry.h"

#include "base/json.h"

#include <algorithm>
#include <cstdlib>

namespace pelisto::ui_core {

using json::field;

namespace {

// The lane lies behind the index it names, so just later ones are shifted. With after 2 and px 40,
// index 2 gets 0 and index 3 gets 40.
std::int64_t lane_before(const std::optional<GridLane>& lane, std::int32_t index) {
    return lane && index > lane->after ? lane->px : 0;
}

// The first one of those whose centres are nearest.
template <class Center>
std::int32_t nearest(std::int32_t first, std::int32_t last, std::int64_t point, Center center) {
    std::int32_t best = first;
    for (std::int32_t index = first + 1; index <= last; ++index) {
        // The strict comparison keeps the lower index on a tie: between centres 50 and 150, point
        // 100 gives the first and 101 the second.
        if (std::abs(center(index) - point) < std::abs(center(best) - point)) best = index;
    }
    return best;
}

}  // namespace

constinit const json::Record Point::json_table{
    "Point", {field<&Point::x>("x"), field<&Point::y>("y")}, json::as_array};

constinit const json::Record Area::json_table{"Area",
                                              {
                                                  field<&Area::left>("left"),
                                                  field<&Area::top>("top"),
                                                  field<&Area::right>("right"),
                                                  field<&Area::bottom>("bottom"),
                                              },
                                              json::as_array};

constinit const json::Record GridLane::json_table{
    "GridLane", {field<&GridLane::after>("after"), field<&GridLane::px>("px")}};

constinit const json::Record GridGeometry::json_table{"GridGeometry",
                                                      {
                                                          field<&GridGeometry::lane_x>("lane_x"),
                                                          field<&GridGeometry::lane_y>("lane_y"),
                                                          field<&GridGeometry::min_cell>("min_cell"),
                                                          field<&GridGeometry::max_cell>("max_cell"),
                                                          field<&GridGeometry::cell_px>("cell_px"),
                                                          field<&GridGeometry::gap_px>("gap_px"),
                                                          field<&GridGeometry::pitch_x_px>("pitch_x_px"),
                                                          field<&GridGeometry::pitch_y_px>("pitch_y_px"),
                                                          field<&GridGeometry::origin_px>("origin_px"),
                                                          field<&GridGeometry::satellite_px>("satellite_px"),
                                                          field<&GridGeometry::area_px>("area_px"),
                                                      }};

// All four borders belong to the area, which the limits in cell_at() and cell_at_drop() build on.
bool Area::contains(Point point) const {
    return point.x >= left && point.x <= right && point.y >= top && point.y <= bottom;
}

// Counts from min_cell, so that column sits at the origin even if its number is negative. With
// origin 10, min_cell.x -1, pitch 100 and a lane of 40 after column 0, column 1 starts at 10 + 200
// + 40 = 250.
std::int64_t GridGeometry::column_x(std::int32_t column) const {
    return origin_px.x + (column - min_cell.x) * pitch_x_px + lane_before(lane_x, column);
}

std::int64_t GridGeometry::row_y(std::int32_t row) const {
    return origin_px.y + (row - min_cell.y) * pitch_y_px + lane_before(lane_y, row);
}

std::optional<model::Cell> GridGeometry::cell_at(Point point) const {
    // Half a gap around the area still counts, as it does between cells. Within that, a point in a
    // gap or lane goes to the nearest cell.
    if (!area_px.widened(gap_px / 2, gap_px / 2).contains(point)) return std::nullopt;
    const auto center_x = [&](std::int32_t column) { return column_x(column) + cell_px / 2; };
    // The height of a cell is the row pitch without its gap and may differ from cell_px: pitch 130
    // and gap 10 put the centre 60 below the start of the row.
    const auto center_y = [&](std::int32_t row) { return row_y(row) + (pitch_y_px - gap_px) / 2; };
    return model::Cell{nearest(min_cell.x, max_cell.x, point.x, center_x),
                       nearest(min_cell.y, max_cell.y, point.y, center_y)};
}

// Takes points up to one pitch outside the area. With right 210, gap 10 and pitch 110, x 215 stays
// in the last column, 216 to 320 steps beyond it, and 321 gives none.
std::optional<model::Cell> GridGeometry::cell_at_drop(Point point) const {
    if (!area_px.widened(pitch_x_px, pitch_y_px).contains(point)) return std::nullopt;
    // Moves the point onto the area first, so that cell_at() finds the border cell to step from.
    // std::clamp needs left not above right and top not above bottom.
    std::optional<model::Cell> cell = cell_at(
        {std::clamp(point.x, area_px.left, area_px.right), std::clamp(point.y, area_px.top, area_px.bottom)});
    if (!cell) return std::nullopt;

    // Where there is no neighbour beyond the edge, the cell stays as it is.
    const auto step = [&](model::ScreenEdge edge) { cell = cell->step(edge).value_or(*cell); };
    const Area drawn = area_px.widened(gap_px / 2, gap_px / 2);
    // The tests compare the original point, not the clamped one. A drop past a corner takes two
    // steps, the second from the result of the first, and so ends diagonally outside.
    if (point.x < drawn.left) step(model::ScreenEdge::Left);
    if (point.x > drawn.right) step(model::ScreenEdge::Right);
    if (point.y < drawn.top) step(model::ScreenEdge::Top);
    if (point.y > drawn.bottom) step(model::ScreenEdge::Bottom);
    return cell;
}

}  // namespace pelisto::ui_core
