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

// A lit area, and the same with two arrows that pass each other: the middle of the map, and our own sign.
ui::Shapes draw_disc(ui::Point center, float radius, ui_core::ColorRole outline);
ui::Shapes draw_hub(ui::Point center, float radius);

}  // namespace pelisto::desktop
