#pragma once

#include "desktop/style.h"
#include "ui/layout.h"

#include <QWidget>
#include <functional>

class QAccessibleInterface;

// Qt's own widgets with our faces. Selection, undo, dead keys, input methods and screen readers are theirs.
namespace pelisto::desktop {

// What a widget shows. It changes with each page, and the widget stays.
struct Shown {
    const ui::Element* element = nullptr;
    const ui::Placed* placed = nullptr;
    const style::Theme* theme = nullptr;
};

using Send = std::function<void(const ui::Message&)>;

// A widget for what can be seen or used by itself; null for what only places others.
QWidget* make_widget(const Shown& shown, QWidget* parent, const Send& send);

// Gives it what the element says now. Whether it is enabled is left to the caller, who minds the focus.
void update_widget(QWidget& widget, const Shown& shown);

// What screen readers know of our buttons. Null for all else, which Qt describes well; for QAccessible.
QAccessibleInterface* accessible_button(const QString& kind, QObject* object);

}  // namespace pelisto::desktop
