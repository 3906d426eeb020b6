/*
 * Turns a tree of elements into a tree of rectangles by recursion. place() limits the room by the
 * element's own lengths, lets the inside() of its kind place the children and report their size
 * together, picks the final size from that, and centers last. It leaves its own rectangle at 0, 0,
 * and the caller moves it within the parent. Between calls nothing is kept but the reference to
 * the TextMeasure, so a child may be placed again in another room, as scroll areas and stretch()
 * do.
 */
#include "ui/layout.h"

#include <algorithm>

namespace pelisto::ui {
namespace {

// Room along a scroll area's way. What would fill it is as large as its content.
constexpr int kEndless = 1 << 24;

constexpr int kFieldTextHeight = 21;

// Lets rows and columns share their rules.
struct Axis {
    // Pointers to members: room.*along.length is the width with kAcross and the height with kDown.
    // All three have to name the same direction.
    int Size::* length;
    int Rect::* extent;
    int Rect::* position;
};
constexpr Axis kAcross{&Size::width, &Rect::width, &Rect::x};
constexpr Axis kDown{&Size::height, &Rect::height, &Rect::y};

// Whether an element wants the room that is left in this direction. A container without a fixed
// length does as soon as one child does, so a plain Panel around a filling text fills too.
bool fills(const Element& element, bool across) {
    const Length length = across ? element.width : element.height;
    if (length.kind == Length::Fill || length.kind == Length::AtLeast) return true;
    if (length.kind == Length::Pixels) return false;
    if (std::holds_alternative<Field>(element.node)) return across;
    if (std::holds_alternative<Button>(element.node)) return false;
    if (const auto* scroll = std::get_if<Scroll>(&element.node)) {
        // Along the way it scrolls the content has no end, so a child's wish to fill says nothing
        // about the area itself.
        if (!across || scroll->horizontal) return false;
    }
    return std::ranges::any_of(element.children,
                               [across](const Element& child) { return fills(child, across); });
}

// An endless room has to stay exactly endless. With padding or gaps taken off, the checks against
// kEndless would take it for a real size.
int less(int room, int taken) {
    return room >= kEndless ? kEndless : std::max(0, room - taken);
}

// AtLeast may go beyond the offer: at_least(120) makes 120 of 50, 200 of 200, and 120 where there
// is no end. Pixels and AtMost never do, so pixels(500) in 391 becomes 391.
int limit(Length length, int room) {
    if (length.kind == Length::AtLeast)
        return room >= kEndless ? length.pixels : std::max(length.pixels, room);
    const bool limited = length.kind == Length::Pixels || length.kind == Length::AtMost;
    return limited ? std::min(length.pixels, room) : room;
}

// Expects a room that limit() has been through, so Pixels and AtLeast can return it as it is.
// AtMost keeps to its content even if a child fills, and so does whoever fills where there is no
// end.
int extent(Length length, bool fills, int content, int room) {
    if (length.kind == Length::Pixels || length.kind == Length::AtLeast) return room;
    if (fills && length.kind != Length::AtMost && room < kEndless) return room;
    return std::min(content, room);
}

class Layout {
public:
    explicit Layout(TextMeasure& measure) : measure_(measure) {}

    Placed place(const Element& element, Size room) {
        // Comes before the children are placed, so that they wrap and fill within the element's
        // own limit.
        room = {limit(element.width, room.width), limit(element.height, room.height)};
        Placed placed;
        const Size content = std::visit(
            [&](const auto& node) { return inside(node, element.children, room, placed.children); },
            element.node);
        placed.rect.width = extent(element.width, fills(element, true), content.width, room.width);
        placed.rect.height = extent(element.height, fills(element, false), content.height, room.height);
        center(element.node, placed);
        return placed;
    }

private:
    using Elements = std::vector<Element>;
    using Places = std::vector<Placed>;

