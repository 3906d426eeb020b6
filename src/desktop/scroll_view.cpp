/*
 * Shows part of a larger painted surface and moves that surface behind it. The two bars hold the
 * position: a change of their value moves the surface, and dragging, the wheel, reveal() and
 * turn_page() all work by changing it. arrange() gives the bars their ranges and everything its
 * size, so it has to run before the others have something to scroll.
 */
#include "desktop/scroll_view.h"

#include "desktop/paint.h"

#include <QCoreApplication>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>
#include <QWindow>
#include <algorithm>

namespace pelisto::desktop {
namespace {

constexpr int kShadow = 16;  // below the last card, where nothing is cut off

// Qt's own bar, but as thin as ours and without arrows.
class Bar final : public QScrollBar {
public:
    Bar(Qt::Orientation orientation, QWidget* parent, const style::Theme& theme)
        : QScrollBar(orientation, parent),
          theme_(theme) {
        setFocusPolicy(Qt::NoFocus);
        // Qt would begin with 0 to 99. arrange() takes a maximum above 0 as a sign that the
        // content was wider before, and has_more() as a sign that there is more to see.
        setRange(0, 0);
        setSingleStep(20);  // a notch of the wheel is three of them
    }

    void set_thickness(int thickness) { thickness_ = thickness; }

protected:
    void paintEvent(QPaintEvent*) override {
        const style::Scroller look = style::scroll(theme_);
        const Span span = scroller();
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        // The scroller lies at the outer edge, since the bar is wider than what is drawn of it:
        // arrange() adds the gap.
        const QRectF area = is_down() ? QRectF(width() - thickness_, span.start, thickness_, span.length)
                                      : QRectF(span.start, height() - thickness_, span.length, thickness_);
        paint(painter, look.color, area, std::min<double>(look.radius, thickness_ / 2.0));
    }
    void mousePressEvent(QMouseEvent* event) override {
        const Span span = scroller();
        grip_ = along(*event) - span.start;
        // A press beside the scroller takes it by its middle, so it jumps there. With a scroller
        // from 100 to 140, a press at 110 holds it at 10. One at 300 would give 200, so 20 is used
        // and the scroller goes to 280.
        if (grip_ < 0 || grip_ > span.length) grip_ = span.length / 2;
        mouseMoveEvent(event);
    }
    void mouseMoveEvent(QMouseEvent* event) override {
        const double way = length() - scroller().length;
        // The reverse of scroller(). With 150 of way, a maximum of 600, the pointer at 95 and a
        // grip of 20, the value is 75 / 150 * 600 = 300. Without way there is nothing to divide
        // by.
        if (way > 0) setValue(static_cast<int>((along(*event) - grip_) / way * maximum()));
    }
    // Press and move are handled here without the base class, so it has no press of its own to
    // end.
    void mouseReleaseEvent(QMouseEvent*) override {}

private:
    struct Span {
        double start;
        double length;
    };

    bool is_down() const { return orientation() == Qt::Vertical; }
    double length() const { return is_down() ? height() : width(); }
    double along(const QMouseEvent& event) const {
        return is_down() ? event.position().y() : event.position().x();
    }
    Span scroller() const {
        constexpr double smallest = 24;
        // The share of the content that is shown: a bar of 300 with a page of 300 and a maximum of
        // 900 gets 75. The upper bound is raised to 24 for shorter bars, as std::clamp needs its
        // bounds in order.
        const double size = std::clamp(length() * pageStep() / (maximum() + pageStep()), smallest,
                                       std::max(smallest, length()));
        return {maximum() > 0 ? (length() - size) * value() / maximum() : 0, size};
    }

    const style::Theme& theme_;
    int thickness_ = 0;
    double grip_ = 0;  // where in the scroller the pointer holds it
};

class Surface final : public QWidget {
public:
    Surface(QWidget* parent, std::function<void(QPainter&)> paint)
        : QWidget(parent),
          paint_(std::move(paint)) {}

protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.translate(ScrollView::origin());
        paint_(painter);
    }

private:
    std::function<void(QPainter&)> paint_;
};

void set_range(QScrollBar& bar, int content, int shown) {
    bar.setPageStep(shown);
    bar.setRange(0, std::max(0, content - shown));
    bar.setVisible(content > shown);
}

}  // namespace

