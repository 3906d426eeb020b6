#pragma once

#include "ui/drawing.h"
#include "ui/message.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// A drawing with pieces that a person can point at, and take with the pointer to another place. Nothing has
// moved until the state says so: a piece that was let go is back at its place until then.
namespace pelisto::ui {

struct Board {
    struct Piece {
        std::string key;  // the same from page to page, also during a drag
        Shapes shapes;
        Point center;  // where its links end
        Point corner;  // of the area in which it is hit
        float width = 0;
        float height = 0;

        std::optional<Message> press{};  // none: it only looks
        std::optional<Message> drop{};   // with_place completes it; none: it can't be moved

        bool operator==(const Piece&) const = default;
    };

    // A line between two pieces, which follows them.
    struct Link {
        std::size_t from = 0;
        std::size_t to = 0;
        Pen pen{};

        bool operator==(const Link&) const = default;
    };

    std::vector<Link> links;    // below all pieces
    std::vector<Piece> pieces;  // later ones lie on top, and are hit first
    Point origin{};             // where the pieces' (0, 0) is, so that nothing is cut at the edge

    bool operator==(const Board&) const = default;
};

// The piece that a press there takes; null if there is none.
const Board::Piece* piece_at(const Board& board, Point at);

// The message of a piece that was put down, with the new place of its center.
Message with_place(Message message, std::int64_t x, std::int64_t y);

// A piece that is held. Whoever shows the board keeps it.
struct Drag {
    std::string key;
    Point start;  // of the pointer
    Point current;

    bool operator==(const Drag&) const = default;
};

struct PointerEvent {
    enum Kind : std::uint8_t {
        Press,  // of the left button
        Move,
        Release,
        Interruption  // the window has lost the pointer or the keyboard
    };
    Kind kind{};
    Point at{};
};

struct Response {
    std::optional<Message> message{};
    bool redraw = false;
    bool taken = false;  // nobody else shall have the event

    bool operator==(const Response&) const = default;
};

Response respond(const Board& board, std::optional<Drag>& drag, const PointerEvent& event);

// The piece that the drag has taken from its place, if any.
const Board::Piece* moved_piece(const Board& board, const std::optional<Drag>& drag);

// From bottom to top. What moves with the pointer is apart, so that the rest can be kept as a picture.
struct Layers {
    Shapes moving_links;
    Shapes still;
    Shapes moving_piece;
};
Layers draw(const Board& board, const std::optional<Drag>& drag);

enum class Cursor : std::uint8_t { Arrow, Finger, OpenHand, ClosedHand };
Cursor cursor(const Board& board, const std::optional<Drag>& drag, Point at);

}  // namespace pelisto::ui
