/*
 * Builds the middle of the map and the sign as lists of shapes, with points and arrow widths in
 * fractions of the radius, so that the arrows scale with their disc.
 */
#include "ui/sign.h"

namespace pelisto::ui {

using ui_core::ColorRole;

namespace {

// The second arrow is the first with both signs turned, which is half a turn around the center. No
// point lies farther out than 0.57 of the radius, so both stay within the disc.
shape::Path arrows(Point center, float radius, const Pen& pen) {
    const auto at = [&](float x, float y) { return Point{center.x + x * radius, center.y + y * radius}; };
    return {{{at(0.52F, 0.21F), at(-0.52F, 0.21F), at(-0.26F, 0.45F)},
             {at(-0.52F, -0.21F), at(0.52F, -0.21F), at(0.26F, -0.45F)}},
            pen};
}

}  // namespace

Shapes draw_disc(Point center, float radius, ColorRole outline) {
    return {shape::Disc{center, radius, {ColorRole::SurfaceContainerHigh}},
            shape::Arc{center, radius, {.ink = {outline, 0.52F}, .round = false}}};
}

Shapes draw_hub(Point center, float radius) {
    Shapes shapes = draw_disc(center, radius, ColorRole::Primary);
    shapes.emplace_back(
        arrows(center, radius, {.ink = {ColorRole::Primary, 0.75F}, .width = 0.07F * radius}));
    return shapes;
}

Shapes draw_sign(Point center, float radius) {
    return {shape::Disc{center, radius, {ColorRole::Primary}},
            arrows(center, radius, {.ink = {ColorRole::OnPrimary}, .width = 0.14F * radius})};
}

}  // namespace pelisto::ui