ScrollView::ScrollView(QWidget* parent, const style::Theme& theme,
                       std::function<void(QPainter&)> paint_surface, int* place)
    : QWidget(parent),
      surface_(new Surface(this, std::move(paint_surface))),
      down_(new Bar(Qt::Vertical, this, theme)),
      across_(new Bar(Qt::Horizontal, this, theme)) {
    const auto move = [this] { surface_->move(-across_->value(), -down_->value()); };
    connect(down_, &QScrollBar::valueChanged, this, move);
    connect(across_, &QScrollBar::valueChanged, this, move);
    if (!place) return;
    // The range is still empty and would cut the value to 0, so it is stretched to the remembered
    // place until arrange() knows the real one. `move` is connected by now and shifts the surface
    // at once. `place` has to outlive this view.
    down_->setMaximum(*place);
    down_->setValue(*place);
    connect(down_, &QScrollBar::valueChanged, this, [place](int value) { *place = value; });
}

void ScrollView::arrange(const ui::Scroll& scroll, QRect area, QSize content) {
    QMargins around = kMargins;
    // Content that fits isn't cut off below, so the last card's shadow gets 16 pixels there rather
    // than 2.
    if (content.height() <= area.height()) around.setBottom(kShadow);
    setGeometry(area.marginsAdded(around));
    const int lane = scroll.bar + scroll.gap;  // all of it can be grabbed
    const QSize shown(area.width() - (scroll.overlay ? 0 : lane), area.height());
    surface_->resize(content.expandedTo(shown).grownBy(around));
    static_cast<Bar*>(down_)->set_thickness(scroll.bar);
    static_cast<Bar*>(across_)->set_thickness(scroll.bar);
    const QRect inside(origin(), area.size());
    if (scroll.tight) {
        setMask(inside);
    } else {
        clearMask();
    }
    // QRect::right() is the last pixel inside, hence the 1 to end flush with the area.
    down_->setGeometry(inside.right() + 1 - lane, inside.top(), lane, inside.height());
    across_->setGeometry(inside.left(), inside.bottom() + 1 - lane, shown.width(), lane);
    set_range(*down_, content.height(), shown.height());
    // Has to be read before the range changes. Only content that has just become wider than the
    // area is centred; a later call leaves the person's place alone.
    const bool was_wider = across_->maximum() > 0;
    set_range(*across_, scroll.horizontal ? content.width() : 0, shown.width());
    if (was_wider || across_->maximum() == 0) return;
    for (QScrollBar* bar : {across_, down_}) bar->setValue(bar->maximum() / 2);  // large pictures begin there
}

void ScrollView::reveal(QRect part) {
    constexpr int around = 12;
    const auto into_view = [](QScrollBar& bar, int from, int to) {
        // The outer minimum wins, so a part larger than the page shows its beginning. With a page
        // of 400 at 0 and a part from 500 to 560, the value becomes 560 + 12 - 400 = 172.
        bar.setValue(std::min(from - around, std::max(bar.value(), to + around - bar.pageStep())));
    };
    part.translate(-origin());
    into_view(*down_, part.top(), part.bottom());
    into_view(*across_, part.left(), part.right());
}

bool ScrollView::has_more() const {
    // Says whether the content is taller than the area, and so stays true at the very end.
    return down_->maximum() > 0;
}

bool ScrollView::turn_page(bool down) {
    const int before = down_->value();
    down_->triggerAction(down ? QScrollBar::SliderPageStepAdd : QScrollBar::SliderPageStepSub);
    return down_->value() != before;
}

void ScrollView::wheelEvent(QWheelEvent* event) {
    const QPoint way = event->angleDelta();
    const bool across = std::abs(way.x()) > std::abs(way.y()) || event->modifiers() & Qt::ShiftModifier;
    QCoreApplication::sendEvent(across ? across_ : down_, event);
    // Something else lies under the pointer now. Qt would say so only when that moves.
    const QPointF place = mapTo(window(), event->position());
    // The queue owns the event and delivers it later, when the surface has already moved.
    QCoreApplication::postEvent(window()->windowHandle(),
                                new QMouseEvent(QEvent::MouseMove, place, event->globalPosition(),
                                                Qt::NoButton, event->buttons(), event->modifiers()));
}

}  // namespace pelisto::desktop
