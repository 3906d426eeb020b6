/*
 * Paints a board and lets its pieces be dragged. Mouse events go through respond() to the ui
 * library, which updates drag_ and answers with a Response; follow() then repaints, moves the Hand
 * and sends the message. During a drag three layers come together: the links that move are painted
 * live, what stands still comes from a cached picture, and the dragged piece is painted by the
 * Hand, a separate widget above the whole window.
 */
#include "desktop/board_view.h"

#include "desktop/paint.h"

#include <QMouseEvent>
#include <QPainter>
#include <utility>

namespace pelisto::desktop {

// Shows the piece that is dragged above all else in the window, and its links beyond the board's edge, where
// the board would cut them off.
class BoardView::Hand final : public QWidget {
public:
    // A child of the window and not of the view, which would clip it. It takes no mouse events, so
    // the view below it still gets the moves and the release.
    explicit Hand(const BoardView& view) : QWidget(view.window()), view_(view) {
        setAttribute(Qt::WA_TransparentForMouseEvents);
    }

    // Covers all that moves.
    void follow(const ui::Board::Piece& piece, const ui::Drag& drag) {
        // In the board's coordinates: a piece at (100, 100), taken at (90, 90) and now at (120,
        // 95), has its center at (130, 105). With a height of 40 the area goes from (90, 65) to
        // (170, 145).
        const QPointF center = to_qt(piece.center) + to_qt(drag.current) - to_qt(drag.start);
        const double reach = piece.height;  // with its name
        QRectF area(center - QPointF(reach, reach), center + QPointF(reach, reach));
        for (const ui::Shape& link : draw(view_.board(), drag).moving_links) {
            // Counts on each moving link being a path whose first line isn't empty. Only its two
            // ends are looked at, so a link that bulges out between them would be cut off.
            const auto& ends = std::get<ui::shape::Path>(link).lines.front();
            area |= QRectF(to_qt(ends.front()), to_qt(ends.back())).normalized();
        }
        area.translate(to_qt(view_.board().origin));
        // From the board to the view, then to the window, whose coordinates a child's geometry
        // has. Rounds outwards, so that no edge is lost.
        setGeometry(area.toAlignedRect().translated(view_.mapTo(window(), QPoint(0, 0))));
        show();
        raise();  // a new page may have come above
    }

protected:
    void paintEvent(QPaintEvent*) override {
        const ui::Layers layers = draw(view_.board(), view_.drag_);
        const QPoint corner = mapFrom(window(), view_.mapTo(window(), QPoint(0, 0)));
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        // The view paints the same links where it can be seen. Painting them here too would lay
        // them over each other, and over the pieces that stand still.
        painter.setClipRegion(QRegion(rect()) - view_.seen().translated(corner));
        painter.translate(corner + to_qt(view_.board().origin));
        paint(painter, *view_.shown_.theme, layers.moving_links);
        // The piece itself is painted by nobody else during a drag, so it needs its full area.
        painter.setClipping(false);
        paint(painter, *view_.shown_.theme, layers.moving_piece);
    }

private:
    const BoardView& view_;
};

// As far as what is around it doesn't hide it.
QRegion BoardView::seen() const {
    QRegion region = rect();
    QPoint corner;
    // Climbs from the view to just below the window and cuts the region with each widget's frame.
    // `corner` is where the view lies in `around`: for a view at (10, 20) in its parent, the
    // parent's frame is moved by (-10, -20) to be in the view's coordinates.
    for (const QWidget* around = this; around != window(); around = around->parentWidget()) {
        const QRegion frame = around->mask().isEmpty() ? QRegion(around->rect()) : around->mask();
        region &= frame.translated(-corner);
        corner += around->pos();
    }
    return region;
}

BoardView::BoardView(QWidget* parent, const Shown& shown, Send send)
    : QWidget(parent),
      shown_(shown),
      send_(std::move(send)) {
    // Without this Qt reports moves only while a button is down, and the cursor couldn't change
    // over a piece.
    setMouseTracking(true);
}
BoardView::~BoardView() {
    // The window owns the Hand, so it wouldn't go along with the view. If the window has deleted
    // it first, the QPointer is null and nothing happens.
    delete hand_;
}

void BoardView::paintEvent(QPaintEvent*) {
    ui::Layers layers = draw(board(), drag_);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    const QPointF origin = to_qt(board().origin);
    painter.translate(origin);
    paint(painter, *shown_.theme, layers.moving_links);
    if (drag_) {
        // The painter is already moved by the origin, so it is taken off again from the picture's
        // place, which is in the view's coordinates.
        const Still& rest = still(std::move(layers.still));
        painter.drawPixmap(rest.area.topLeft() - origin, rest.picture);
    } else {
        paint(painter, *shown_.theme, layers.still);
    }
}

const BoardView::Still& BoardView::still(ui::Shapes shapes) {
    const QRect area = visibleRegion().boundingRect();
    // A picture serves only for the same visible area, shapes and theme; scrolling or a new page
    // during the drag makes a new one.
    if (still_ && still_->area == area && still_->shapes == shapes && still_->theme == *shown_.theme)
        return *still_;
    const double scale = devicePixelRatioF();
    // In the screen's own pixels: 200 by 100 at a scale of 1.5 becomes 300 by 150, and stays
    // sharp.
    QPixmap picture(area.size() * scale);
    picture.setDevicePixelRatio(scale);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(to_qt(board().origin) - area.topLeft());
    paint(painter, *shown_.theme, shapes);
    return still_.emplace(std::move(shapes), *shown_.theme, area, std::move(picture));
}

void BoardView::mousePressEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return event->ignore();
    respond(ui::PointerEvent::Press, *event);
}

