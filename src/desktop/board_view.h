#pragma once

#include "desktop/controls.h"
#include "ui/board.h"

#include <QPixmap>
#include <QPointer>
#include <QWidget>
#include <optional>

namespace pelisto::desktop {

// A drawing with pieces to take. Holds the one that is being dragged, through all new pages.
class BoardView final : public QWidget {
public:
    BoardView(QWidget* parent, const Shown& shown, Send send);
    ~BoardView() override;

protected:
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    class Hand;

    // What stands still while a piece is dragged, as far as it can be seen: painting it takes longer than a
    // pointer's step.
    struct Still {
        ui::Shapes shapes;
        style::Theme theme;
        QRect area;
        QPixmap picture;
    };

    const ui::Board& board() const { return std::get<ui::Board>(shown_.element->node); }
    void respond(ui::PointerEvent::Kind kind, QMouseEvent& event);
    bool follow(const ui::Response& response);
    const Still& still(ui::Shapes shapes);
    void move_hand();
    QRegion seen() const;

    const Shown& shown_;
    Send send_;
    std::optional<ui::Drag> drag_;
    std::optional<Still> still_;
    QPointer<Hand> hand_;
};

}  // namespace pelisto::desktop
