#pragma once

#include "base/names.h"
#include "model/arrangement.h"

#include <cstdint>
#include <optional>

// The arrangement as it is drawn, in pixels: where each cell lies, and which one a point means. Pixels count
// from the top left corner of the map, to the right and downwards.
namespace pelisto::ui_core {

// [x, y] in JSON.
struct Point {
    std::int64_t x = 0;
    std::int64_t y = 0;

    bool operator==(const Point&) const = default;
    static const json::Record json_table;
};

// [left, top, right, bottom] in JSON.
struct Area {
    std::int64_t left = 0;
    std::int64_t top = 0;
    std::int64_t right = 0;
    std::int64_t bottom = 0;

    std::int64_t width() const { return right - left; }
    std::int64_t height() const { return bottom - top; }
    Point center() const { return {(left + right) / 2, (top + bottom) / 2}; }
    bool contains(Point point) const;  // its borders too
    Area widened(std::int64_t x, std::int64_t y) const { return {left - x, top - y, right + x, bottom + y}; }

    bool operator==(const Area&) const = default;
    static const json::Record json_table;
};

// Extra room after one column or row, where the hub stands.
struct GridLane {
    std::int32_t after = 0;
    std::int64_t px = 0;

    bool operator==(const GridLane&) const = default;
    static const json::Record json_table;
};

struct GridGeometry {
    std::optional<GridLane> lane_x;  // after a column
    std::optional<GridLane> lane_y;  // after a row
    model::Cell min_cell;            // the first and the last column and row drawn
    model::Cell max_cell;
    std::int64_t cell_px = 0;     // side of a device
    std::int64_t gap_px = 0;      // between two of them
    std::int64_t pitch_x_px = 0;  // from one column to the next
    std::int64_t pitch_y_px = 0;  // from one row to the next, with what hangs under the devices
    Point origin_px;              // top left corner of `min_cell`
    std::int64_t satellite_px = 0;
    Area area_px;

    std::int64_t column_x(std::int32_t column) const;  // the left side of its cells
    std::int64_t row_y(std::int32_t row) const;        // their top

    // The drawn cell that is nearest to a point on the grid; none for a point beside it.
    std::optional<model::Cell> cell_at(Point point) const;

    // A point up to one cell beside the grid means the cell there, though it is not drawn.
    std::optional<model::Cell> cell_at_drop(Point point) const;

    bool operator==(const GridGeometry&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ui_core
