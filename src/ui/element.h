#pragma once

#include "ui-core/tone.h"
#include "ui/board.h"
#include "ui/drawing.h"
#include "ui/message.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// What a page looks like, as data: a tree that compares, that tests read, and that the window turns into real
// widgets. Whoever makes one needs to know nothing of those.
namespace pelisto::ui {

using ui_core::ColorRole;

// How wide or high an element is, if there is room.
struct Length {
    enum Kind : std::uint8_t {
        Shrink,  // as its content, but all there is if something in it fills
        Fill,    // all there is, shared with its neighbours that fill too
        Pixels,
        AtMost,  // as its content, up to so many pixels
        AtLeast  // all there is, and so many pixels where that is less or has no end
    };
    Kind kind{};
    int pixels = 0;

    bool operator==(const Length&) const = default;
};
inline constexpr Length kFill{Length::Fill};
constexpr Length pixels(int size) {
    return {Length::Pixels, size};
}
constexpr Length at_most(int size) {
    return {Length::AtMost, size};
}
constexpr Length at_least(int size) {
    return {Length::AtLeast, size};
}

struct Padding {
    int vertical = 0;  // above and below
    int horizontal = 0;

    bool operator==(const Padding&) const = default;
};

// ---- What only places its children ----

struct Column {
    int spacing = 0;
    bool centered = false;  // from left to right

    bool operator==(const Column&) const = default;
};
struct Row {
    int spacing = 0;
    bool centered = false;  // from top to bottom

    bool operator==(const Row&) const = default;
};
// A row that goes on in the next line.
struct Wrap {
    int spacing = 0;  // also between the lines
    bool centered = false;

    bool operator==(const Wrap&) const = default;
};
// One child, with room around it.
struct Box {
    Padding padding;
    bool centered = false;  // both ways, where the box is larger

    bool operator==(const Box&) const = default;
};
// Children one above the other, as large as the first.
struct Stack {
    bool operator==(const Stack&) const = default;
};
// One child of a stack, at a place of its own.
struct Pin {
    int x = 0;
    int y = 0;

    bool operator==(const Pin&) const = default;
};
struct Space {
    bool operator==(const Space&) const = default;
};

// ---- What is seen ----

// A card with one child.
struct Panel {
    Padding padding{20, 20};
    ColorRole role = ColorRole::SurfaceContainerLow;
    std::optional<ui_core::Tone> tone{};  // in place of the role
    float radius_scale = 1;

    bool operator==(const Panel&) const = default;
};
struct Text {
    std::string text;
    int size = 16;
    bool semibold = false;
    bool muted = false;
    bool centered = false;

    bool operator==(const Text&) const = default;
};
struct Drawing {
    Shapes shapes;

    bool operator==(const Drawing&) const = default;
};

// ---- What a person can use. Without its message a control is shown, but disabled. ----

// One child, which is only painted: controls in a button don't work.
struct Button {
    enum Look : std::uint8_t {
        Pill,
        ListItem,
        Bare  // nothing but its child
    };
    std::optional<Message> press{};
    Look look{};
    bool selected = false;  // also marks the most likely one of several
    bool choice = false;    // one of several things, of which the selected one holds
    Padding padding{9, 14};
    bool keyboard_only = false;  // the pointer goes to what lies below
    std::string name{};          // said in place of the texts in it

    bool operator==(const Button&) const = default;
};
struct Toggle {
    std::string label;
    bool on = false;
    std::optional<Message> press{};  // asks for the other state

    bool operator==(const Toggle&) const = default;
};
struct Field {
    std::string name;  // shown while it is empty
    std::string text;
    bool secret = false;
    std::optional<Message> typed{};  // with_text completes it; without one the field is locked
    std::optional<Message> entered{};

    bool operator==(const Field&) const = default;
};
// One child, of which a part shows. One that fills it is at least as high as that part.
struct Scroll {
    int bar = 4;              // how wide
    int gap = 5;              // between content and bar
    bool overlay = false;     // bars lie over the content and take no room
    bool horizontal = false;  // also from left to right
    bool tight = false;       // in a frame: shadows too are cut at its edge
    bool returns = false;     // opens where it was left, not at its top

    bool operator==(const Scroll&) const = default;
};

using Node = std::variant<Column, Row, Wrap, Box, Stack, Pin, Space, Panel, Text, Drawing, Button, Toggle,
                          Field, Scroll, Board>;

struct Element {
    Node node;
    std::vector<Element> children{};
    Length width{};
    Length height{};

    // Tells it from its siblings, through all changes. What has none is known by its kind and its place among
    // its like, and loses focus and scroll place when one is put before it.
    std::string key{};

    // To find its widget by, such as the text field that shall have the focus.
    std::string id{};

    bool operator==(const Element&) const = default;
};

// What a screen reader says: its name or label, or else all texts in it.
std::string name(const Element& element);

// The control that a person would find under that name, in the order of the page. Null if there is none.
const Element* by_name(const Element& page, std::string_view wanted);
const Element* by_name(const Element&& page, std::string_view wanted) = delete;  // would point into the past

// What a click there would send; `at` is seen from the element's corner.
std::optional<Message> sent_by(const Element& element, Point at);

// One line for each element, for tests to compare and to show. What is typed into a secret field isn't in it.
std::string dump(const Element& element);

}  // namespace pelisto::ui
