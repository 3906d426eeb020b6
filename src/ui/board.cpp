/*
 * Turns pointer events on a board into messages, and a board with its drag into shapes and a
 * cursor. The caller keeps the drag between calls: respond starts, updates and ends it, while draw
 * and cursor only read it. It knows its piece by key, which is looked up anew on each call, so the
 * board may be replaced in between. The board itself stays as it is; a move leaves here only as a
 * message.
 */
#include "ui/board.h"

#include <algorithm>
#include <cmath>
#include <ranges>

namespace pelisto::ui {
namespace {

// Hands tremble: a shorter way is a click.
constexpr float kShortestDrag = 5;

Point operator+(Point one, Point other) {
    return {one.x + other.x, one.y + other.y};
}
Point operator-(Point one, Point other) {
    return {one.x - other.x, one.y - other.y};
}

// Null without a drag, when no piece has the key any more, or when the piece has lost its press.
const Board::Piece* held(const Board& board, const std::optional<Drag>& drag) {
    if (!drag) return nullptr;
    const auto found = std::ranges::find(board.pieces, drag->key, &Board::Piece::key);
    return found != board.pieces.end() && found->press ? &*found : nullptr;
}

// A path has no center, so each of its points is shifted; the other shapes go to the template and
// move by their center.
struct Mover {
    Point by;

    void operator()(shape::Path& path) const {
        for (auto& line : path.lines) {
            for (Point& point : line) point = point + by;
        }
    }
    void operator()(auto& shape) const { shape.center = shape.center + by; }
};

Response let_go(const Board::Piece& piece, const Drag& drag) {
    const Point way = drag.current - drag.start;
    // The straight way from press to last move counts: 4.9 pixels are still a click, exactly 5 are
    // a drag.
    if (std::hypot(way.x, way.y) < kShortestDrag) return {.message = piece.press, .taken = true};
    if (!piece.drop) return {.redraw = true};
    // Only the difference of two pointer positions is added, so the board's origin and the spot
    // where the piece was gripped don't matter.
    const Point place = piece.center + way;
    return {.message = with_place(*piece.drop, std::llround(place.x), std::llround(place.y)),
            .redraw = true,
            .taken = true};
}

}  // namespace

const Board::Piece* piece_at(const Board& board, Point at) {
    // Backwards, because later pieces are drawn on top.
    for (const Board::Piece& piece : board.pieces | std::views::reverse) {
        // The right and lower edges are outside: a corner at 70 with a width of 84 is hit from 70
        // up to, but not at, 154.
        const Point inside = at - board.origin - piece.corner;
        const bool is_hit =
            inside.x >= 0 && inside.x < piece.width && inside.y >= 0 && inside.y < piece.height;
        // A piece without press lets the pointer through to what lies below it.
        if (is_hit && piece.press) return &piece;
    }
    return nullptr;
}

Message with_place(Message message, std::int64_t x, std::int64_t y) {
    // Messages of another kind come back unchanged.
    if (auto* asked = std::get_if<message::Intent>(&message)) {
        if (auto* place = std::get_if<ui_core::intent::PlaceAt>(&asked->intent)) {
            place->x = x;
            place->y = y;
        }
    }
    return message;
}

Response respond(const Board& board, std::optional<Drag>& drag, const PointerEvent& event) {
    const Board::Piece* piece = held(board, drag);
    // Must come before the switch, so that a release can't send anything for a piece that is no
    // longer held. The event is used up by this.
    if (drag && !piece) {  // it has gone, or nothing may be changed now
        drag.reset();
        return {.redraw = true};
    }
    switch (event.kind) {
        case PointerEvent::Press: {
            const Board::Piece* found = piece_at(board, event.at);
            if (!found) return {};
            drag = Drag{found->key, event.at, event.at};
            return {.taken = true};
        }
        case PointerEvent::Move:
            if (!piece) return {};
            drag->current = event.at;
            return {.redraw = true, .taken = true};
        case PointerEvent::Release:
            // The release's own position isn't read; the last move decides. The drag is emptied
            // first, and its old value lives on until let_go has returned.
            return piece ? let_go(*piece, *std::exchange(drag, std::nullopt)) : Response();
        case PointerEvent::Interruption: return {.redraw = std::exchange(drag, std::nullopt).has_value()};
    }
    return {};
}

// A piece without drop can be held, but stays where it is while the pointer moves.
const Board::Piece* moved_piece(const Board& board, const std::optional<Drag>& drag) {
    const Board::Piece* piece = held(board, drag);
    return piece && piece->drop ? piece : nullptr;
}

Layers draw(const Board& board, const std::optional<Drag>& drag) {
    Layers layers;
    const Board::Piece* moved = moved_piece(board, drag);
    const auto center = [&](const Board::Piece& piece) {
        // Compares addresses, which works because moved points into this same board. Without a
        // drag it is null, so the drag isn't read then.
        return &piece == moved ? piece.center + (drag->current - drag->start) : piece.center;
    };
    for (const Board::Link& link : board.links) {
        // Both numbers are positions in pieces and must be within it.
        const Board::Piece& from = board.pieces[link.from];
        const Board::Piece& to = board.pieces[link.to];
        Shapes& layer = &from == moved || &to == moved ? layers.moving_links : layers.still;
        layer.emplace_back(shape::Path{{{center(from), center(to)}}, link.pen});
    }
    // After the links, so that the still pieces cover the still links.
    for (const Board::Piece& piece : board.pieces) {
        if (&piece != moved) {
            layers.still.insert(layers.still.end(), piece.shapes.begin(), piece.shapes.end());
            continue;
        }
        // A copy is shifted; the board's own shapes keep their place.
        layers.moving_piece = piece.shapes;
        for (Shape& shape : layers.moving_piece) std::visit(Mover{drag->current - drag->start}, shape);
    }
    return layers;
}

Cursor cursor(const Board& board, const std::optional<Drag>& drag, Point at) {
    // Asked first, so the hand stays closed even where the pointer has left the piece.
    if (held(board, drag)) return Cursor::ClosedHand;
    const Board::Piece* piece = piece_at(board, at);
    if (!piece) return Cursor::Arrow;
    return piece->drop ? Cursor::OpenHand : Cursor::Finger;
}

}  // namespace pelisto::ui
