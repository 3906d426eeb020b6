/*
 * Runs the window as a cycle of events. Clicks, timer ticks, answers from the host and changes of
 * the desktop's look all reach send, which queues them on the window's thread. apply_events then
 * hands them to state_, starts the jobs this asks for and presents a page made from the new state.
 * What comes from the host goes through call first, since neither events_ nor the widgets have a
 * lock. The constructor applies once by itself, so there is a page before show starts the
 * refreshes and the two listeners.
 */
#include "desktop/window.h"

#include "async/loop.h"
#include "desktop/view.h"
#include "desktop/x_window.h"
#include "platform/signals.h"
#include "ui/sign.h"

#include <QApplication>
#include <QIcon>
#include <QPainter>
#include <QPixmap>
#include <QScreen>
#include <QWindow>
#include <array>
#include <chrono>
#include <utility>

namespace pelisto::desktop {
namespace {

using namespace std::chrono_literals;

constexpr auto kRefreshPeriod = 1400ms;
constexpr auto kFramePeriod = 16ms;
constexpr QSize kSmallest(340, 380);
constexpr QSize kFrame(8, 40);  // about what the system puts around it

ui::ColorMode color_mode(platform::DesktopLook::Brightness brightness) {
    switch (brightness) {
        case platform::DesktopLook::Brightness::Unknown: return ui::ColorMode::System;
        case platform::DesktopLook::Brightness::Dark: return ui::ColorMode::Dark;
        case platform::DesktopLook::Brightness::Light: return ui::ColorMode::Light;
    }
    std::unreachable();
}

// Takes the function by value, so that it lives in the coroutine's frame through each wait.
async::Task<> follow_calls(std::function<void()> called) {
    while (co_await platform::forward_signal()) called();
}

QIcon our_icon(const style::Theme& theme) {
    constexpr int size = 64;
    QPixmap picture(size, size);
    // A new pixmap holds undefined pixels, which would show around the sign.
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    paint(painter, theme, ui::draw_sign({size / 2.0F, size / 2.0F}, size / 2.0F - 2));
    return picture;
}

// Menus and whatever else Qt paints by itself.
QPalette qt_palette(const style::Theme& theme) {
    const auto color = [&theme](ui::ColorRole role) { return to_qt(style::color(theme, role)); };
    QPalette palette;
    // Qt writes what is disabled a second time in the light colour, which makes it bold where that differs.
    for (const auto role : {QPalette::Window, QPalette::Base, QPalette::Button, QPalette::Light})
        palette.setColor(role, color(ui::ColorRole::SurfaceContainerHigh));
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText}) {
        palette.setColor(role, color(ui::ColorRole::OnSurface));
        // Has to follow the line above, which sets the colour for every group, the disabled one
        // too.
        palette.setColor(QPalette::Disabled, role, color(ui::ColorRole::Outline));
    }
    palette.setColor(QPalette::Highlight, color(ui::ColorRole::PrimaryContainer));
    palette.setColor(QPalette::HighlightedText, color(ui::ColorRole::OnPrimaryContainer));
    return palette;
}

}  // namespace

// is_small_ is read from state_, since the parameter has been moved from by then; so state_ must
// stay declared before it.
Window::Window(Desktop state, std::filesystem::path socket, std::optional<platform::DesktopLook> look,
               Host::StartDaemon start_daemon)
    : state_(std::move(state)),
      is_small_(state_.mode == ui::Mode::Popup),
      tree_([this](const ui::Message& message) { send(message); }),
      host_(
          std::move(socket),
          [this](Answer answer) { call([this, answer = std::move(answer)] { send(answer); }); },
          std::move(start_daemon)) {
    tree_.setWindowTitle("Pelisto");
    tree_.setWindowIcon(our_icon(palette_.theme({}, {})));
    tree_.setMinimumSize(kSmallest);
    // With 1920 x 1040 available, the window gets at most 1912 x 1000.
    tree_.resize(QSize(static_cast<int>(state_.window.width), static_cast<int>(state_.window.height))
                     .boundedTo(tree_.screen()->availableSize() - kFrame));
    end_.setSingleShot(true);
    // A coarse timer may fire a little early, and its Frame would then find the end still ahead.
    end_.setTimerType(Qt::PreciseTimer);
    QObject::connect(&end_, &QTimer::timeout, [this] { send(ui::message::Frame()); });
    if (look) take_on(*look);
    apply_events();

    QObject::connect(&refresh_, &QTimer::timeout, [this] { send(ui::message::Refresh()); });
    QObject::connect(&frames_, &QTimer::timeout, [this] { send(ui::message::Frame()); });
    refresh_.setInterval(kRefreshPeriod);
    frames_.setInterval(kFramePeriod);
}

