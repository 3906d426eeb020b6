#include "color/hct.h"

#include <cmath>

#include <gtest/gtest.h>

namespace pelisto::color {
namespace {

// Published values of the colour space.
TEST(Hct, KnowsTheCornersOfTheScreen) {
    const struct {
        Rgb color;
        Hct expected;
    } cases[]{
        {{255, 0, 0}, {27.408, 113.357, 53.233}},
        {{0, 255, 0}, {142.139, 108.410, 87.737}},
        {{0, 0, 255}, {282.788, 87.230, 32.302}},
        {{255, 255, 255}, {209.492, 2.869, 100}},
        {{0, 0, 0}, {0, 0, 0}},
    };
    for (const auto& [color, expected] : cases) {
        const Hct found = to_hct(color);
        EXPECT_NEAR(found.hue, expected.hue, 0.01);
        EXPECT_NEAR(found.chroma, expected.chroma, 0.01);
        EXPECT_NEAR(found.tone, expected.tone, 0.01);
    }
}

TEST(Hct, GivesBackEveryColour) {
    for (int red = 0; red < 256; red += 15) {
        for (int green = 0; green < 256; green += 15) {
            for (int blue = 0; blue < 256; blue += 15) {
                const Rgb color{static_cast<std::uint8_t>(red), static_cast<std::uint8_t>(green),
                                static_cast<std::uint8_t>(blue)};
                ASSERT_EQ(from_hct(to_hct(color)), color);
            }
        }
    }
}

// Contrast depends on it: tone is kept to within a step of the screen's, and only chroma is given up.
TEST(Hct, GivesUpChromaForWhatNoScreenShows) {
    for (int tone = 0; tone <= 100; ++tone) {
        for (int hue = 0; hue < 360; hue += 30) {
            const Hct found = to_hct(from_hct({double(hue), 150, double(tone)}));
            ASSERT_NEAR(found.tone, tone, 0.5) << "hue " << hue;
            if (tone < 10 || found.chroma < 12) continue;  // there the smallest step turns the hue
            const double apart = std::abs(std::remainder(found.hue - hue, 360));
            ASSERT_LT(apart, 5) << "hue " << hue << " tone " << tone;
        }
    }
}

}  // namespace
}  // namespace pelisto::color
