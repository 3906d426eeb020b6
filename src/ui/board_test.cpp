/*
 * Plays short runs of pointer events on a board with two linked pieces and checks the answers, the
 * drag, the layers and the cursor. Desk keeps the drag from one event to the next, as a caller of
 * respond has to.
 */
#include "ui/board.h"

#include <gtest/gtest.h>

namespace pelisto::ui {
namespace {

const Message kOpen = message::Intent{ui_core::intent::FocusNode()};
const Message kPlace = message::Intent{ui_core::intent::PlaceAt{.graph_width_px = 1270}};

// Each piece is 84 wide, so those at 0 and 70 overlap from 70 to 84. The disc's center is 2 above
// the piece's own, which lets the tests tell the two apart.
Board::Piece piece(std::string key, float x) {
    return {.key = std::move(key),
            .shapes = {shape::Disc{{x + 42, 40}, 30}},
            .center = {x + 42, 42},
            .corner = {x, 0},
            .width = 84,
            .height = 92,
            .press = kOpen};
}

// A phone that can be moved, and earbuds beside it that can't.
struct Desk {
    Desk() { board.pieces[0].drop = kPlace; }

    // Gives back only the last answer, while the drag outlasts the call, so a test can go on with
    // it.
    Response go(std::initializer_list<PointerEvent> events) {
        Response last;
        for (const PointerEvent& event : events) last = respond(board, drag, event);
        return last;
    }

    Board board{{{0, 1, {}}}, {piece("phone", 0), piece("earbuds", 70)}};
    std::optional<Drag> drag;
};

TEST(Board, TellsClicksFromDrags) {
    Desk desk;
    // A way of 4.9 pixels stays below the limit of 5, so the press message comes.
    EXPECT_EQ(
        desk.go(
            {{PointerEvent::Press, {10, 10}}, {PointerEvent::Move, {14.9F, 10}}, {PointerEvent::Release}}),
        (Response{.message = kOpen, .taken = true}));
    // The way is 105 to the right and 40.5 up. From the center (42, 42) that leads to 147 and 1.5,
    // which is rounded to 2.
    EXPECT_EQ(desk.go({{PointerEvent::Press, {10, 10}},
                       {PointerEvent::Move, {115, -30.5F}},
                       {PointerEvent::Release}})
                  .message,
              with_place(kPlace, 147, 2));
    // What can't be moved falls back.
    EXPECT_EQ(
        desk.go({{PointerEvent::Press, {100, 91}}, {PointerEvent::Move, {10, 10}}, {PointerEvent::Release}}),
        (Response{.redraw = true}));
    // 154 is 70 + 84, the first place right of the earbuds, so no drag begins and the later events
    // do nothing.
    EXPECT_EQ(
        desk.go({{PointerEvent::Press, {154, 10}}, {PointerEvent::Move, {10, 10}}, {PointerEvent::Release}}),
        Response());
}

TEST(Board, HitsWhatLiesOnTop) {
    Desk desk;
    // 75 lies in both pieces; the later one gets the press.
    desk.go({{PointerEvent::Press, {75, 10}}});
    EXPECT_EQ(desk.drag->key, "earbuds");
}

TEST(Board, MovesAPieceWithItsLinks) {
    Desk desk;
    desk.go({{PointerEvent::Press, {10, 10}}, {PointerEvent::Move, {20, 40}}});
    // The way is (10, 30): the link's end goes from (42, 42) to (52, 72) and the disc from (42,
    // 40) to (52, 70), while the earbuds stay.
    const Layers layers = draw(desk.board, desk.drag);
    EXPECT_EQ(std::get<shape::Path>(layers.moving_links.at(0)).lines,
              (std::vector<std::vector<Point>>{{{52, 72}, {112, 42}}}));
    EXPECT_EQ(std::get<shape::Disc>(layers.moving_piece.at(0)).center, (Point{52, 70}));
    EXPECT_EQ(std::get<shape::Disc>(layers.still.at(0)).center, (Point{112, 40}));

    // A newer page, on which the piece has moved by itself, doesn't take it out of the hand.
    desk.board.pieces[0].center.x += 100;
    // The way is added to the center on the newer page: 142 + 10 is 152, and 42 + 30 is 72.
    EXPECT_EQ(desk.go({{PointerEvent::Release}}).message, with_place(kPlace, 152, 72));
}

TEST(Board, DropsADragThatCannotGoOn) {
    // Once the pointer is lost, once the piece can't be pressed any more. Both times nothing is
    // sent, though the way was long enough for a drop.
    for (const bool locked : {false, true}) {
        Desk desk;
        desk.go({{PointerEvent::Press, {10, 10}}, {PointerEvent::Move, {90, 40}}});
        if (locked) desk.board.pieces[0].press.reset();
        EXPECT_EQ(desk.go({{locked ? PointerEvent::Release : PointerEvent::Interruption}}),
                  (Response{.redraw = true}));
        EXPECT_EQ(desk.drag, std::nullopt);
    }
}

TEST(Board, ShowsWhatThePointerCanDo) {
    Desk desk;
    EXPECT_EQ(cursor(desk.board, {}, {10, 10}), Cursor::OpenHand);
    EXPECT_EQ(cursor(desk.board, {}, {100, 10}), Cursor::Finger);
    EXPECT_EQ(cursor(desk.board, {}, {200, 10}), Cursor::Arrow);
    // The earbuds can't be moved, but they are held all the same, and the hand stays closed at
    // 200, where no piece lies.
    desk.go({{PointerEvent::Press, {100, 10}}});
    EXPECT_EQ(cursor(desk.board, desk.drag, {200, 10}), Cursor::ClosedHand);
}

}  // namespace
}  // namespace pelisto::ui
