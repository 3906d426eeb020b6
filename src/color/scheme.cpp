#include "color/scheme.h"

#include <algorithm>
#include <cmath>

namespace pelisto::color {

namespace {

using ui_core::ColorRole;

// Colours of one hue and chroma, which differ in tone alone.
struct Palette {
    double hue = 0;
    double chroma = 0;
};

struct Palettes {
    Palette primary;
    Palette secondary;
    Palette tertiary;
    Palette neutral;
    Palette neutral_variant;
    Palette error{25, 84};
};

// How far a hue is turned depends on where it lies: from each of these hues on, by so many degrees.
struct Turn {
    double from;
    double secondary;
    double tertiary;
};
constexpr std::array kTurns{Turn{0, 45, 120},  Turn{21, 95, 120}, Turn{51, 45, 20},  Turn{121, 20, 45},
                            Turn{151, 45, 20}, Turn{191, 90, 15}, Turn{271, 45, 20}, Turn{321, 45, 120}};

Palettes palettes(Rgb source) {
    const double hue = to_hct(source).hue;
    const auto after = std::ranges::upper_bound(kTurns, hue, {}, &Turn::from);
    const Turn& turn = *std::prev(after);
    const auto turned = [hue](double degrees) { return std::fmod(hue + degrees, 360); };
    return {.primary = {turned(240), 40},
            .secondary = {turned(turn.secondary), 24},
            .tertiary = {turned(turn.tertiary), 32},
            .neutral = {turned(15), 8},
            .neutral_variant = {turned(15), 12}};
}

struct Shade {
    ColorRole role;
    Palette Palettes::* palette;
    double light;  // the tone in each brightness
    double dark;
};
constexpr std::array<Shade, kRoleCount> kShades{{
    {ColorRole::Surface, &Palettes::neutral, 98, 6},
    {ColorRole::SurfaceContainer, &Palettes::neutral, 94, 12},
    {ColorRole::SurfaceContainerLow, &Palettes::neutral, 96, 10},
    {ColorRole::SurfaceContainerLowest, &Palettes::neutral, 100, 4},
    {ColorRole::SurfaceContainerHigh, &Palettes::neutral, 92, 17},
    {ColorRole::SurfaceContainerHighest, &Palettes::neutral, 90, 22},
    {ColorRole::Outline, &Palettes::neutral_variant, 50, 60},
    {ColorRole::OutlineVariant, &Palettes::neutral_variant, 80, 30},
    {ColorRole::OnSurface, &Palettes::neutral, 10, 90},
    {ColorRole::OnSurfaceVariant, &Palettes::neutral_variant, 30, 80},
    {ColorRole::Primary, &Palettes::primary, 40, 80},
    {ColorRole::OnPrimary, &Palettes::primary, 100, 20},
    {ColorRole::PrimaryContainer, &Palettes::primary, 90, 30},
    {ColorRole::OnPrimaryContainer, &Palettes::primary, 10, 90},
    {ColorRole::Secondary, &Palettes::secondary, 40, 80},
    {ColorRole::SecondaryContainer, &Palettes::secondary, 90, 30},
    {ColorRole::OnSecondaryContainer, &Palettes::secondary, 10, 90},
    {ColorRole::Tertiary, &Palettes::tertiary, 40, 80},
    {ColorRole::TertiaryContainer, &Palettes::tertiary, 90, 30},
    {ColorRole::Error, &Palettes::error, 40, 80},
    {ColorRole::ErrorContainer, &Palettes::error, 90, 30},
    {ColorRole::OnError, &Palettes::error, 100, 20},
    {ColorRole::OnErrorContainer, &Palettes::error, 10, 90},
}};

}  // namespace

Scheme expressive_scheme(Rgb source, Brightness brightness) {
    const Palettes all = palettes(source);
    Scheme scheme;
    for (const Shade& shade : kShades) {
        const auto& [hue, chroma] = all.*shade.palette;
        const double tone = brightness == Brightness::Light ? shade.light : shade.dark;
        scheme[shade.role] = from_hct({hue, chroma, tone});
    }
    return scheme;
}

}  // namespace pelisto::color
