#include "desktop/icons.h"

#include <algorithm>
#include <array>
#include <vector>

namespace pelisto::desktop {

using ui::Element;
using ui::Point;
using ui::Shapes;
using ui_core::ColorRole;
using ui_core::DeviceIcon;

namespace {

// Icons are drawn on a grid of 24 by 24.
constexpr float kGrid = 24;

using Lines = std::vector<std::vector<Point>>;

const Lines& lines(DeviceIcon icon) {
    static const std::array<Lines, 12> kLines{{
        // Phone, tablet, watch
        {{{6, 2}, {18, 2}, {18, 22}, {6, 22}, {6, 2}}, {{10, 18}, {14, 18}}},
        {{{3, 2}, {21, 2}, {21, 22}, {3, 22}, {3, 2}}, {{10, 18}, {14, 18}}},
        {{{12, 9}, {12, 12}, {14, 13}},
         {{9, 6}, {9, 2}, {15, 2}, {15, 6}},
         {{9, 18}, {9, 22}, {15, 22}, {15, 18}}},
        // Desktop, laptop
        {{{2, 3}, {22, 3}, {22, 16}, {2, 16}, {2, 3}}, {{12, 16}, {12, 21}}, {{7, 21}, {17, 21}}},
        {{{4, 4}, {20, 4}, {20, 16}, {4, 16}, {4, 4}}, {{4, 16}, {1, 20}, {23, 20}, {20, 16}}},
        // Headphones, earbuds
        {{{3, 18}, {3, 10}, {6, 5}, {12, 3}, {18, 5}, {21, 10}, {21, 18}},
         {{3, 12}, {7, 12}, {7, 20}, {3, 20}, {3, 12}},
         {{21, 12}, {17, 12}, {17, 20}, {21, 20}, {21, 12}}},
        {{{3, 12}, {3, 18}, {7, 18}, {7, 11}}, {{21, 9}, {21, 15}, {17, 15}, {17, 8}}},
        // Mouse, keyboard
        {{{9, 2}, {15, 2}, {19, 6}, {19, 18}, {15, 22}, {9, 22}, {5, 18}, {5, 6}, {9, 2}},
         {{12, 2}, {12, 9}}},
        {{{2, 5}, {22, 5}, {22, 19}, {2, 19}, {2, 5}},
         {{6, 9}, {8, 9}},
         {{11, 9}, {13, 9}},
         {{16, 9}, {18, 9}},
         {{7, 14}, {17, 14}}},
        // Gamepad, stylus, other
        {{{5, 6}, {19, 6}, {22, 10}, {22, 17}, {2, 17}, {2, 10}, {5, 6}},
         {{7, 9}, {7, 14}},
         {{5, 11}, {10, 11}},
         {{15, 11}, {18, 11}}},
        {{{4, 20}, {5, 15}, {17, 3}, {21, 7}, {9, 19}, {4, 20}}},
        {{{4, 4}, {20, 4}, {20, 20}, {4, 20}, {4, 4}}, {{10, 12}, {14, 12}}},
    }};
    return kLines[static_cast<std::size_t>(icon)];
}

struct Circle {
    Point center;
    float radius;
};
std::vector<Circle> circles(DeviceIcon icon) {
    if (icon == DeviceIcon::Watch) return {{{12, 12}, 6}};
    if (icon == DeviceIcon::Earbuds) return {{{5, 8.5F}, 3.48F}, {{19, 5.5F}, 3.48F}};
    return {};
}

Element square(Shapes shapes, int size) {
    return {.node = ui::Drawing(std::move(shapes)), .width = ui::pixels(size), .height = ui::pixels(size)};
}

}  // namespace

Element device_icon(DeviceIcon icon, int size) {
    const auto side = static_cast<float>(size);
    return square(draw_icon(icon, {side / 2, side / 2}, 0.86F * side), size);
}

Element battery_ring(int percent, ColorRole role, bool stale, int size) {
    const float middle = static_cast<float>(size) / 2;
    return square(draw_ring({middle, middle}, middle - 3, percent, stale ? ColorRole::Outline : role), size);
}

Shapes draw_icon(DeviceIcon icon, Point center, float size, ui::Ink ink) {
    const float scale = size / kGrid;
    const auto place = [center, scale](Point point) {
        return Point{center.x + (point.x - kGrid / 2) * scale, center.y + (point.y - kGrid / 2) * scale};
    };
    const ui::Pen pen{.ink = ink, .width = std::max(0.075F * size, 1.0F)};

    Lines placed = lines(icon);
    for (auto& line : placed) std::ranges::transform(line, line.begin(), place);
    Shapes shapes{ui::shape::Path{std::move(placed), pen}};
    for (const auto& [middle, radius] : circles(icon)) {
        shapes.emplace_back(ui::shape::Arc{.center = place(middle), .radius = radius * scale, .pen = pen});
    }
    return shapes;
}

Shapes draw_ring(Point center, float radius, int percent, ColorRole role) {
    constexpr float kWidth = 3.5F;
    Shapes shapes{ui::shape::Arc{center, radius, {.ink = {role, 0.22F}, .width = kWidth}}};
    if (percent > 0) {
        const float turns = static_cast<float>(percent) / 100;
        shapes.emplace_back(
            ui::shape::Arc{center, radius, {.ink = {role}, .width = kWidth}, /*from=*/0, turns});
    }
    return shapes;
}

}  // namespace pelisto::desktop
