#include "desktop/widget_tree.h"

#include "desktop/scroll_view.h"

#include <QAbstractButton>
#include <QApplication>
#include <QKeyEvent>
#include <QPainter>
#include <QWindow>
#include <algorithm>
#include <map>
#include <ranges>
#include <tuple>
#include <utility>

namespace pelisto::desktop {

struct Instance {
    Instance() = default;
    Instance(const Instance&) = delete;
    Instance& operator=(const Instance&) = delete;
    ~Instance() { delete widget.data(); }  // with those of all that it holds

    Shown shown;
    QPointer<QWidget> widget;  // none for what only places, or is a card on its surface
    ScrollView* scroll = nullptr;
    std::vector<std::unique_ptr<Instance>> children;
};

namespace {

// Tells siblings apart from page to page: by key, kind, and the number among those that have both in common.
class Slots {
public:
    using Slot = std::tuple<std::string_view, std::size_t, int>;

    Slot next(const ui::Element& element) {
        const std::pair<std::string_view, std::size_t> like{element.key, element.node.index()};
        return {like.first, like.second, count_[like]++};
    }

private:
    std::map<std::pair<std::string_view, std::size_t>, int> count_;
};

// Without a message a control is disabled. A field is only locked, so that its text can still be copied.
bool is_enabled(const ui::Element& element) {
    if (const auto* button = std::get_if<ui::Button>(&element.node)) return button->press.has_value();
    if (const auto* toggle = std::get_if<ui::Toggle>(&element.node)) return toggle->press.has_value();
    return true;
}

void point_into(Instance& instance, const ui::Element& element) {
    instance.shown.element = &element;
    for (std::size_t i = 0; i < instance.children.size(); ++i)
        point_into(*instance.children[i], element.children[i]);
}

void raise_in_order(const Instance& instance) {
    if (instance.widget) instance.widget->raise();
    for (const auto& child : instance.children) raise_in_order(*child);
}

// `origin` is the parent's place on the widget that holds both.
void place(Instance& instance, const ui::Placed& placed, QPoint origin) {
    instance.shown.placed = &placed;
    const QRect area(origin + QPoint(placed.rect.x, placed.rect.y),
                     QSize(placed.rect.width, placed.rect.height));
    QPoint inner = area.topLeft();
    if (instance.scroll) {
        const ui::Rect& content = placed.children.front().rect;
        instance.scroll->arrange(std::get<ui::Scroll>(instance.shown.element->node), area,
                                 {content.width, content.height});
        inner = ScrollView::origin();
    } else if (instance.widget) {
        instance.widget->setGeometry(area);
    }
    for (std::size_t i = 0; i < instance.children.size(); ++i)
        place(*instance.children[i], placed.children[i], inner);
}

void collect_focusable(const Instance& instance, std::vector<QWidget*>& all) {
    QWidget* widget = instance.widget;
    if (widget && widget->isEnabled() && widget->focusPolicy() & Qt::TabFocus) all.push_back(widget);
    for (const auto& child : instance.children) collect_focusable(*child, all);
}

// From the inside out.
std::vector<ScrollView*> scrolls_around(QWidget* widget) {
    std::vector<ScrollView*> all;
    for (QWidget* around = widget; around; around = around->parentWidget()) {
        if (auto* scroll = dynamic_cast<ScrollView*>(around)) all.push_back(scroll);
    }
    return all;
}

// The last that has more than it shows: details stand after their list.
ScrollView* last_scroll(const Instance& instance) {
    for (const auto& child : instance.children | std::views::reverse) {
        if (ScrollView* found = last_scroll(*child)) return found;
    }
    return instance.scroll && instance.scroll->has_more() ? instance.scroll : nullptr;
}

void bring_into_view(QWidget* widget, QRect part) {
    for (ScrollView* scroll : scrolls_around(widget))
        scroll->reveal({widget->mapTo(scroll->surface(), part.topLeft()), part.size()});
}

// False if the element isn't there. `origin` is the parent's place on the surface that holds both.
bool bring_into_view(const Instance& instance, const std::string& id, QWidget* surface, QPoint origin) {
    const ui::Rect& area = instance.shown.placed->rect;
    origin += QPoint(area.x, area.y);
    if (instance.shown.element->id == id) {
        bring_into_view(surface, {origin, QSize(area.width, area.height)});
        return true;
    }
    if (instance.scroll) {
        surface = instance.scroll->surface();
        origin = ScrollView::origin();
    }
    return std::ranges::any_of(
        instance.children, [&](const auto& child) { return bring_into_view(*child, id, surface, origin); });
}

const Instance* instance_of(const Instance& instance, const QWidget* widget) {
    if (instance.widget == widget) return &instance;
    for (const auto& child : instance.children) {
        if (const Instance* found = instance_of(*child, widget)) return found;
    }
    return nullptr;
}

const Instance* button_of(const Instance& instance, const std::string& key) {
    const ui::Element& element = *instance.shown.element;
    if (element.key == key && std::holds_alternative<ui::Button>(element.node)) return &instance;
    for (const auto& child : instance.children) {
        if (const Instance* found = button_of(*child, key)) return found;
    }
    return nullptr;
}

}  // namespace

WidgetTree::WidgetTree(Send send) : send_(std::move(send)) {
    setFocusPolicy(Qt::ClickFocus);
    setAttribute(Qt::WA_OpaquePaintEvent);
    setFocus();  // or Qt gives it to the first button when the window opens
    connect(qApp, &QApplication::focusChanged, this, [this](QWidget*, QWidget* now) {
        // Whoever comes back by a click means what lies there.
        if (!now || std::exchange(comes_back_, false)) return;
        // Or Tab leads out of sight. What gets it back was seen before, and an error may have come meanwhile.
        if (now != waiting_ && isAncestorOf(now)) bring_into_view(now, now->rect());
    });
}
WidgetTree::~WidgetTree() = default;

void WidgetTree::present(ui::Element page, const style::Theme& theme) {
    restyle_ = theme != theme_;
    if (page_ && !restyle_ && page == *page_) return;
    theme_ = theme;
    reordered_ = false;
    auto next = std::make_unique<ui::Element>(std::move(page));
    if (!root_ || next->node.index() != page_->node.index()) root_ = std::make_unique<Instance>();
    match(*root_, *next, this);
    page_ = std::move(next);  // the last one lives until now, since the widgets showed it
    lay_out();
    if (reordered_) raise_in_order(*root_);
    give_focus_back();
    update();
}

void WidgetTree::match(Instance& instance, const ui::Element& element, QWidget* parent) {
    const ui::Element* before = instance.shown.element;
    if (before && !restyle_ && *before == element) return point_into(instance, element);
    instance.shown.element = &element;
    instance.shown.theme = &theme_;
    if (!before) {
        reordered_ = true;
        if (const auto* scroll = std::get_if<ui::Scroll>(&element.node)) {
            const auto paint = [this, &instance](QPainter& painter) {
                paint_panels(painter, *instance.children.front());
            };
            int* place = scroll->returns ? &places_[element.key] : nullptr;
            instance.widget = instance.scroll = new ScrollView(parent, theme_, paint, place);
        } else {
            instance.widget = make_widget(instance.shown, parent, send_);
        }
        if (instance.widget) instance.widget->show();
    }
    if (instance.widget && !instance.scroll) {
        update_widget(*instance.widget, instance.shown);
        enable(*instance.widget, is_enabled(element));
    }
    if (std::holds_alternative<ui::Button>(element.node)) return;  // it paints its children
    match_children(instance, element, instance.scroll ? instance.scroll->surface() : parent);
}

void WidgetTree::match_children(Instance& instance, const ui::Element& element, QWidget* parent) {
    struct Kept {
        std::unique_ptr<Instance> instance;
        std::size_t place = 0;
    };
    std::map<Slots::Slot, Kept> before;
    Slots slots_before;
    for (auto& child : instance.children) {
        const auto slot = slots_before.next(*child->shown.element);
        const std::size_t place = before.size();
        before.emplace(slot, Kept{std::move(child), place});
    }
    instance.children.clear();
    Slots slots_now;
    std::size_t last = 0;
    for (const ui::Element& child : element.children) {
        Kept& kept = before[slots_now.next(child)];
        if (!kept.instance) kept.instance = std::make_unique<Instance>();
        if (kept.place < last) reordered_ = true;
        last = std::max(last, kept.place);
        instance.children.push_back(std::move(kept.instance));
        match(*instance.children.back(), child, parent);
    }
    for (const auto& [slot, gone] : before) {
        if (!gone.instance) continue;
        std::vector<QWidget*> widgets;
        collect_focusable(*gone.instance, widgets);
        for (QWidget* widget : widgets) {
            const std::string& key = instance_of(*gone.instance, widget)->shown.element->key;
            if (widget == focusWidget() && !key.empty()) gone_ = key;
            widget->clearFocus();  // Qt would hand it on to somebody else
        }
    }
}

// While a command runs everything is disabled. Whoever uses the keyboard goes on after it from the same
// place.
void WidgetTree::enable(QWidget& widget, bool on) {
    if (widget.isEnabled() == on) return;
    if (!on && widget.hasFocus()) {
        widget.clearFocus();  // Qt would hand it on to somebody else
        waiting_ = &widget;
    }
    widget.setEnabled(on);
    if (on && waiting_ == &widget) {
        widget.setFocus(Qt::OtherFocusReason);
        waiting_ = nullptr;
    }
}

// Whoever looks at one device after the other with the keyboard goes on from the last one.
void WidgetTree::give_focus_back() {
    if (gone_.empty() || focusWidget()) return;
    const Instance* button = button_of(*root_, gone_);
    if (!button) return;
    gone_.clear();
    button->widget->setFocus(Qt::OtherFocusReason);
}

void WidgetTree::lay_out() {
    if (!page_) return;
    placed_ = ui::layout(*page_, {width(), height()}, fonts_);
    place(*root_, placed_, {0, 0});
}

// Cards are painted by the surface that they lie on, so that nothing cuts their shadows off.
void WidgetTree::paint_panels(QPainter& painter, const Instance& instance) const {
    const ui::Rect& area = instance.shown.placed->rect;
    painter.translate(area.x, area.y);
    if (const auto* panel = std::get_if<ui::Panel>(&instance.shown.element->node)) {
        paint(painter, style::panel(theme_, panel->role, panel->tone, panel->radius_scale),
              QRectF(0, 0, area.width, area.height));
    }
    if (!instance.scroll) {
        for (const auto& child : instance.children) paint_panels(painter, *child);
    }
    painter.translate(-area.x, -area.y);
}

void WidgetTree::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    paint(painter, style::backdrop(theme_), rect());
    if (root_) paint_panels(painter, *root_);
}

