#include "desktop/icons.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace pelisto::desktop {
namespace {

using ui::Point;
using ui_core::ColorRole;
using ui_core::DeviceIcon;

TEST(Icons, ArePlacedAroundTheirMiddle) {
    const ui::Shapes phone = draw_icon(DeviceIcon::Phone, {50, 50}, 24);
    ASSERT_EQ(phone.size(), 1U);
    const auto& path = std::get<ui::shape::Path>(phone.front());
    EXPECT_EQ(path.lines.front(), (std::vector<Point>{{44, 40}, {56, 40}, {56, 60}, {44, 60}, {44, 40}}));
    EXPECT_FLOAT_EQ(path.pen.width, 1.8F);
    const ui::Shapes small = draw_icon(DeviceIcon::Phone, {}, 10);
    EXPECT_EQ(std::get<ui::shape::Path>(small.front()).pen.width, 1) << "thinner lines vanish";
}

// All of them, with their lines' width, at a size that pages use.
TEST(Icons, StayWithinTheirSquare) {
    constexpr int kSize = 28;
    for (const DeviceIcon icon :
         {DeviceIcon::Phone, DeviceIcon::Tablet, DeviceIcon::Watch, DeviceIcon::Desktop, DeviceIcon::Laptop,
          DeviceIcon::Headphones, DeviceIcon::Earbuds, DeviceIcon::Mouse, DeviceIcon::Keyboard,
          DeviceIcon::Gamepad, DeviceIcon::Stylus, DeviceIcon::Other}) {
        const ui::Element element = device_icon(icon, kSize);
        const auto inside = [](Point point, float margin) {
            return std::min(point.x, point.y) >= margin && std::max(point.x, point.y) <= kSize - margin;
        };
        for (const ui::Shape& shape : std::get<ui::Drawing>(element.node).shapes) {
            if (const auto* path = std::get_if<ui::shape::Path>(&shape)) {
                for (const auto& line : path->lines) {
                    for (const Point point : line) EXPECT_TRUE(inside(point, path->pen.width / 2));
                }
            } else {
                const auto& circle = std::get<ui::shape::Arc>(shape);
                EXPECT_TRUE(inside(circle.center, circle.radius + circle.pen.width / 2));
            }
        }
    }
}

TEST(BatteryRing, FillsClockwiseFromTheTop) {
    const auto shapes = [](int percent, bool stale) {
        return std::get<ui::Drawing>(battery_ring(percent, ColorRole::Error, stale, 30).node).shapes;
    };
    const ui::Shapes half = shapes(50, false);
    ASSERT_EQ(half.size(), 2U) << "a faint track and the level";
    const auto& level = std::get<ui::shape::Arc>(half.back());
    EXPECT_EQ(level.center, (Point{15, 15}));
    EXPECT_EQ(level.radius, 12);
    EXPECT_EQ(level.from, 0);
    EXPECT_EQ(level.turns, 0.5F);
    EXPECT_EQ(level.pen.ink.role, ColorRole::Error);
    EXPECT_EQ(std::get<ui::shape::Arc>(shapes(50, true).back()).pen.ink.role, ColorRole::Outline);
    EXPECT_EQ(shapes(0, false).size(), 1U);
}

}  // namespace
}  // namespace pelisto::desktop