    // Each kind places its children and says how large they are together.
    Size inside(const Text& text, const Elements&, Size room, Places&) {
        return measure_.measure(text, room.width);
    }
    static Size inside(const Space&, const Elements&, Size, Places&) { return {}; }
    static Size inside(const Drawing&, const Elements&, Size, Places&) { return {}; }
    static Size inside(const Board&, const Elements&, Size, Places&) { return {}; }
    Size inside(const Toggle& toggle, const Elements&, Size room, Places&) {
        constexpr int aside = kSwitch.width + kSwitchGap;
        // Switch and gap take 46 + 9 = 55, so in a room of 400 the label wraps at 345.
        const Size label = measure_.measure({toggle.label}, less(room.width, aside));
        return {label.width + aside, std::max(label.height + 2 * kSwitchLabelTop, kSwitch.height)};
    }
    static Size inside(const Field&, const Elements&, Size, Places&) {
        // The 200 counts only where there is no end or under AtMost, since a field otherwise fills
        // its width or has a fixed one.
        return {200, kFieldTextHeight + 2 * kFieldPadding};
    }
    Size inside(const Button& button, const Elements& children, Size room, Places& places) {
        return padded(button.padding, children, room, places);
    }
    Size inside(const Panel& panel, const Elements& children, Size room, Places& places) {
        return padded(panel.padding, children, room, places);
    }
    Size inside(const Box& box, const Elements& children, Size room, Places& places) {
        return padded(box.padding, children, room, places);
    }
    Size inside(const Pin& pin, const Elements& children, Size, Places& places) {
        Placed& child = places.emplace_back(place(children.front(), {kEndless, kEndless}));
        child.rect.x = pin.x;
        child.rect.y = pin.y;
        return {pin.x + child.rect.width, pin.y + child.rect.height};
    }
    Size inside(const Scroll& scroll, const Elements& children, Size room, Places& places) {
        const int lane = scroll.overlay ? 0 : scroll.bar + scroll.gap;
        const Size endless{scroll.horizontal ? kEndless : less(room.width, lane), kEndless};
        Placed& child = places.emplace_back(place(children.front(), endless));
        // Without an end, a filling child came out just as high as its content. If that leaves
        // some of the visible height over, it is placed anew with a real end, so that its own
        // filling children can share the rest.
        if (children.front().height == kFill && child.rect.height < room.height)
            child = place(children.front(), {endless.width, room.height});
        const Rect& content = child.rect;
        return {content.width + lane, content.height};
    }
    Size inside(const Stack&, const Elements& children, Size room, Places& places) {
        for (const Element& child : children) {
            places.push_back(place(child, room));
            // The first child sets the size: later ones are offered just that, and the stack
            // reports it. All lie at the same corner, so what belongs elsewhere has to be in a
            // Pin.
            const Rect& first = places.front().rect;
            room = {first.width, first.height};
        }
        return room;
    }
    Size inside(const Column& column, const Elements& children, Size room, Places& places) {
        return line(children, column.spacing, kDown, kAcross, room, places);
    }
    Size inside(const Row& row, const Elements& children, Size room, Places& places) {
        return line(children, row.spacing, kAcross, kDown, room, places);
    }
    Size inside(const Wrap& wrap, const Elements& children, Size room, Places& places) {
        Size all;
        int x = 0, top = 0;
        std::size_t first_of_line = 0;
        const auto end_line = [&] {
            for (std::size_t i = first_of_line; wrap.centered && i < places.size(); ++i)
                places[i].rect.y += (all.height - top - places[i].rect.height) / 2;
            first_of_line = places.size();
        };
        for (const Element& child : children) {
            Placed placed = place(child, room);
            // With x > 0, a child that is wider than the room doesn't leave an empty line before
            // it.
            if (x > 0 && x + placed.rect.width > room.width) {
                // Has to come before top moves on: all.height - top is the height of the finished
                // line, which centering needs.
                end_line();
                x = 0;
                top = all.height + wrap.spacing;
            }
            placed.rect.x = x;
            placed.rect.y = top;
            all.width = std::max(all.width, x + placed.rect.width);
            all.height = std::max(all.height, top + placed.rect.height);
            x += placed.rect.width + wrap.spacing;
            places.push_back(std::move(placed));
        }
        end_line();
        return all;
    }

