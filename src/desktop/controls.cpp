/*
 * Makes a Qt widget for an element of the page and keeps it up to date. make_widget() picks a
 * make() by the element's kind and connects the widget's signals to messages; update_widget()
 * later hands over what Qt has to know itself, such as names, text and the checked state. The
 * widgets keep only a reference to their Shown and read it anew at each paint or click, so it has
 * to outlive them. The element may change, but not its kind. What a person does is sent as a
 * message, and the page's state decides what is then shown.
 */
#include "desktop/controls.h"

#include "desktop/board_view.h"
#include "desktop/paint.h"

#include <QAccessible>
#include <QAccessibleWidget>
#include <QCheckBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>
#include <QPushButton>
#include <QSignalBlocker>
#include <algorithm>

namespace pelisto::desktop {
namespace {

template <class Kind>
const Kind& node(const Shown& shown) {
    // Throws if the element has become another kind, since a widget can't change what it is.
    return std::get<Kind>(shown.element->node);
}

class Canvas : public QPainter {
public:
    explicit Canvas(QWidget* widget) : QPainter(widget) { setRenderHint(Antialiasing); }
};

void paint_ring(QPainter& painter, const QWidget& widget, const style::Theme& theme) {
    // Painted last by its callers, so that nothing covers it.
    if (widget.hasFocus()) paint(painter, style::focus_ring(theme), widget.rect());
}

// Texts and pictures. A label, because screen readers know what that is.
class Picture final : public QLabel {
public:
    Picture(QWidget* parent, const Shown& shown) : QLabel(parent), shown_(shown) {
        // The mouse acts on what lies beneath, as if the picture weren't there.
        setAttribute(Qt::WA_TransparentForMouseEvents);
    }

protected:
    void paintEvent(QPaintEvent*) override {
        Canvas canvas(this);
        const auto ink = style::color(*shown_.theme, ui::ColorRole::OnSurface);
        paint(canvas, *shown_.theme, *shown_.element, *shown_.placed, ink);
    }

private:
    const Shown& shown_;
};

// Enter and the space bar press a button once, however long they are held. Qt's own buttons don't know Enter,
// and take the arrow keys for themselves.
template <class Base>
class Pressable : public Base {
public:
    explicit Pressable(QWidget* parent) : Base(parent) {
        // Reached with the Tab key but not by a click, so pressing with the mouse doesn't move the
        // focus.
        Base::setFocusPolicy(Qt::TabFocus);
        // Makes Qt repaint when the mouse enters or leaves, which the hovered look depends on.
        Base::setAttribute(Qt::WA_Hover);
        Base::setCursor(Qt::PointingHandCursor);
    }

protected:
    void keyPressEvent(QKeyEvent* event) override {
        const int key = event->key();
        // All other keys go on to the parent, among them the arrows, with which Qt's buttons would
        // move the focus.
        if (key != Qt::Key_Return && key != Qt::Key_Enter && key != Qt::Key_Space) return event->ignore();
        // A repeated key is still taken, just without a click, so it doesn't reach the parent
        // either.
        if (!event->isAutoRepeat()) Base::click();
    }
    // Base has not seen the press, so it gets no release: Qt clicks on the release of the space
    // bar, and here the click has happened already.
    void keyReleaseEvent(QKeyEvent* event) override { event->ignore(); }
};

class Button final : public Pressable<QPushButton> {
public:
    Button(QWidget* parent, const Shown& shown) : Pressable(parent), shown_(shown) {}

    const ui::Button& data() const { return node<ui::Button>(shown_); }

