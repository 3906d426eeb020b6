#pragma once

#include "desktop/host.h"
#include "desktop/state.h"
#include "desktop/style.h"
#include "desktop/widget_tree.h"
#include "platform/desktop_look.h"

#include <QTimer>
#include <filesystem>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace pelisto::desktop {

// The application with its window. All that happens is queued, and applied together before the next page is
// shown. Needs a loop on its thread for the time of day, which need not run. It comes forward when whoever
// has started it calls (platform::forward_signal); the small one, which a click on the same icon opens and
// closes, closes if the person sees it. That one stays on top while somebody is signed in: before, it would
// cover the page in the browser on which people do that.
class Window {
public:
    // With the look of the desktop around it, if that is known: or it would change before the person's eyes.
    Window(Desktop state, std::filesystem::path socket, std::optional<platform::DesktopLook> look = {},
           Host::StartDaemon start_daemon = {});

    void show();

    const Desktop& state() const { return state_; }
    WidgetTree& widgets() { return tree_; }

private:
    using Event = std::variant<ui::Message, Answer>;

    void send(Event event);
    void take_on(const platform::DesktopLook& look);
    void apply_events();
    void answer_call();
    void bring_forward();
    void wait_for_end(Timestamp now);
    void call(std::function<void()> function);  // from any thread

    Desktop state_;
    const bool is_small_;  // whichever page it shows by now
    style::Palette palette_;
    std::vector<Event> events_;
    WidgetTree tree_;
    QTimer refresh_;
    QTimer frames_;
    QTimer end_;  // of a control, or of the time before it takes clicks
    Host host_;   // ends first, since its answers come here
};

}  // namespace pelisto::desktop
