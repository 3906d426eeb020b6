#pragma once

#include "desktop/controls.h"
#include "desktop/paint.h"
#include "desktop/style.h"
#include "ui/layout.h"

#include <QPointer>
#include <QWidget>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace pelisto::desktop {

struct Instance;  // an element that is on the screen

// The window: shows a page as real widgets. One that is still the same on the next page is kept, with its
// cursor, undo, focus and scroll place.
class WidgetTree final : public QWidget {
public:
    // Gets messages from inside a widget's event: queue them, and present the next page after it.
    explicit WidgetTree(Send send);
    ~WidgetTree() override;

    void present(ui::Element page, const style::Theme& theme);

    // Gives the focus to the element with that id, if it is shown.
    void focus(const std::string& id);

    // Moves what is scrolled until the element with that id can be seen.
    void reveal(const std::string& id);

    // In the order of the page. Qt's own is that in which the widgets were made.
    void move_focus(bool forwards);

    // Shows what lies further on around the focus, or else on the page: not all of it can have the focus.
    void turn_page(bool down);

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void changeEvent(QEvent* event) override;

    // Sees each key and click once, before any widget has it.
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void match(Instance& instance, const ui::Element& element, QWidget* parent);
    void match_children(Instance& instance, const ui::Element& element, QWidget* parent);
    void enable(QWidget& widget, bool on);
    void give_focus_back();
    std::optional<ui::Message> sent_from(QPoint place) const;
    bool takes(const QKeyEvent& key);  // in place of the widget that has the focus
    void lay_out();
    void paint_panels(QPainter& painter, const Instance& instance) const;

    Send send_;
    style::Theme theme_;
    Fonts fonts_;
    std::map<std::string, int> places_;  // of scroll areas that open where they were left, by their keys
    std::unique_ptr<ui::Element> page_;
    ui::Placed placed_;
    std::unique_ptr<Instance> root_;
    bool restyle_ = false;    // while matching: the theme has changed
    bool reordered_ = false;  // likewise: widgets lie on each other in another order than on the page

    // A press of a mouse button.
    struct Press {
        std::optional<ui::Message> sends{};  // what a click at its place does
        QPoint place{};
        QPointer<QWidget> widget{};
        QPoint corner{};         // where that lies
        std::uint64_t time = 0;  // in milliseconds
    };
    bool is_hasty() const;

    Press press_;
    Press press_before_;
    bool revealed_ = false;  // something was brought into view since the last press

    bool comes_back_ = false;  // the window is used again, and gives the focus back next

    // What has lost the focus and gets it back: because it was disabled, or has gone with its page.
    QPointer<QWidget> waiting_;
    std::string gone_;  // a button's key
};

}  // namespace pelisto::desktop
