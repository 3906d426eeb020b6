#pragma once

#include "desktop/style.h"
#include "ui/layout.h"

#include <QWidget>
#include <functional>

class QPainter;
class QScrollBar;

namespace pelisto::desktop {

// A part of something larger, with bars that lie beside it or over it.
class ScrollView final : public QWidget {
public:
    // Shadows reach so far beyond what throws them, and aren't cut off there.
    static constexpr int kMargin = 12;

    ScrollView(QWidget* parent, const style::Theme& theme, std::function<void(QPainter&)> paint_surface);

    // What moves, with its content beginning at (kMargin, kMargin).
    QWidget* surface() const { return surface_; }

    // Where it lies in its parent, and how large the content is.
    void arrange(const ui::Scroll& scroll, QRect area, QSize content);

    // Moves the surface until that part of it can be seen.
    void reveal(QRect part);

protected:
    void wheelEvent(QWheelEvent* event) override;

private:
    QWidget* surface_;
    QScrollBar* down_;
    QScrollBar* across_;
};

}  // namespace pelisto::desktop