void BoardView::mouseMoveEvent(QMouseEvent* event) {
    respond(ui::PointerEvent::Move, *event);
}

void BoardView::mouseReleaseEvent(QMouseEvent* event) {
    if (event->button() != Qt::LeftButton) return event->ignore();
    respond(ui::PointerEvent::Release, *event);
}

void BoardView::changeEvent(QEvent* event) {
    // Once another window is active, the release may not come here, so the drag is told that it
    // was interrupted.
    if (event->type() == QEvent::ActivationChange && !isActiveWindow())
        follow(ui::respond(board(), drag_, {ui::PointerEvent::Interruption}));
}

void BoardView::respond(ui::PointerEvent::Kind kind, QMouseEvent& event) {
    const ui::Point at{static_cast<float>(event.position().x()), static_cast<float>(event.position().y())};
    // An event that the board doesn't take is passed on to the widgets around it.
    event.setAccepted(follow(ui::respond(board(), drag_, {kind, at})));
    constexpr Qt::CursorShape shapes[] = {Qt::ArrowCursor, Qt::PointingHandCursor, Qt::OpenHandCursor,
                                          Qt::ClosedHandCursor};
    // Asked after follow(), since a press or release has changed drag_ by then. The table above
    // has to keep the order of the values that ui::cursor() returns.
    setCursor(shapes[static_cast<int>(ui::cursor(board(), drag_, at))]);
}

void BoardView::move_hand() {
    const ui::Board::Piece* piece = moved_piece(board(), drag_);
    // Deleting also empties the QPointer, so the next drag makes a new Hand.
    if (!piece) return delete hand_;
    if (!hand_) hand_ = new Hand(*this);
    hand_->follow(*piece, *drag_);
}

bool BoardView::follow(const ui::Response& response) {
    // The picture is of use only during a drag, and would hold its memory for nothing.
    if (!drag_) still_.reset();
    // With a Hand there is always something to do: it has to follow, or to vanish after the last
    // step of the drag.
    if (response.redraw || hand_) {
        move_hand();
        update();
    }
    if (response.message) send_(*response.message);
    return response.taken;
}

}  // namespace pelisto::desktop
