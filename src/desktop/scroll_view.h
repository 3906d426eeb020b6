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
    // So much around the area shows too, or it would cut shadows off. Above and below there is less room:
    // round corners of the card around it begin there.
    static constexpr QMargins kMargins{12, 2, 12, 2};

    // Begins as far down as `place` says, and keeps that true. Without one it begins at the top.
    ScrollView(QWidget* parent, const style::Theme& theme, std::function<void(QPainter&)> paint_surface,
               int* place);

    // What moves, and where on it the content begins.
    QWidget* surface() const { return surface_; }
    static QPoint origin() { return {kMargins.left(), kMargins.top()}; }

    // Where it lies in its parent, and how large the content is.
    void arrange(const ui::Scroll& scroll, QRect area, QSize content);

    // Moves the surface until that part of it can be seen.
    void reveal(QRect part);

    bool has_more() const;

    // False at the end.
    bool turn_page(bool down);

protected:
    void wheelEvent(QWheelEvent* event) override;

private:
    QWidget* surface_;
    QScrollBar* down_;
    QScrollBar* across_;
};

}  // namespace pelisto::desktop
