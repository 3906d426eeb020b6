#pragma once

#include "desktop/host.h"
#include "desktop/state.h"
#include "desktop/style.h"
#include "desktop/widget_tree.h"

#include <QTimer>
#include <filesystem>
#include <string>
#include <variant>
#include <vector>

namespace pelisto::desktop {

// The application with its window. All that happens is queued, and applied together before the next page is
// shown. Needs a loop on its thread for the time of day, which need not run.
class Window {
public:
    Window(Desktop state, std::filesystem::path socket);

    void show();

    // Also if it is minimised.
    void bring_forward();

    const Desktop& state() const { return state_; }
    WidgetTree& widgets() { return tree_; }

private:
    using Event = std::variant<ui::Message, Answer>;

    void send(Event event);
    void apply_events();
    void call(std::function<void()> function);  // from any thread

    Desktop state_;
    style::Palette palette_;
    std::vector<Event> events_;
    WidgetTree tree_;
    QTimer refresh_;
    QTimer frames_;
    Host host_;  // ends first, since its answers come here
};

}  // namespace pelisto::desktop