    void tell_screen_readers() {
        // The exchange comes first, so was_selected_ is kept up even for buttons that aren't a
        // choice. From false to true it returns false, which differs from the new value, and the
        // change is told.
        if (std::exchange(was_selected_, data().selected) == data().selected || !data().choice) return;
        QAccessible::State changed;
        // Says which part of the state has changed, not its new value; that is read from
        // AccessibleButton::state().
        changed.checked = true;
        QAccessibleStateChangeEvent event(this, changed);
        QAccessible::updateAccessibility(&event);
    }

protected:
    void paintEvent(QPaintEvent*) override {
        Canvas canvas(this);
        const style::Button look = this->look();
        // A radius beyond half the height would spoil the round ends: at a height of 40 it is at
        // most 20.
        paint(canvas, look.background, rect(), std::min<double>(look.radius, height() / 2.0));
        paint(canvas, *shown_.theme, *shown_.element, *shown_.placed, look.text);
        paint_ring(canvas, *this, *shown_.theme);
    }

private:
    style::Button look() const {
        const ui::Button& button = data();
        const style::Theme& theme = *shown_.theme;
        switch (button.look) {
            case ui::Button::Pill: return style::control(theme, button.selected, status());
            case ui::Button::ListItem: return style::list_item(theme, button.selected, status());
            case ui::Button::Bare: break;
        }
        // A bare button has no background or border of its own, whatever the mouse does; what it
        // contains is all there is to see.
        return {.text = style::color(theme, ui::ColorRole::OnSurface)};
    }
    style::ButtonStatus status() const {
        // The order matters: a disabled button can lie under the mouse, and a pressed one usually
        // does.
        if (!isEnabled()) return style::ButtonStatus::Disabled;
        if (isDown()) return style::ButtonStatus::Pressed;
        return underMouse() ? style::ButtonStatus::Hovered : style::ButtonStatus::Active;
    }

    const Shown& shown_;
    bool was_selected_ = false;
};

// One of several things is a radio button for screen readers. Qt makes such ones too, but then unchecks their
// neighbours by itself.
class AccessibleButton final : public QAccessibleWidget {
public:
    explicit AccessibleButton(Button& button) : QAccessibleWidget(&button), button_(button) {}

    QAccessible::Role role() const override {
        return button_.data().choice ? QAccessible::RadioButton : QAccessible::Button;
    }
    QAccessible::State state() const override {
        QAccessible::State state = QAccessibleWidget::state();
        state.checkable = button_.data().choice;
        // Taken from the element and not from Qt, as the QPushButton itself is never made
        // checkable.
        state.checked = button_.data().choice && button_.data().selected;
        return state;
    }
    QStringList actionNames() const override {
        // Put before Qt's own actions, so that pressing is the first one offered.
        return QStringList(pressAction()) + QAccessibleWidget::actionNames();
    }
    void doAction(const QString& name) override {
        // Goes through click(), so a screen reader's press sends the same message as the mouse and
        // does nothing on a disabled button.
        name == pressAction() ? button_.click() : QAccessibleWidget::doAction(name);
    }

private:
    Button& button_;
};

class Switch final : public Pressable<QCheckBox> {
public:
    Switch(QWidget* parent, const Shown& shown) : Pressable(parent), shown_(shown) {}

protected:
    // The whole widget takes clicks. Qt would go by where its own style puts the box and the
    // label, and both are painted elsewhere here.
    bool hitButton(const QPoint& point) const override { return rect().contains(point); }
    void paintEvent(QPaintEvent*) override {
        Canvas canvas(this);
        const auto& toggle = node<ui::Toggle>(shown_);
        const style::Toggle look = style::toggle(*shown_.theme, toggle.on, isEnabled());
        const QRectF track(0, 0, ui::kSwitch.width, ui::kSwitch.height);
        paint(canvas, look.track, track, track.height() / 2);
        paint(canvas, look.border, track);
        // The look gives the inset as a part of the track's height. On a track of 40 by 20 with
        // 0.1 it is 2, so the knob's size is 16 and its left edge is at 2 when off and at 40 - 2 -
        // 16 = 22 when on.
        const double inset = look.inset * track.height();
        const double size = track.height() - 2 * inset;
        const double left = toggle.on ? track.right() - inset - size : inset;
        paint(canvas, look.knob, QRectF(left, inset, size, size), size / 2);
        constexpr int beside = ui::kSwitch.width + ui::kSwitchGap;
        canvas.translate(beside, ui::kSwitchLabelTop);
        // Starts at zero because the canvas has been moved to the label's place; the width is what
        // remains to the right of the track.
        const ui::Placed label{{0, 0, width() - beside, height()}, {}};
        paint(canvas, *shown_.theme, {ui::Text{toggle.label}}, label,
              style::color(*shown_.theme, ui::ColorRole::OnSurface));
        // The ring goes around the whole widget, so the move for the label has to be undone first.
        canvas.resetTransform();
        paint_ring(canvas, *this, *shown_.theme);
    }

private:
    const Shown& shown_;
};

class Field final : public QLineEdit {
public:
    Field(QWidget* parent, const Shown& shown) : QLineEdit(parent), shown_(shown) {
        constexpr int own_margin = 2;  // Qt's
        setFrame(false);
        // Qt adds its own margin to this one, so the text starts at exactly kFieldPadding.
        setTextMargins(ui::kFieldPadding - own_margin, 0, ui::kFieldPadding - own_margin, 0);
        QFont letters("sans-serif");
        // In pixels and not in points, so the size doesn't depend on the screen's resolution
        // setting.
        letters.setPixelSize(16);
        setFont(letters);
    }

