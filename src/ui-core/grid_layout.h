#pragma once

#include "model/fleet_graph.h"
#include "ui-core/device_map.h"

namespace pelisto::ui_core {

// Draws the devices that have a cell in the arrangement on a grid, their accessories and watches under them,
// and all other nodes around it. Takes `view.nodes` with each accessory as the satellite of its device, and
// leaves them in the order in which they are read: placed devices by rows, satellites, the others. Gives
// false and changes nothing if no device has a cell.
bool lay_out_grid(ManagerView& view, const model::FleetGraph& graph, const MapInputs& inputs);

}  // namespace pelisto::ui_core