void Window::show() {
    tree_.show();
    send(ui::message::Refresh{.starts_daemon = true});
    refresh_.start();
    host_.run([this] {
        return platform::follow_desktop_look(
            [this](const platform::DesktopLook& look) { call([this, look] { take_on(look); }); });
    });
    host_.run([this] { return follow_calls([this] { call([this] { answer_call(); }); }); });
}

void Window::answer_call() {
    // Without a model, a window that lacks the focus counts as unseen, so a call brings it forward
    // instead of closing it.
    const bool may_be_covered = !state_.model() && !tree_.isActiveWindow();  // or else it stays on top
    const bool is_seen = !tree_.isMinimized() && !may_be_covered && is_on_present_workspace(tree_);
    if (is_small_ && is_seen) {
        tree_.close();
    } else {
        bring_forward();
    }
}

void Window::bring_forward() {
    // Clears this one bit only, so a maximised window comes back maximised.
    tree_.setWindowState(tree_.windowState() & ~Qt::WindowMinimized);
    tree_.show();
    if (!bring_forward_on_x(tree_)) tree_.activateWindow();
    tree_.raise();
}

void Window::call(std::function<void()> function) {
    // Queued even on the window's own thread, so the function never runs inside its caller. Qt
    // drops it if tree_ is gone by then.
    QMetaObject::invokeMethod(&tree_, std::move(function), Qt::QueuedConnection);
}

void Window::take_on(const platform::DesktopLook& look) {
    send(ui::message::SystemTheme{color_mode(look.brightness)});
    send(ui::message::SystemAccent{look.accent});
}

void Window::send(Event event) {
    // Waiting events mean that a pass is queued already: three sends in a row make one pass. Hence
    // the check before push_back.
    if (events_.empty()) call([this] { apply_events(); });
    events_.push_back(std::move(event));
}

void Window::apply_events() {
    const Timestamp now = state_.model() ? state_.model()->snapshot.now() : async::utc_now();
    std::string focus;
    std::string reveal;
    // Empties the queue first, so that anything sent meanwhile lands in a new one and gets its own
    // pass.
    for (Event& event : std::exchange(events_, {})) {
        Todo todo = std::visit([&](auto& kind) { return state_.update(std::move(kind), now); }, event);
        if (todo.job) host_.start(std::move(*todo.job));
        if (!todo.focus.empty()) focus = std::move(todo.focus);
        if (!todo.reveal.empty()) reveal = std::move(todo.reveal);
    }
    if (state_.accent) palette_.set_system_accent(*state_.accent);
    const style::Theme theme = palette_.theme(state_.appearance, state_.system_mode);
    if (const QPalette palette = qt_palette(theme); palette != QApplication::palette())
        QApplication::setPalette(palette);
    tree_.present(view(state_, now), theme);
    // The handle is null until the native window exists; the Refresh from show brings another
    // pass. QWidget's own setter for flags would hide the window.
    if (QWindow* shown = tree_.windowHandle())
        shown->setFlag(Qt::WindowStaysOnTopHint, is_small_ && state_.model());
    // After present, as only the new page may have the widget. Where several events ask, the last
    // one wins.
    if (!focus.empty()) tree_.focus(focus);
    if (!reveal.empty()) tree_.reveal(reveal);
    // Starting a running timer begins its period anew, so frequent passes could hold the frames
    // back.
    if (state_.transition.is_running() != frames_.isActive())
        state_.transition.is_running() ? frames_.start() : frames_.stop();
    wait_for_end(now);
}

// Later ends are waited for after a refresh.
void Window::wait_for_end(Timestamp now) {
    const auto end = state_.model() ? state_.model()->next_end(now) : std::nullopt;
    // An end 2900 ms away is left alone; one refresh later 1500 ms remain, which is below 2800,
    // and the timer starts.
    if (end && *end - now < 2 * kRefreshPeriod) {
        // Rounded up, so 10.2 ms become 11 and the timer doesn't fire before the end.
        end_.start(std::chrono::ceil<std::chrono::milliseconds>(*end - now));
    } else {
        end_.stop();
    }
}

}  // namespace pelisto::desktop
