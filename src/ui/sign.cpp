#include "ui/sign.h"

namespace pelisto::ui {

using ui_core::ColorRole;

Shapes draw_disc(Point center, float radius, ColorRole outline) {
    return {shape::Disc{center, radius, {ColorRole::SurfaceContainerHigh}},
            shape::Arc{center, radius, {.ink = {outline, 0.52F}, .round = false}}};
}

Shapes draw_hub(Point center, float radius) {
    const auto at = [&](float x, float y) { return Point{center.x + x * radius, center.y + y * radius}; };
    Shapes shapes = draw_disc(center, radius, ColorRole::Primary);
    shapes.emplace_back(shape::Path{{{at(0.52F, 0.21F), at(-0.52F, 0.21F), at(-0.26F, 0.45F)},
                                     {at(-0.52F, -0.21F), at(0.52F, -0.21F), at(0.26F, -0.45F)}},
                                    {.ink = {ColorRole::Primary, 0.75F}, .width = 0.07F * radius}});
    return shapes;
}

}  // namespace pelisto::ui
