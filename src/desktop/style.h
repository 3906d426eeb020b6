#pragma once

#include "color/scheme.h"
#include "desktop/appearance.h"
#include "ui-core/tone.h"
#include "ui/drawing.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>
#include <utility>
#include <variant>

// The look of the window, as plain data for whoever paints it. Lengths are in pixels. Edges lie on whole
// ones.
namespace pelisto::desktop::style {

using ui_core::ColorRole;

// All colours of the window at one time. Another one means to paint anew, and nothing else.
struct Theme {
    ui::SurfaceMode surface{};
    color::Brightness brightness{};
    color::Scheme scheme;

    bool operator==(const Theme&) const = default;
};

std::string_view name(const Theme& theme);  // such as "Pelisto Glass Dark"

// Makes the themes. Their colours come from the accent colour of the desktop, and until it has told one, or
// where it has none, from our own.
class Palette {
public:
    Palette() { generate(); }

    // Cheap if it is the one that holds; a new one takes about a millisecond. 0xAARRGGBB.
    void set_system_accent(std::uint32_t argb);

    // With the brightness of the desktop, if the person has chosen none.
    Theme theme(const Appearance& appearance, ui::ColorMode system_mode) const;

private:
    void generate();

    color::Rgb source_ = color::kOwnSource;
    color::Scheme light_;
    color::Scheme dark_;
};

// ---- What is painted with ----

// Each part goes from 0 to 1.
struct Color {
    float red = 0;
    float green = 0;
    float blue = 0;
    float alpha = 0;

    bool operator==(const Color&) const = default;
};

Color color(const Theme& theme, ColorRole role);

// From one colour to another: 0 is the first, 1 the second.
Color mix(const Color& one, const Color& other, float part);

// Its alpha times a factor.
Color faded(Color color, float factor);

// Straight through the middle of what is filled, so long that the first and the last colour reach its
// corners.
struct Gradient {
    struct Stop {
        float offset = 0;
        Color color;

        bool operator==(const Stop&) const = default;
    };
    float angle = 0;  // in degrees: 0 goes upwards, 90 to the right
    std::array<Stop, 3> stops;

    // Where it starts and ends in an area of that size.
    std::pair<ui::Point, ui::Point> line(float width, float height) const;

    bool operator==(const Gradient&) const = default;
};

using Background = std::variant<Color, Gradient>;

struct Border {
    Color color;
    float width = 0;
    float radius = 0;  // of the corners

    bool operator==(const Border&) const = default;
};

// A soft copy of the shape, moved down.
struct Shadow {
    Color color;
    float down = 0;
    float blur = 0;

    bool operator==(const Shadow&) const = default;
};

// ---- What is painted ----

// The window itself: what toolkit and system draw in it, such as a menu, fits to this.
struct Application {
    Color background;
    Color text;
};
Application application(const Theme& theme);

// Behind all pages.
Background backdrop(const Theme& theme);

struct Panel {
    Background background;
    Border border;
    Shadow shadow;
    Color text;
};
// A tone takes the place of the role. The scale is that of the corners, which spring open with a new page.
Panel panel(const Theme& theme, ColorRole role, const std::optional<ui_core::Tone>& tone = {},
            float radius_scale = 1);

enum class ButtonStatus : std::uint8_t { Active, Hovered, Pressed, Disabled };
struct Button {
    Color background;
    Color text;
    float radius = 0;  // a larger one than fits makes the ends round

    bool operator==(const Button&) const = default;
};
Button control(const Theme& theme, bool selected, ButtonStatus status);
Button list_item(const Theme& theme, bool selected, ButtonStatus status);

// Around the control that has the keyboard's focus.
Border focus_ring(const Theme& theme);

enum class InputStatus : std::uint8_t { Active, Focused, Disabled };
struct Input {
    Color background;
    Border border;
    Color placeholder;
    Color text;
    Color selection;
};
Input input(const Theme& theme, InputStatus status);

struct Toggle {
    Color track;
    Border border;  // its ends are round
    Color knob;
    float inset = 0.1F;  // of the knob in the track, as a part of the track's height
};
Toggle toggle(const Theme& theme, bool on, bool enabled);

// The part of a scroll bar that moves. It has no track.
struct Scroller {
    Color color;
    float radius = 0;
};
Scroller scroll(const Theme& theme);

}  // namespace pelisto::desktop::style
