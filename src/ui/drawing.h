#pragma once

#include "ui-core/tone.h"

#include <string>
#include <variant>
#include <vector>

// Pictures of lines, in pixels from the top left corner. Colours are roles, so a new theme only paints anew.
namespace pelisto::ui {

struct Point {
    float x = 0;
    float y = 0;

    bool operator==(const Point&) const = default;
};

struct Ink {
    ui_core::ColorRole role = ui_core::ColorRole::Primary;
    float alpha = 1;

    bool operator==(const Ink&) const = default;
};

struct Pen {
    Ink ink{};
    float width = 1;
    bool round = true;    // its ends
    bool dashed = false;  // 4 pixels drawn, 5 left out

    bool operator==(const Pen&) const = default;
};

namespace shape {

struct Path {
    std::vector<std::vector<Point>> lines;  // each from point to point, left open
    Pen pen{};

    bool operator==(const Path&) const = default;
};
struct Disc {  // the area within a circle
    Point center;
    float radius = 0;
    Ink ink{};

    bool operator==(const Disc&) const = default;
};
struct Arc {  // a part of a circle, clockwise
    Point center;
    float radius = 0;
    Pen pen{};
    float from = 0;  // in turns: 0 is the top, a quarter the right
    float turns = 1;

    bool operator==(const Arc&) const = default;
};
struct Caption {
    std::string text;
    Point center;
    float size = 12;
    float width = 1000;  // of the room for it: the letters shrink to that
    Ink ink{ui_core::ColorRole::OnSurface};

    bool operator==(const Caption&) const = default;
};
struct Label {  // a name below something, on a ground that hides what goes on behind it
    std::string text;
    Point center;  // of its upper edge
    float size = 11;
    float width = 0;  // of a line; what doesn't fit ends in dots
    int lines = 1;

    bool operator==(const Label&) const = default;
};

}  // namespace shape

using Shape = std::variant<shape::Path, shape::Disc, shape::Arc, shape::Caption, shape::Label>;

// Later ones lie on top.
using Shapes = std::vector<Shape>;

}  // namespace pelisto::ui