    // Called from update_widget() and not while painting, because a new palette asks for another
    // paint.
    void restyle() {
        const style::Input look = this->look();
        QPalette palette;
        // Lets the background show that paintEvent() has put beneath the text.
        palette.setColor(QPalette::Base, Qt::transparent);
        palette.setColor(QPalette::Text, to_qt(look.text));
        palette.setColor(QPalette::PlaceholderText, to_qt(look.placeholder));
        palette.setColor(QPalette::Highlight, to_qt(look.selection));
        palette.setColor(QPalette::HighlightedText, to_qt(look.text));
        setPalette(palette);
    }

protected:
    void paintEvent(QPaintEvent* event) override {
        const style::Input look = this->look();
        {
            // Has to be gone before Qt's paintEvent() below opens its own painter: a widget takes
            // only one at a time.
            Canvas canvas(this);
            paint(canvas, look.background, rect(), look.border.radius);
            paint(canvas, look.border, rect());
        }
        QLineEdit::paintEvent(event);
    }

private:
    style::Input look() const {
        // A field without a message for typed text can't be changed; that goes before the focus,
        // which it can still have.
        const bool locked = !node<ui::Field>(shown_).typed;
        return style::input(*shown_.theme, locked       ? style::InputStatus::Disabled
                                           : hasFocus() ? style::InputStatus::Focused
                                                        : style::InputStatus::Active);
    }