    Size padded(Padding padding, const Elements& children, Size room, Places& places) {
        const Size around{2 * padding.horizontal, 2 * padding.vertical};
        const Size left{less(room.width, around.width), less(room.height, around.height)};
        // Only the first child is placed, and there has to be one.
        Rect& child = places.emplace_back(place(children.front(), left)).rect;
        child.x = padding.horizontal;
        child.y = padding.vertical;
        return {child.width + around.width, child.height + around.height};
    }

    // First the children that don't fill, each offered what is left; then the others share the rest.
    Size line(const Elements& children, int spacing, const Axis& along, const Axis& other, Size room,
              Places& places) {
        // Without children the size minus one below would wrap around, and the spacing taken off
        // at the end would never have been added.
        if (children.empty()) return {};
        const bool across = along.length == &Size::width;
        const bool endless = room.*along.length >= kEndless;
        const int gaps = spacing * static_cast<int>(children.size() - 1);
        int left = less(room.*along.length, gaps);
        int filling = 0;
        places.resize(children.size());
        for (std::size_t i = 0; i < children.size(); ++i) {
            // Where there is no end there is nothing to share, so whoever fills is placed like the
            // others and takes the size of its content.
            if (!endless && fills(children[i], across)) {
                ++filling;
                continue;
            }
            Size offered = room;
            offered.*along.length = left;
            places[i] = place(children[i], offered);
            left = less(left, places[i].rect.*along.extent);
        }
        Size size;
        int position = 0;
        for (std::size_t i = 0; i < children.size(); ++i) {
            if (!endless && fills(children[i], across)) {
                Size offered = room;
                // Divides by those still to come, so no pixel is lost to rounding: 10 left for
                // three makes 3, 3 and 4. An AtLeast child may take more than its share, and the
                // line then grows beyond the room.
                offered.*along.length = left / std::max(filling, 1);
                left -= offered.*along.length;
                --filling;
                places[i] = place(children[i], offered);
            }
            places[i].rect.*along.position = position;
            position += places[i].rect.*along.extent + spacing;
            size.*other.length = std::max(size.*other.length, places[i].rect.*other.extent);
        }
        size.*along.length = position - spacing;
        if (room.*other.length >= kEndless) stretch(children, along, other, size.*other.length, places);
        return size;
    }

    // Where there is no end, whoever fills reaches as far as the largest beside it.
    void stretch(const Elements& children, const Axis& along, const Axis& other, int length, Places& places) {
        for (std::size_t i = 0; i < children.size(); ++i) {
            const Length wanted = other.length == &Size::height ? children[i].height : children[i].width;
            Rect& area = places[i].rect;
            if (wanted.kind != Length::Fill || area.*other.extent == length) continue;
            // Placing starts at 0 again, so the position along the line is kept and put back.
            const int position = area.*along.position;
            Size room;
            room.*along.length = area.*along.extent;
            room.*other.length = length;
            places[i] = place(children[i], room);
            places[i].rect.*along.position = position;
        }
    }

    // Only now is known how large the parent is.
    static void center(const Node& node, Placed& placed) {
        const auto* box = std::get_if<Box>(&node);
        const auto* row = std::get_if<Row>(&node);
        const auto* column = std::get_if<Column>(&node);
        const bool both = box && box->centered;
        for (Placed& child : placed.children) {
            // Rows and columns center only against their own direction, as line() has set the
            // positions along it. For a box this replaces the offset of the padding. A child of 16
            // in 78 lands at 31.
            if (both || (column && column->centered))
                child.rect.x = (placed.rect.width - child.rect.width) / 2;
            if (both || (row && row->centered)) child.rect.y = (placed.rect.height - child.rect.height) / 2;
        }
    }

    TextMeasure& measure_;
};

}  // namespace

Placed layout(const Element& page, Size window, TextMeasure& measure) {
    return Layout(measure).place(page, window);
}

}  // namespace pelisto::ui
