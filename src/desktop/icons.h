#pragma once

#include "ui-core/device_icon.h"
#include "ui/drawing.h"
#include "ui/element.h"

// The pictures of devices and the rings of their batteries: alone, for lists, or within a larger drawing.
namespace pelisto::desktop {

// A square picture, for beside a name.
ui::Element device_icon(ui_core::DeviceIcon icon, int size);

// A ring that the level fills clockwise from the top. A reading that is stale is grey, whatever its role.
ui::Element battery_ring(int percent, ui_core::ColorRole role, bool stale, int size);

ui::Shapes draw_icon(ui_core::DeviceIcon icon, ui::Point center, float size, ui::Ink ink = {});
ui::Shapes draw_ring(ui::Point center, float radius, int percent, ui_core::ColorRole role);

}  // namespace pelisto::desktop
