/*
 * Puts boxes, texts and shapes on a Qt painter, and measures texts for the layout. Measuring and
 * painting a text share one function, so lines break in the same places as long as the width is
 * the same. A panel is painted from the back: shadow, background, border. An element is painted
 * with the origin moved to its place, and its children are painted the same way, each relative to
 * its parent. Colours of shapes are looked up in the theme while painting, so the shapes
 * themselves hold roles.
 */
#include "desktop/paint.h"

#include <QFont>
#include <QFontMetricsF>
#include <QLinearGradient>
#include <QPainter>
#include <QPainterPath>
#include <QPixmapCache>
#include <QTextLayout>
#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

namespace pelisto::desktop {
namespace {

constexpr double kLineHeight = 1.3;  // times the size of the letters

QFont font(double size, bool semibold) {
    QFont font("sans-serif");
    // Pixels rather than points, so text follows the layout's measure. Qt takes whole ones here:
    // 10.4 becomes 10.
    font.setPixelSize(static_cast<int>(std::lround(size)));
    font.setWeight(semibold ? QFont::DemiBold : QFont::Normal);
    // Hinting would bend letters to the pixel grid, and widths would no longer scale evenly.
    font.setHintingPreference(QFont::PreferNoHinting);
    return font;
}

// Lays the text out, paints it if there is a painter, and says how large it is. Lines for which there is no
// room are left out.
ui::Size set_text(QPainter* painter, const ui::Text& text, int width, int room) {
    QTextLayout layout(QString::fromStdString(text.text), font(text.size, text.semibold));
    QTextOption option(text.centered ? Qt::AlignHCenter : Qt::AlignLeft);
    // A word wider than the line is broken inside, so it can't stick out.
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    layout.setTextOption(option);
    layout.beginLayout();
    // Lines are this far apart whatever height the font itself gives.
    const double height = text.size * kLineHeight;
    // The last line may lack the blank strip under its letters. At size 10 a line is 13 high and
    // the strip 1.5, so two lines fit in 24.5 instead of 26.
    const double below = (height - text.size) / 2;  // the letters, in their line
    double bottom = 0;
    double widest = 0;
    // The first line is set even where there is too little room for it.
    while (bottom == 0 || bottom + height - below <= room) {
        QTextLine line = layout.createLine();
        if (!line.isValid()) break;
        line.setLineWidth(width);
        // Centres the font's own line in ours; the shift is negative if the font's is higher.
        line.setPosition({0, bottom + (height - line.height()) / 2});
        widest = std::max(widest, line.naturalTextWidth());
        bottom += height;
    }
    layout.endLayout();
    if (painter) layout.draw(painter, {0, 0});
    // Rounded up, as a text given a fraction less than its width would wrap anew.
    return {static_cast<int>(std::ceil(widest)), static_cast<int>(std::ceil(bottom))};
}

// Below zero inside. The box has its middle at the origin.
double distance_to_rounded_box(double x, double y, double half_width, double half_height, double radius) {
    // Counted from the middle of the corner's circle. With half sides of 10 and radius 4, the
    // point 13 to the right has across 7 and down -6, so the result is 7 - 4 = 3. At the origin it
    // is -6 - 4 = -10.
    const double across = std::abs(x) - half_width + radius;
    const double down = std::abs(y) - half_height + radius;
    return std::hypot(std::max(across, 0.0), std::max(down, 0.0)) + std::min(std::max(across, down), 0.0) -
           radius;
}

double smooth_step(double from, double to, double value) {
    // Stays 0 before the start and 1 after the end.
    const double part = std::clamp((value - from) / (to - from), 0.0, 1.0);
    // Flat at both ends, so the shade has no visible edge: a quarter of the way gives about 0.16,
    // half gives 0.5.
    return part * part * (3 - 2 * part);
}

// The shadow around the smallest card with such corners. Nothing lies under the card itself, which may be
// translucent.
QPixmap shadow_picture(const style::Shadow& shadow, double radius, int corner, int reach, double scale) {
    // Corner and reach follow from shadow and radius, so the name goes without them. The scale
    // belongs in it, as the picture is made of device pixels.
    const QString name = QString("shadow %1 %2 %3 %4 %5")
                             .arg(shadow.color.alpha)
                             .arg(shadow.down)
                             .arg(shadow.blur)
                             .arg(radius)
                             .arg(scale);
    QPixmap known;
    if (QPixmapCache::find(name, &known)) return known;
    // Two corners and one pixel between them to stretch. A corner of 64 makes 129, or 162 device
    // pixels at a scale of 1.25.
    const int side = static_cast<int>(std::ceil((2 * corner + 1) * scale));
    const double middle = corner + 0.5;
    // What is left for the card once the shadow's reach is taken off each side.
    const double half = middle - reach;
    QImage image(side, side, QImage::Format_ARGB32_Premultiplied);
    for (int row = 0; row < side; ++row) {
        for (int column = 0; column < side; ++column) {
            // The middle of the device pixel, in logical pixels from the picture's middle.
            const double x = (column + 0.5) / scale - middle;
            const double y = (row + 0.5) / scale - middle;
            const double outside = distance_to_rounded_box(x, y, half, half, radius);
            // The shadow has the card's shape, moved down.
            const double below = distance_to_rounded_box(x, y - shadow.down, half, half, radius);
            // Full at one blur inside the shadow's edge, half on it, none at one blur outside. The
            // second factor cuts out the card, softened over one device pixel so that no gap or
            // dark rim shows at its edge.
            const double strength = (1 - smooth_step(-shadow.blur, shadow.blur, below)) *
                                    std::clamp(outside * scale + 0.5, 0.0, 1.0);
            QColor color = to_qt(shadow.color);
            color.setAlphaF(static_cast<float>(color.alphaF() * strength));
            // The image holds colours multiplied by their alpha, and a pixel is stored as given.
            image.setPixel(column, row, qPremultiply(color.rgba()));
        }
    }
    known = QPixmap::fromImage(image);
    QPixmapCache::insert(name, known);
    return known;
}

// Corners as they are, sides stretched from the picture's middle.
void paint(QPainter& painter, const style::Shadow& shadow, const QRectF& area, double radius) {
    if (shadow.color.alpha <= 0) return;
    // The same on all four sides, though the shift goes down, which keeps the picture square: blur
    // 24 and shift 8 give 32.
    const int reach = static_cast<int>(std::ceil(shadow.blur + shadow.down));
    // Reaches into the card past the rounding and the fading shade. From there on a side looks
    // alike along its length and can be stretched.
    const int corner =
        reach + static_cast<int>(std::ceil(std::max<double>(radius, shadow.blur + shadow.down)));
    const double scale = painter.device()->devicePixelRatioF();
    const QPixmap picture = shadow_picture(shadow, radius, corner, reach, scale);
    const QRectF all = area.adjusted(-reach, -reach, reach, reach);

    // A card lower than two corners has less of each in its height, but all of it in its width.
    struct Cuts {
        std::array<double, 4> to;
        std::array<double, 4> from;
    };
    const auto cut = [&, side = picture.width()](double start, double length) -> Cuts {
        // Limits each corner to half the length: with a corner of 64 and a length of 100 both get
        // 50, and the part between them vanishes.
        const double inside = std::min<double>(corner, length / 2);
        // The places on the card are logical pixels, those in the picture device pixels. The
        // second half is measured from the picture's far end, as its side was rounded up.
        return {{start, start + inside, start + length - inside, start + length},
                {0, inside * scale, side - inside * scale, static_cast<double>(side)}};
    };
    const Cuts x = cut(all.left(), all.width());
    const Cuts y = cut(all.top(), all.height());
    const auto piece = [](const auto& xs, const auto& ys, std::size_t column, std::size_t row) {
        return QRectF(QPointF(xs[column], ys[row]), QPointF(xs[column + 1], ys[row + 1]));
    };
    for (std::size_t row = 0; row < 3; ++row) {
        for (std::size_t column = 0; column < 3; ++column) {
            // The middle lies under the card, where the picture is empty.
            if (row == 1 && column == 1) continue;
            painter.drawPixmap(piece(x.to, y.to, column, row), picture, piece(x.from, y.from, column, row));
        }
    }
}

QColor color_of(const style::Theme& theme, const ui::Ink& ink) {
    return to_qt(style::faded(style::color(theme, ink.role), ink.alpha));
}

QPen pen_of(const style::Theme& theme, const ui::Pen& pen) {
    QPen qt(color_of(theme, pen.ink), pen.width, Qt::SolidLine, pen.round ? Qt::RoundCap : Qt::FlatCap,
            Qt::MiterJoin);
    // At width 2 this gives 2 and 2.5, which is again a dash of 4 pixels and a gap of 5.
    if (pen.dashed) qt.setDashPattern({4 / pen.width, 5 / pen.width});  // told in widths of the pen
    return qt;
}

// Between words. The last line ends in dots where there is no room for the rest, and so does a word that is
// too long for any line.
QStringList break_lines(const QString& text, const QFontMetricsF& metrics, const ui::shape::Label& label) {
    QStringList lines;
    // Runs of blanks become one, so a single step past a break reaches the next word.
    for (QString rest = text.simplified(); !rest.isEmpty();) {
        qsizetype end = rest.size();
        // Goes back from blank to blank until the words before it fit. If there is none left the
        // end becomes -1.
        while (end > 0 && metrics.horizontalAdvance(rest.left(end)) > label.width)
            end = rest.lastIndexOf(' ', end - 1);
        // On the last line the whole rest is handed over and stays as it is if it fits.
        if (end <= 0 || lines.size() + 1 == label.lines) {
            lines.push_back(metrics.elidedText(rest, Qt::ElideRight, label.width));
            break;
        }
        lines.push_back(rest.left(end));
        // Skips the blank: in "Desk lamp left" a break at 9 goes on with "left" at 10.
        rest = rest.mid(end + 1);
    }
    return lines;
}

// Each shape sets the pen, brush or font it needs, since the one before leaves its own behind. It
// holds references, so it must not outlive the painter or the theme.
struct ShapePainter {
    QPainter& painter;
    const style::Theme& theme;

