#include "color/scheme.h"

#include <algorithm>
#include <cmath>

#include <gtest/gtest.h>

namespace pelisto::color {
namespace {

using ui_core::ColorRole;

TEST(Scheme, TurnsTheSourceIntoAWholeTheme) {
    constexpr Rgb kSource{0xB0, 0x51, 0x36};
    const Scheme light = expressive_scheme(kSource, Brightness::Light);
    EXPECT_EQ(light[ColorRole::Primary], (Rgb{0x49, 0x5B, 0x99}));
    EXPECT_EQ(light[ColorRole::Surface], (Rgb{0xFF, 0xF8, 0xF5}));
    const Scheme dark = expressive_scheme(kSource, Brightness::Dark);
    EXPECT_EQ(dark[ColorRole::Primary], (Rgb{0xB6, 0xC4, 0xFF}));
    EXPECT_EQ(dark[ColorRole::Surface], (Rgb{0x1B, 0x11, 0x0B}));
}

// As the guidelines for web content count it.
double contrast(Rgb one, Rgb other) {
    const auto light = [](Rgb color) {
        const double tone = to_hct(color).tone;
        return tone > 8 ? std::pow((tone + 16) / 116, 3) : tone * 27 / 24389;
    };
    const auto [dim, bright] = std::minmax(light(one), light(other));
    return (bright + 0.05) / (dim + 0.05);
}

TEST(Scheme, KeepsTextReadableWhateverTheSource) {
    const struct {
        ColorRole text;
        ColorRole ground;
    } pairs[]{
        {ColorRole::OnSurface, ColorRole::SurfaceContainerHighest},
        {ColorRole::OnSurfaceVariant, ColorRole::SurfaceContainerHighest},
        {ColorRole::OnPrimary, ColorRole::Primary},
        {ColorRole::OnPrimaryContainer, ColorRole::PrimaryContainer},
        {ColorRole::OnSecondaryContainer, ColorRole::SecondaryContainer},
        {ColorRole::OnError, ColorRole::Error},
        {ColorRole::OnErrorContainer, ColorRole::ErrorContainer},
        {ColorRole::Primary, ColorRole::SurfaceContainerLow},
        {ColorRole::Error, ColorRole::SurfaceContainerLow},
        {ColorRole::Tertiary, ColorRole::SurfaceContainerLow},
    };
    for (const Rgb source : {Rgb{}, Rgb{255, 255, 255}, Rgb{255, 0, 0}, Rgb{255, 255, 0}, Rgb{0, 255, 0},
                             Rgb{0, 255, 255}, Rgb{0, 0, 255}, Rgb{255, 0, 255}, Rgb{0xB0, 0x51, 0x36}}) {
        for (const Brightness brightness : {Brightness::Light, Brightness::Dark}) {
            const Scheme scheme = expressive_scheme(source, brightness);
            for (const auto& [text, ground] : pairs) {
                EXPECT_GE(contrast(scheme[text], scheme[ground]), 4.5)
                    << testing::PrintToString(source) << ": role " << int(text) << " on " << int(ground);
            }
        }
    }
}

}  // namespace
}  // namespace pelisto::color
