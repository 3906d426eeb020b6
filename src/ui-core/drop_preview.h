#pragma once

#include "base/names.h"
#include "model/arrangement.h"
#include "ui-core/arrangement_edits.h"
#include "ui-core/edge_crossing.h"
#include "ui-core/grid_geometry.h"

#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

// What dropping a device at some point of the map would do: the edit, and which edges the pointer could cross
// then.
namespace pelisto::ui_core {

struct ManagerView;

namespace drop_target {

struct Plain {
    bool operator==(const Plain&) const = default;
};
struct Cell {
    model::Cell cell;

    bool operator==(const Cell&) const = default;
    static const json::Record json_table;
};
struct Unplace : Plain {};
struct Nothing : Plain {};

}  // namespace drop_target

using DropTarget = std::variant<drop_target::Cell, drop_target::Unplace, drop_target::Nothing>;

namespace drop_target {

constexpr auto json_union(const DropTarget*) {
    return json::tagged("DropTarget", "kind", "cell", "unplace", "nothing");
}

}  // namespace drop_target

struct DragPreview {
    model::DeviceId device;
    Point pointer;
    DropTarget target = drop_target::Nothing();
    std::optional<model::DeviceId> swap_with;  // who stands on the target cell now
    bool valid = false;                        // whether the drop changes the arrangement
    std::string caption_tr;
    std::vector<SideBadge> would_sides;    // where neighbours would touch, from both of them
    ArrangementOps ops;                    // what the drop would do; none if it is not valid
    model::DeviceArrangement arrangement;  // after the drop if it is valid, else as it is
    std::optional<std::string> confirm_tr;

    bool operator==(const DragPreview&) const = default;
    static const json::Record json_table;
};

// Which cells a point can mean. The map of a drag in progress has a spare cell on every side, so that the
// drawn ones do, and any other point takes the device off the map. A map without them is dropped on with
// OneBeyond, which takes points beside the grid for the cells that it lacks.
enum class DropReach : std::uint8_t { DrawnCells, OneBeyond };

// Problems are told in the caption. The point may lie outside the map.
DragPreview preview_drop(const EdgeInputs& inputs, const ManagerView& map, const model::DeviceId& device,
                         Point pointer, DropReach reach);

}  // namespace pelisto::ui_core
