#include "desktop/board_view.h"

#include "desktop/paint.h"

#include <QMouseEvent>
#include <QPainter>
#include <utility>

namespace pelisto::desktop {

BoardView::BoardView(QWidget* parent, const Shown& shown, Send send)
    : QWidget(parent),
      shown_(shown),
      send_(std::move(send)) {
    setMouseTracking(true);
}

void BoardView::paintEvent(QPaintEvent*) {
    ui::Layers layers = draw(board(), drag_);
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    paint(painter, *shown_.theme, layers.moving_links);
    if (drag_) {
        const Still& rest = still(std::move(layers.still));
        painter.drawPixmap(rest.area.topLeft(), rest.picture);
    } else {
        paint(painter, *shown_.theme, layers.still);
    }
    paint(painter, *shown_.theme, layers.moving_piece);
}

const BoardView::Still& BoardView::still(ui::Shapes shapes) {
    const QRect area = visibleRegion().boundingRect();
    if (still_ && still_->area == area && still_->shapes == shapes && still_->theme == *shown_.theme)
        return *still_;
    const double scale = devicePixelRatioF();
    QPixmap picture(area.size() * scale);
    picture.setDevicePixelRatio(scale);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(-area.topLeft());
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
    if (event->type() == QEvent::ActivationChange && !isActiveWindow())
        follow(ui::respond(board(), drag_, {ui::PointerEvent::Interruption}));
}

void BoardView::respond(ui::PointerEvent::Kind kind, QMouseEvent& event) {
    const ui::Point at{static_cast<float>(event.position().x()), static_cast<float>(event.position().y())};
    event.setAccepted(follow(ui::respond(board(), drag_, {kind, at})));
    constexpr Qt::CursorShape shapes[] = {Qt::ArrowCursor, Qt::PointingHandCursor, Qt::OpenHandCursor,
                                          Qt::ClosedHandCursor};
    setCursor(shapes[static_cast<int>(ui::cursor(board(), drag_, at))]);
}

bool BoardView::follow(const ui::Response& response) {
    if (!drag_) still_.reset();
    if (response.redraw) update();
    if (response.message) send_(*response.message);
    return response.taken;
}

}  // namespace pelisto::desktop