void WidgetTree::resizeEvent(QResizeEvent*) {
    lay_out();  // at once, until a page comes that is made for this size
    send_(ui::message::WindowResized{width(), height()});
}

void WidgetTree::showEvent(QShowEvent*) {
    windowHandle()->installEventFilter(this);
}

void WidgetTree::changeEvent(QEvent* event) {
    if (event->type() == QEvent::ActivationChange) comes_back_ = isActiveWindow();
    QWidget::changeEvent(event);
}

void WidgetTree::focus(const std::string& id) {
    if (auto* widget = findChild<QWidget*>(QString::fromStdString(id)))
        widget->setFocus(Qt::OtherFocusReason);
}

void WidgetTree::reveal(const std::string& id) {
    if (root_ && bring_into_view(*root_, id, this, {0, 0})) revealed_ = true;
}

void WidgetTree::move_focus(bool forwards) {
    waiting_ = nullptr;
    std::vector<QWidget*> all;
    if (root_) collect_focusable(*root_, all);
    if (all.empty()) return;
    const auto count = std::ssize(all);
    const auto at = std::ranges::find(all, focusWidget()) - all.begin();
    const auto beside = at == count ? (forwards ? 0 : count - 1) : (at + (forwards ? 1 : count - 1)) % count;
    all[static_cast<std::size_t>(beside)]->setFocus(forwards ? Qt::TabFocusReason : Qt::BacktabFocusReason);
}

