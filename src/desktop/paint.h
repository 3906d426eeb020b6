#pragma once

#include "desktop/style.h"
#include "ui/layout.h"

#include <QColor>
#include <QRectF>
#include <map>
#include <tuple>

class QPainter;

// Puts the application's look on Qt's canvas.
namespace pelisto::desktop {

QColor to_qt(const style::Color& color);
QPointF to_qt(ui::Point point);

// The sizes of texts in the fonts of this machine. Remembers them, since most stay from page to page.
class Fonts final : public ui::TextMeasure {
public:
    ui::Size measure(const ui::Text& text, int width) override;

private:
    std::map<std::tuple<std::string, int, bool, int>, ui::Size> known_;
};

void paint(QPainter& painter, const style::Background& background, const QRectF& area, double radius = 0);
void paint(QPainter& painter, const style::Border& border, const QRectF& area);
void paint(QPainter& painter, const style::Panel& panel, const QRectF& area);
void paint(QPainter& painter, const style::Theme& theme, const ui::Shapes& shapes);

// The element and all in it, its top left corner where the painter stands. `ink` is for texts that aren't
// muted.
void paint(QPainter& painter, const style::Theme& theme, const ui::Element& element, const ui::Placed& placed,
           const style::Color& ink);

}  // namespace pelisto::desktop
