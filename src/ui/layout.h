#pragma once

#include "ui/element.h"

#include <vector>

// Where everything on a page goes. In logical pixels, without a screen.
namespace pelisto::ui {

struct Size {
    int width = 0;
    int height = 0;

    bool operator==(const Size&) const = default;
};

struct Rect {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;

    bool operator==(const Rect&) const = default;
};

// Where an element lies in its parent, and its children in it.
struct Placed {
    Rect rect;
    std::vector<Placed> children;
};

// The sizes of texts: from real fonts, or in tests from a rule.
class TextMeasure {
public:
    virtual ~TextMeasure() = default;

    // Of a text whose lines are at most so wide.
    virtual Size measure(const Text& text, int width) = 0;
};

// Within a toggle the switch comes first, then its label. A painter needs to know.
inline constexpr Size kSwitch{46, 23};
inline constexpr int kSwitchGap = 9;
inline constexpr int kSwitchLabelTop = 1;

// Between the edge of a text field and its text.
inline constexpr int kFieldPadding = 11;

Placed layout(const Element& page, Size window, TextMeasure& measure);

}  // namespace pelisto::ui
