#pragma once

#include "ui-core/device_map.h"

namespace pelisto::ui_core {

// Puts the devices on a circle around the hub, and their accessories further out. Takes `view.nodes` with the
// devices first, each accessory as the satellite of its device.
void lay_out_topology(ManagerView& view, const MapInputs& inputs);

}  // namespace pelisto::ui_core
