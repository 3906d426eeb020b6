/*
 * Turns a theme into plain colours, gradients, borders and shadows for a painter to use. A palette
 * keeps a light and a dark scheme made from one source colour, and hands out a theme that carries
 * its own copy of one of them. The free functions read nothing but their arguments, so equal
 * themes give equal looks. They look up roles as opaque colours and derive the rest by mixing and
 * fading. Glass and Material part ways only in the name, the backdrop and the panels.
 */
#include "desktop/style.h"

#include <cmath>
#include <numbers>

namespace pelisto::desktop::style {

using color::Brightness;
using ui::ColorMode;
using ui::SurfaceMode;

namespace {

constexpr Color black(float alpha) {
    return {0, 0, 0, alpha};
}

Brightness brightness(ColorMode chosen, ColorMode system) {
    // The desktop's mode counts only if the person chose System. If that too is System, the
    // comparison below fails and the result is Light.
    const ColorMode mode = chosen == ColorMode::System ? system : chosen;
    return mode == ColorMode::Dark ? Brightness::Dark : Brightness::Light;
}

}  // namespace

std::string_view name(const Theme& theme) {
    const bool dark = theme.brightness == Brightness::Dark;
    if (theme.surface == SurfaceMode::Glass) return dark ? "Pelisto Glass Dark" : "Pelisto Glass Light";
    return dark ? "Pelisto Material Dark" : "Pelisto Material Light";
}

void Palette::set_system_accent(std::uint32_t argb) {
    // The cast keeps the lowest eight bits after the shift, so 0xFF3584E4 gives 0x35, 0x84 and
    // 0xE4. The alpha byte is never read.
    const auto part = [argb](int shift) { return static_cast<std::uint8_t>(argb >> shift); };
    const color::Rgb source{part(16), part(8), part(0)};
    // The exchange stores the new source before the comparison, because generate() reads source_.
    // An equal colour leaves both schemes as they are.
    if (std::exchange(source_, source) != source) generate();
}

void Palette::generate() {
    light_ = color::expressive_scheme(source_, Brightness::Light);
    dark_ = color::expressive_scheme(source_, Brightness::Dark);
}

Theme Palette::theme(const Appearance& appearance, ColorMode system_mode) const {
    const Brightness chosen = brightness(appearance.color, system_mode);
    // The scheme is copied, so a theme handed out earlier keeps its colours when the accent
    // changes later.
    return {appearance.surface, chosen, chosen == Brightness::Dark ? dark_ : light_};
}

Color color(const Theme& theme, ColorRole role) {
    const auto part = [](std::uint8_t value) { return static_cast<float>(value) / 255; };
    const auto [red, green, blue] = theme.scheme[role];
    return {part(red), part(green), part(blue), 1};
}

Color mix(const Color& one, const Color& other, float part) {
    // The part isn't clamped: below 0 or above 1 it runs past the two colours.
    const auto between = [part](float from, float to) { return from + (to - from) * part; };
    return {between(one.red, other.red), between(one.green, other.green), between(one.blue, other.blue),
            between(one.alpha, other.alpha)};
}

Color faded(Color color, float factor) {
    color.alpha *= factor;
    return color;
}

std::pair<ui::Point, ui::Point> Gradient::line(float width, float height) const {
    const float radians = angle * std::numbers::pi_v<float> / 180;
    // The direction as a unit vector, with y growing downwards: 0 degrees gives (0, -1), which is
    // up.
    const float right = std::sin(radians);
    const float down = -std::cos(radians);
    // Half the extent of the area along that direction, which puts the ends level with the
    // outermost corners. At 135 degrees in 100 by 40 it is (70.7 + 28.3) / 2 = 49.5, so the line
    // runs from (15, -15) to (85, 55), beyond the area itself.
    const float half = (std::abs(width * right) + std::abs(height * down)) / 2;
    return {{width / 2 - half * right, height / 2 - half * down},
            {width / 2 + half * right, height / 2 + half * down}};
}

Application application(const Theme& theme) {
    return {color(theme, ColorRole::Surface), color(theme, ColorRole::OnSurface)};
}

Background backdrop(const Theme& theme) {
    const Color surface = color(theme, ColorRole::Surface);
    if (theme.surface == SurfaceMode::Material) return surface;
    const Color primary = color(theme, ColorRole::PrimaryContainer);
    const Color highest = color(theme, ColorRole::SurfaceContainerHighest);
    // At 138 degrees the line runs to the lower right, so the tint of the primary container lies
    // in the upper left corner and the plain surface just past the middle.
    return Gradient{
        138, {{{0, mix(surface, primary, 0.72F)}, {0.55F, surface}, {1, mix(surface, highest, 0.7F)}}}};
}

Panel panel(const Theme& theme, ColorRole role, const std::optional<ui_core::Tone>& tone,
            float radius_scale) {
    // With a tone the role is ignored. A tint_alpha of 0 gives the container's colour and 1 the
    // tint's; the result is opaque either way, as both are.
    const Color base = tone ? mix(color(theme, tone->container), color(theme, tone->tint), tone->tint_alpha)
                            : color(theme, role);
    const Color text = color(theme, ColorRole::OnSurface);
    const Color outline = color(theme, ColorRole::OutlineVariant);
    const float radius = 36 * radius_scale;
    if (theme.surface == SurfaceMode::Material) {
        return {.background = base,
                .border = {faded(outline, 0.58F), 1, radius},
                .shadow = {black(0.065F), 2, 6},
                .text = text};
    }
    // Only the background lets the backdrop through, from an alpha of 0.88 at the top to 0.62 at
    // the bottom. The text stays opaque.
    return {.background = Gradient{151,
                                   {{{0, faded(mix(base, text, 0.13F), 0.88F)},
                                     {0.6F, faded(base, 0.8F)},
                                     {1, faded(base, 0.62F)}}}},
            .border = {faded(outline, 0.78F), 1, radius},
            .shadow = {black(0.2F), 6, 17},
            .text = text};
}

Button control(const Theme& theme, bool selected, ButtonStatus status) {
    const Color fill =
        color(theme, selected ? ColorRole::PrimaryContainer : ColorRole::SurfaceContainerHighest);
    const Color content = color(theme, selected ? ColorRole::OnPrimaryContainer : ColorRole::OnSurface);
    constexpr float kRound = 100;
    switch (status) {
        case ButtonStatus::Active: return {fill, content, kRound};
        // Touching moves the fill towards the content's colour, which costs contrast between the
        // two. Larger parts than these have to keep the text readable.
        case ButtonStatus::Hovered: return {mix(fill, content, 0.1F), content, kRound};
        case ButtonStatus::Pressed: return {mix(fill, content, 0.18F), content, kRound};
        // Disabled leaves the switch for the return below it, which so ends every path of the
        // function.
        case ButtonStatus::Disabled: break;
    }
    return {faded(fill, 0.45F), faded(content, 0.62F), kRound};
}

Button list_item(const Theme& theme, bool selected, ButtonStatus status) {
    Button item = control(theme, selected, status);
    item.radius = 20;
    // A selected entry keeps all the states of control(), the faded one included.
    if (selected) return item;
    const bool touched = status == ButtonStatus::Hovered || status == ButtonStatus::Pressed;
    // Both colours from control() are replaced here, so a disabled entry that isn't selected loses
    // its fading and looks like an active one.
    item.background =
        color(theme, touched ? ColorRole::SurfaceContainerHigh : ColorRole::SurfaceContainerLowest);
    item.text = color(theme, ColorRole::OnSurface);
    return item;
}

Border focus_ring(const Theme& theme) {
    // The same colour, width and radius as the border of a focused input.
    return {color(theme, ColorRole::Primary), 2, 12};
}

Input input(const Theme& theme, InputStatus status) {
    const bool focused = status == InputStatus::Focused;
    const Color text = color(theme, ColorRole::OnSurface);
    // Focus changes only the border, which grows from 1 to 2, and being disabled fades only the
    // text.
    return {
        .background = color(theme, ColorRole::SurfaceContainerHighest),
        .border = {color(theme, focused ? ColorRole::Primary : ColorRole::Outline), focused ? 2.0F : 1, 12},
        .placeholder = color(theme, ColorRole::OnSurfaceVariant),
        .text = status == InputStatus::Disabled ? faded(text, 0.55F) : text,
        .selection = color(theme, ColorRole::PrimaryContainer)};
}

Toggle toggle(const Theme& theme, bool on, bool enabled) {
    // Every part goes through this, so a disabled switch fades as a whole. The inset isn't set
    // below and keeps its default.
    const auto paint = [&theme, enabled](ColorRole role) {
        return faded(color(theme, role), enabled ? 1 : 0.55F);
    };
    return {.track = paint(on ? ColorRole::Primary : ColorRole::SurfaceContainerHighest),
            .border = {paint(on ? ColorRole::Primary : ColorRole::Outline), 1.5F, 100},
            .knob = paint(on ? ColorRole::OnPrimary : ColorRole::Outline)};
}

Scroller scroll(const Theme& theme) {
    return {faded(color(theme, ColorRole::Outline), 0.58F), 4};
}

}  // namespace pelisto::desktop::style
