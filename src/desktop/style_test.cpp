/*
 * Checks the looks by their values, without painting anything. The tests build a palette, take
 * themes from it and compare what the style functions return: which scheme is chosen, how the
 * accent changes it, whether text stays readable, and where a gradient starts and ends. They share
 * no state beyond the helper that computes contrast.
 */
#include "desktop/style.h"

#include <algorithm>
#include <cmath>

#include <gtest/gtest.h>

namespace pelisto::desktop::style {
namespace {

using ui::ColorMode;
using ui::SurfaceMode;

TEST(Palette, FollowsThePersonAndThenTheDesktop) {
    const Palette palette;
    const struct {
        Appearance chosen;
        ColorMode system;
        const char* theme;
    } cases[]{
        {{ColorMode::System, SurfaceMode::Material}, ColorMode::System, "Pelisto Material Light"},
        {{ColorMode::System, SurfaceMode::Material}, ColorMode::Dark, "Pelisto Material Dark"},
        {{ColorMode::System, SurfaceMode::Glass}, ColorMode::Light, "Pelisto Glass Light"},
        {{ColorMode::Light, SurfaceMode::Glass}, ColorMode::Dark, "Pelisto Glass Light"},
        {{ColorMode::Dark, SurfaceMode::Glass}, ColorMode::Light, "Pelisto Glass Dark"},
    };
    // Covers a choice that overrides the desktop in both directions, and a desktop that itself
    // answers System, which counts as light.
    for (const auto& [chosen, system, expected] : cases) {
        const Theme theme = palette.theme(chosen, system);
        EXPECT_EQ(name(theme), expected);
        const Color ground = color(theme, ColorRole::Surface);
        // The name comes from the brightness alone, so this looks at a real colour too: a dark
        // theme with the light scheme would pass the check above and fail here. Green serves as a
        // rough measure, having the largest share in luminance.
        EXPECT_EQ(ground.green < 0.5F, name(theme).ends_with("Dark")) << expected;
    }
}

TEST(Palette, TakesTheAccentOfTheDesktop) {
    Palette palette;
    // A copy, which the changes of the palette below don't touch.
    const Theme own = palette.theme({}, {});
    palette.set_system_accent(0xFF3584E4);
    EXPECT_NE(palette.theme({}, {}), own);
    // Has to give the same schemes as color::kOwnSource, with which a new palette starts; if that
    // constant changes, this one must follow.
    palette.set_system_accent(0xFFB05136);
    EXPECT_EQ(palette.theme({}, {}), own);
}

// The contrast ratio of WCAG, from 1 for equal colours to nearly 21 for black and white. Alpha is
// ignored, so it holds only for opaque colours.
float contrast(const Color& one, const Color& other) {
    const auto light = [](const Color& color) {
        // Undoes the sRGB curve, since luminance adds up only in linear light. The power is used
        // down to 0, where it gives about 0.0008.
        const auto linear = [](float part) { return std::pow((part + 0.055F) / 1.055F, 2.4F); };
        return 0.2126F * linear(color.red) + 0.7152F * linear(color.green) + 0.0722F * linear(color.blue);
    };
    // Sorting the two makes the order of the arguments irrelevant.
    const float dim = std::min(light(one), light(other));
    const float bright = std::max(light(one), light(other));
    return (bright + 0.05F) / (dim + 0.05F);
}

TEST(Style, KeepsButtonsReadableWhileTheyAreTouched) {
    Palette palette;
    // Our own accent, then yellow, blue and black as extremes: very light, very dark though
    // saturated, and without any hue.
    for (const std::uint32_t accent : {0xFFB05136U, 0xFFFFFF00U, 0xFF0000FFU, 0xFF000000U}) {
        palette.set_system_accent(accent);
        for (const ColorMode mode : {ColorMode::Light, ColorMode::Dark}) {
            // The surface stays at its default, as neither control() nor list_item() reads it.
            const Theme theme = palette.theme({.color = mode}, {});
            for (const bool selected : {false, true}) {
                // Disabled is left out: it fades by alpha, which contrast() doesn't see.
                for (const auto status :
                     {ButtonStatus::Active, ButtonStatus::Hovered, ButtonStatus::Pressed}) {
                    for (const Button& button :
                         {control(theme, selected, status), list_item(theme, selected, status)}) {
                        // 4.5 is what WCAG asks at level AA for text of normal size.
                        EXPECT_GE(contrast(button.background, button.text), 4.5F)
                            << name(theme) << ", accent " << accent << ", selected " << selected
                            << ", status " << static_cast<int>(status);
                    }
                }
            }
        }
    }
}

// What can't be used now stays readable in a list, where the entry itself still tells something.
TEST(Style, FadesDisabledButtonsButNotListEntries) {
    const Theme theme = Palette().theme({}, {});
    const Button pill = control(theme, true, ButtonStatus::Disabled);
    EXPECT_FLOAT_EQ(pill.background.alpha, 0.45F);
    EXPECT_FLOAT_EQ(pill.text.alpha, 0.62F);
    // A selected entry does fade, just like the pill, and differs from it only in its radius. The
    // one that stays at full strength is the entry not selected, below.
    EXPECT_EQ(list_item(theme, true, ButtonStatus::Disabled), (Button{pill.background, pill.text, 20}));
    EXPECT_EQ(list_item(theme, false, ButtonStatus::Disabled), list_item(theme, false, ButtonStatus::Active));
}

TEST(Style, TintsPanelsByTheirTone) {
    const Theme theme = Palette().theme({}, {});
    const auto tinted = [&theme](float alpha) {
        const ui_core::Tone tone{
            .container = ColorRole::Surface, .tint = ColorRole::Error, .tint_alpha = alpha};
        // Asks for a role other than the tone's container, so the first check below also shows
        // that the tone wins. The get throws if the background is a gradient, so the default theme
        // has to be Material.
        return std::get<Color>(panel(theme, ColorRole::SurfaceContainerLow, tone).background);
    };
    // Exact, because mixing with a part of 0 adds nothing. At 1 the sum may round, hence the
    // looser check that follows.
    EXPECT_EQ(tinted(0), color(theme, ColorRole::Surface));
    EXPECT_FLOAT_EQ(tinted(1).red, color(theme, ColorRole::Error).red);
    // 36 * 0.75 = 27, without rounding.
    EXPECT_EQ(panel(theme, ColorRole::Surface, {}, 0.75F).border.radius, 27);

    // Through glass the backdrop shows, more and more towards the lower edge.
    const Theme glass = Palette().theme({.surface = SurfaceMode::Glass}, {});
    const auto stops = std::get<Gradient>(panel(glass, ColorRole::Surface).background).stops;
    EXPECT_GT(stops[0].color.alpha, stops[1].color.alpha);
    EXPECT_GT(stops[1].color.alpha, stops[2].color.alpha);
}

TEST(Gradient, ReachesTheCorners) {
    const struct {
        float angle;
        ui::Point from;
        ui::Point to;
    } cases[]{
        {0, {50, 40}, {50, 0}},
        {90, {0, 20}, {100, 20}},
        {135, {15, -15}, {85, 55}},  // on a right angle to it lie the upper left and the lower right corner
    };
    for (const auto& [angle, from, to] : cases) {
        // The stops stay empty, as the line depends only on angle and size.
        const auto [start, end] = Gradient{.angle = angle}.line(100, 40);
        // The tolerance takes up the rounding of sine and cosine: at 90 degrees the cosine isn't
        // quite 0 in floats.
        EXPECT_NEAR(start.x, from.x, 0.001);
        EXPECT_NEAR(start.y, from.y, 0.001);
        EXPECT_NEAR(end.x, to.x, 0.001);
        EXPECT_NEAR(end.y, to.y, 0.001);
    }
}

}  // namespace
}  // namespace pelisto::desktop::style
