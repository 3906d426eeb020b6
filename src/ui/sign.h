#pragma once

#include "ui/drawing.h"

namespace pelisto::ui {

// A lit area, and the same with two arrows that pass each other: the middle of the map.
Shapes draw_disc(Point center, float radius, ui_core::ColorRole outline);
Shapes draw_hub(Point center, float radius);

// Our own sign: the same arrows, to be seen small, and on a panel of any colour.
Shapes draw_sign(Point center, float radius);

}  // namespace pelisto::ui