void WidgetTree::turn_page(bool down) {
    std::vector<ScrollView*> scrolls = scrolls_around(focusWidget());
    if (scrolls.empty() && root_) scrolls = scrolls_around(last_scroll(*root_));
    for (ScrollView* scroll : scrolls) {
        if (scroll->turn_page(down)) return;
    }
}

std::optional<ui::Message> WidgetTree::sent_from(QPoint place) const {
    const QWidget* widget = childAt(place);
    const Instance* instance = widget && root_ ? instance_of(*root_, widget) : nullptr;
    if (!instance) return std::nullopt;
    const QPoint at = widget->mapFrom(this, place);
    return ui::sent_by(*instance->shown.element, {static_cast<float>(at.x()), static_cast<float>(at.y())});
}

bool WidgetTree::takes(const QKeyEvent& key) {
    switch (key.key()) {
        case Qt::Key_PageDown:
        case Qt::Key_PageUp: turn_page(key.key() == Qt::Key_PageDown); return true;
        case Qt::Key_Tab:
        case Qt::Key_Backtab:
            move_focus(key.key() == Qt::Key_Tab && !(key.modifiers() & Qt::ShiftModifier));
            return true;
        default: break;
    }
    // A letter, Enter or a space goes to something that can be seen.
    QWidget* used = key.text().isEmpty() ? nullptr : focusWidget();
    if (used) bring_into_view(used, used->rect());
    return false;
}

// Whether the last press was meant for what lay there at the press before.
bool WidgetTree::is_hasty() const {
    constexpr std::uint64_t to_read = 1000;
    constexpr int trembling = 10;
    const bool lies_still = press_.widget == press_before_.widget && press_.corner == press_before_.corner;
    return !lies_still && press_.sends != press_before_.sends && press_.time - press_before_.time < to_read &&
           (press_.place - press_before_.place).manhattanLength() < trembling;
}

bool WidgetTree::eventFilter(QObject*, QEvent* event) {
    // The first click of a double one may have put something else below the pointer, perhaps in the same
    // widget. That wasn't meant.
    if (event->type() == QEvent::MouseButtonDblClick) return press_.sends != press_before_.sends;
    if (event->type() == QEvent::MouseButtonPress) {
        const auto& mouse = *static_cast<const QMouseEvent*>(event);
        const QPoint place = mouse.position().toPoint();
        QWidget* widget = childAt(place);
        const QPoint corner = widget ? widget->mapTo(this, QPoint()) : QPoint();
        press_before_ = std::exchange(press_, {sent_from(place), place, widget, corner, mouse.timestamp()});
        waiting_ = nullptr;
        gone_.clear();
        if (auto* button = qobject_cast<QAbstractButton*>(focusWidget())) button->clearFocus();
        return std::exchange(revealed_, false) && is_hasty();
    }
    return event->type() == QEvent::KeyPress && takes(*static_cast<QKeyEvent*>(event));
}

}  // namespace pelisto::desktop