    const Shown& shown_;
};

void send_if_any(const Send& send, const std::optional<ui::Message>& message) {
    if (message) send(*message);
}

QWidget* make(const ui::Button&, const Shown& shown, QWidget* parent, const Send& send) {
    auto* button = new Button(parent, shown);
    // `shown` is kept by reference, so a click sends the message of the current page, while `send`
    // is copied, as the caller's may be gone by then. With the button as context, the connection
    // ends when the button does.
    QObject::connect(button, &QPushButton::clicked, button,
                     [&shown, send] { send_if_any(send, node<ui::Button>(shown).press); });
    return button;
}
QWidget* make(const ui::Toggle&, const Shown& shown, QWidget* parent, const Send& send) {
    auto* box = new Switch(parent, shown);
    // Not `clicked`: screen readers toggle without a click.
    QObject::connect(box, &QCheckBox::toggled, box, [&shown, send, box](bool on) {
        const auto& toggle = node<ui::Toggle>(shown);
        // Already what the state says, so there is nothing to ask for.
        if (on == toggle.on) return;
        // Setting the box back would otherwise call this same function again. If the element is
        // off and the person checks the box, it goes back to off, the message is sent, and
        // update_widget() checks it once the state has changed.
        const QSignalBlocker quiet(box);
        box->setChecked(toggle.on);  // the state decides
        send_if_any(send, toggle.press);
    });
    return box;
}
QWidget* make(const ui::Field&, const Shown& shown, QWidget* parent, const Send& send) {
    auto* field = new Field(parent, shown);
    // `textEdited` comes only from the person's typing and not from setText(), so update_widget()
    // can't cause a message.
    QObject::connect(field, &QLineEdit::textEdited, field, [&shown, send](const QString& typed) {
        if (const auto& message = node<ui::Field>(shown).typed)
            send(ui::with_text(*message, typed.toStdString()));
    });
    QObject::connect(field, &QLineEdit::returnPressed, field,
                     [&shown, send] { send_if_any(send, node<ui::Field>(shown).entered); });
    return field;
}
QWidget* make(const ui::Text&, const Shown& shown, QWidget* parent, const Send&) {
    return new Picture(parent, shown);
}
QWidget* make(const ui::Drawing&, const Shown& shown, QWidget* parent, const Send&) {
    return new Picture(parent, shown);
}
QWidget* make(const ui::Board&, const Shown& shown, QWidget* parent, const Send& send) {
    return new BoardView(parent, shown, send);
}
// All other kinds get no widget, and the caller has to expect null. The overloads above are
// preferred for their kinds; a new kind without one ends up here without a complaint from the
// compiler.
template <class Place>
QWidget* make(const Place&, const Shown&, QWidget*, const Send&) {
    return nullptr;
}

}  // namespace

QWidget* make_widget(const Shown& shown, QWidget* parent, const Send& send) {
    return std::visit([&](const auto& kind) { return make(kind, shown, parent, send); }, shown.element->node);
}

// Has the form that QAccessible::installFactory() takes. Null means that the object isn't one of
// our buttons and is left to other factories.
QAccessibleInterface* accessible_button(const QString&, QObject* object) {
    auto* button = dynamic_cast<Button*>(object);
    return button ? new AccessibleButton(*button) : nullptr;
}

// The casts below aren't checked: the widget must be the one that make_widget() made for this
// Shown.
void update_widget(QWidget& widget, const Shown& shown) {
    widget.setObjectName(QString::fromStdString(shown.element->id));
    widget.setAccessibleName(QString::fromStdString(name(*shown.element)));
    if (const auto* button = std::get_if<ui::Button>(&shown.element->node)) {
        // The mouse goes through such a button to what lies beneath, while Tab and Enter still
        // reach it.
        widget.setAttribute(Qt::WA_TransparentForMouseEvents, button->keyboard_only);
        static_cast<Button&>(widget).tell_screen_readers();
    } else if (const auto* toggle = std::get_if<ui::Toggle>(&shown.element->node)) {
        // The change comes from the state and not from the person, so the handler for toggling
        // needn't hear of it.
        const QSignalBlocker quiet(widget);
        static_cast<Switch&>(widget).setChecked(toggle->on);
    } else if (const auto* field = std::get_if<ui::Field>(&shown.element->node)) {
        auto& edit = static_cast<Field&>(widget);
        const QString text = QString::fromStdString(field->text);
        // Usually the state only returns what was just typed: after "ab" it says "ab", and the
        // field is left alone.
        if (edit.text() != text) edit.setText(text);  // which loses cursor, undo and a letter being composed
        edit.setEchoMode(field->secret ? QLineEdit::Password : QLineEdit::Normal);
        // Read-only rather than disabled, so the text can still be selected and copied.
        edit.setReadOnly(!field->typed);
        edit.setPlaceholderText(QString::fromStdString(field->name));
        // Comes after the new element is in place, since the colors depend on the theme and on
        // whether the field is locked.
        edit.restyle();
    }
}

}  // namespace pelisto::desktop
