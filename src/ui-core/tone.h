#pragma once

#include "base/names.h"

#include <cstdint>

// How things are coloured, without naming colours: the desktop application gives each role its colour in the
// light and in the dark theme.
namespace pelisto::ui_core {

enum class ColorRole : std::uint8_t {
    Surface,
    SurfaceContainer,
    SurfaceContainerLow,
    SurfaceContainerLowest,
    SurfaceContainerHigh,
    SurfaceContainerHighest,
    Outline,
    OutlineVariant,
    OnSurface,
    OnSurfaceVariant,
    Primary,
    OnPrimary,
    PrimaryContainer,
    OnPrimaryContainer,
    Secondary,
    SecondaryContainer,
    OnSecondaryContainer,
    Tertiary,
    TertiaryContainer,
    Error,
    ErrorContainer,
    OnError,
    OnErrorContainer
};
constexpr auto json_names(ColorRole) {
    return json::names("surface", "surface_container", "surface_container_low", "surface_container_lowest",
                       "surface_container_high", "surface_container_highest", "outline", "outline_variant",
                       "on_surface", "on_surface_variant", "primary", "on_primary", "primary_container",
                       "on_primary_container", "secondary", "secondary_container", "on_secondary_container",
                       "tertiary", "tertiary_container", "error", "error_container", "on_error",
                       "on_error_container");
}

// The colouring of one item, such as a battery or an alert. Most differ only in tint and accent.
struct Tone {
    ColorRole container = ColorRole::SurfaceContainerLow;  // the background
    ColorRole tint = ColorRole::SurfaceContainerLow;       // laid over the background
    float tint_alpha = 0;                                  // how much of it: 0 is none
    ColorRole content = ColorRole::OnSurface;              // text and icon
    ColorRole accent = ColorRole::Primary;

    bool operator==(const Tone&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ui_core
