#pragma once

#include "ui/drawing.h"

namespace pelisto::ui {

// A lit area, and the same with two arrows that pass each other: the middle of the map, and our own sign.
Shapes draw_disc(Point center, float radius, ui_core::ColorRole outline);
Shapes draw_hub(Point center, float radius);

}  // namespace pelisto::ui