    void operator()(const ui::shape::Path& path) const {
        QPainterPath lines;
        for (const auto& line : path.lines) {
            if (line.empty()) continue;
            // Starts anew for each line, or the end of one would be joined to the start of the
            // next.
            lines.moveTo(to_qt(line.front()));
            for (const ui::Point& point : line) lines.lineTo(to_qt(point));
        }
        painter.strokePath(lines, pen_of(theme, path.pen));
    }
    void operator()(const ui::shape::Disc& disc) const {
        painter.setPen(Qt::NoPen);
        painter.setBrush(color_of(theme, disc.ink));
        painter.drawEllipse(to_qt(disc.center), disc.radius, disc.radius);
    }
    void operator()(const ui::shape::Arc& arc) const {
        const QRectF circle(arc.center.x - arc.radius, arc.center.y - arc.radius, 2 * arc.radius,
                            2 * arc.radius);
        // A start of 0 is the top and 0.25 the right: 90 - 90 = 0.
        const double start = 90 - 360 * arc.from;  // Qt counts from the right, and the other way round
        QPainterPath line;
        // Without it the arc would be joined to the path's origin by a straight line.
        line.arcMoveTo(circle, start);
        // Negative, to go clockwise: half a turn is -180.
        line.arcTo(circle, start, -360 * arc.turns);
        painter.strokePath(line, pen_of(theme, arc.pen));
    }
    void operator()(const ui::shape::Caption& caption) const {
        const QString text = QString::fromStdString(caption.text);
        const double width = QFontMetricsF(font(caption.size, false)).horizontalAdvance(text);
        // Shrinks but doesn't enlarge: a text 40 wide with room for 30 goes from size 12 to 9.
        const double shrink = width > caption.width ? caption.width / width : 1;
        painter.setPen(color_of(theme, caption.ink));
        painter.setFont(font(shrink * caption.size, false));
        constexpr double far = 1000;
        // So large that its middle alone matters, and the text isn't fitted to its sides.
        const QRectF around(caption.center.x - far, caption.center.y - far, 2 * far, 2 * far);
        painter.drawText(around, Qt::AlignCenter, text);
    }
    void operator()(const ui::shape::Label& label) const {
        const QFont letters = font(label.size, false);
        const QFontMetricsF metrics(letters);
        const double height = label.size * kLineHeight;
        painter.setFont(letters);
        // The label hangs down from this point, with further lines below.
        double top = label.center.y;
        for (const QString& line : break_lines(QString::fromStdString(label.text), metrics, label)) {
            // Leaves 4 pixels on each side of the letters.
            const double width = metrics.horizontalAdvance(line) + 8;
            const QRectF area(label.center.x - width / 2, top, width, height);
            painter.setPen(Qt::NoPen);
            // A nearly opaque ground keeps the name readable where lines of the map cross it.
            painter.setBrush(color_of(theme, {ui::ColorRole::SurfaceContainerLow, 0.85F}));
            painter.drawRoundedRect(area, height / 2, height / 2);
            painter.setPen(color_of(theme, {ui::ColorRole::OnSurface}));
            painter.drawText(area, Qt::AlignCenter, line);
            top += height;
        }
    }
};

}  // namespace

QPointF to_qt(ui::Point point) {
    return {point.x, point.y};
}

QColor to_qt(const style::Color& color) {
    // A part that was computed slightly past its range is still a valid colour.
    const auto limited = [](float part) { return std::clamp(part, 0.0F, 1.0F); };
    return QColor::fromRgbF(limited(color.red), limited(color.green), limited(color.blue),
                            limited(color.alpha));
}

ui::Size Fonts::measure(const ui::Text& text, int width) {
    constexpr std::size_t many = 20'000;
    // Emptied as a whole, and before the lookup: clearing afterwards would destroy the entry in
    // use.
    if (known_.size() > many) known_.clear();
    // Centring and muting don't change the size, so they aren't part of the key.
    const auto [entry, is_new] = known_.try_emplace({text.text, text.size, text.semibold, width});
    // No painter and no limit in height, so every line counts.
    if (is_new) entry->second = set_text(nullptr, text, width, std::numeric_limits<int>::max());
    return entry->second;
}

void paint(QPainter& painter, const style::Background& background, const QRectF& area, double radius) {
    if (const auto* color = std::get_if<style::Color>(&background)) {
        painter.setBrush(to_qt(*color));
    } else {
        const auto& gradient = std::get<style::Gradient>(background);
        // The line's ends are relative to the area, so its corner is added to both.
        const auto [start, end] =
            gradient.line(static_cast<float>(area.width()), static_cast<float>(area.height()));
        QLinearGradient brush(area.topLeft() + to_qt(start), area.topLeft() + to_qt(end));
        for (const auto& stop : gradient.stops) brush.setColorAt(stop.offset, to_qt(stop.color));
        painter.setBrush(brush);
    }
    // The border is painted apart, and a pen left from earlier would add an outline.
    painter.setPen(Qt::NoPen);
    painter.drawRoundedRect(area, radius, radius);
}

void paint(QPainter& painter, const style::Border& border, const QRectF& area) {
    if (border.width <= 0) return;
    const double half = border.width / 2;  // a pen goes along its line's middle
    // Qt would limit it for each direction alone, and make corners oval.
    const double radius =
        std::min({static_cast<double>(border.radius), area.width() / 2, area.height() / 2}) - half;
    painter.setPen(QPen(to_qt(border.color), border.width));
    painter.setBrush(Qt::NoBrush);
    // Moved in by half the width, so the stroke's outer edge is the edge of the area. With radius
    // 12 and width 2 the line runs at 11 and the outside is rounded at 12.
    painter.drawRoundedRect(area.adjusted(half, half, -half, -half), radius, radius);
}

void paint(QPainter& painter, const style::Panel& panel, const QRectF& area) {
    // Limited once for shadow and background, so that their corners agree: a radius of 999 on 40
    // by 20 becomes 10.
    const double radius =
        std::min({static_cast<double>(panel.border.radius), area.width() / 2, area.height() / 2});
    // Must come first, as it lies around and behind the card.
    paint(painter, panel.shadow, area, radius);
    paint(painter, panel.background, area, radius);
    paint(painter, panel.border, area);
}

void paint(QPainter& painter, const style::Theme& theme, const ui::Shapes& shapes) {
    // Later shapes cover earlier ones.
    for (const ui::Shape& shape : shapes) std::visit(ShapePainter{painter, theme}, shape);
}

void paint(QPainter& painter, const style::Theme& theme, const ui::Element& element, const ui::Placed& placed,
           const style::Color& ink) {
    if (const auto* text = std::get_if<ui::Text>(&element.node)) {
        // Muted text has its own colour from the theme; other text takes the ink that was handed
        // down.
        painter.setPen(to_qt(text->muted ? style::color(theme, ui::ColorRole::OnSurfaceVariant) : ink));
        // Lines that don't fit the height it was given are left out here, though measuring counted
        // them.
        set_text(&painter, *text, placed.rect.width, placed.rect.height);
    } else if (const auto* drawing = std::get_if<ui::Drawing>(&element.node)) {
        paint(painter, theme, drawing->shapes);
    }
    for (std::size_t i = 0; i < placed.children.size(); ++i) {
        // The layout must have placed the children in the element's own order, one for each, as
        // they are matched by number.
        const ui::Placed& child = placed.children[i];
        // Undoes the move for the next child, and the pen and brush set inside.
        painter.save();
        painter.translate(child.rect.x, child.rect.y);
        paint(painter, theme, element.children[i], child, ink);
        painter.restore();
    }
}

}  // namespace pelisto::desktop
