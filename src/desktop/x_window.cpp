#include "desktop/x_window.h"

#include "base/environment.h"

#include <QApplication>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <optional>
#include <string_view>

#include <xcb/xcb.h>

namespace pelisto::desktop {
namespace {

constexpr std::uint32_t kEveryWorkspace = 0xFFFF'FFFF;
constexpr std::uint32_t kByThePerson = 2;  // who sends a wish

template <class Reply>
using Owned = std::unique_ptr<Reply, decltype([](Reply* reply) { std::free(reply); })>;

class Screen {
public:
    explicit Screen(xcb_connection_t* connection)
        : connection_(connection),
          root_(xcb_setup_roots_iterator(xcb_get_setup(connection)).data->root) {}

    // Nothing where there is no X server.
    static std::optional<Screen> find() {
        const auto* x = qApp->nativeInterface<QNativeInterface::QX11Application>();
        if (!x || !x->connection()) return std::nullopt;
        return Screen(x->connection());
    }

    std::optional<std::uint32_t> present_workspace() const { return number(root_, "_NET_CURRENT_DESKTOP"); }
    std::optional<std::uint32_t> workspace_of(const QWidget& window) const {
        return number(static_cast<xcb_window_t>(window.winId()), "_NET_WM_DESKTOP");
    }

    // Asks the window manager.
    void wish(const QWidget& window, std::string_view what, const std::array<std::uint32_t, 2>& how) const {
        const xcb_client_message_event_t wish{.response_type = XCB_CLIENT_MESSAGE,
                                              .format = 32,
                                              .window = static_cast<xcb_window_t>(window.winId()),
                                              .type = atom(what),
                                              .data = {.data32 = {how[0], how[1]}}};
        xcb_send_event(connection_, 0, root_,
                       XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT,
                       reinterpret_cast<const char*>(&wish));
        xcb_flush(connection_);
    }

private:
    xcb_atom_t atom(std::string_view name) const {
        const auto asked =
            xcb_intern_atom(connection_, 0, static_cast<std::uint16_t>(name.size()), name.data());
        const Owned<xcb_intern_atom_reply_t> answer(xcb_intern_atom_reply(connection_, asked, nullptr));
        return answer ? answer->atom : XCB_ATOM_NONE;
    }

    std::optional<std::uint32_t> number(xcb_window_t window, std::string_view property) const {
        const auto asked = xcb_get_property(connection_, 0, window, atom(property), XCB_ATOM_CARDINAL, 0, 1);
        const Owned<xcb_get_property_reply_t> answer(xcb_get_property_reply(connection_, asked, nullptr));
        if (!answer || xcb_get_property_value_length(answer.get()) != sizeof(std::uint32_t)) return {};
        return *static_cast<const std::uint32_t*>(xcb_get_property_value(answer.get()));
    }

    xcb_connection_t* connection_;
    xcb_window_t root_;
};

// Nothing where the window is on it, or there are no workspaces.
std::optional<std::uint32_t> workspace_to_go_to(const Screen& screen, const QWidget& window) {
    const auto present = screen.present_workspace();
    const auto its_own = screen.workspace_of(window);
    if (!present || !its_own || its_own == present || its_own == kEveryWorkspace) return std::nullopt;
    return present;
}

}  // namespace

bool is_on_present_workspace(const QWidget& window) {
    const auto screen = Screen::find();
    return !screen || !workspace_to_go_to(*screen, window);
}

bool bring_forward_on_x(const QWidget& window) {
    const auto screen = Screen::find();
    if (!screen) return false;
    // Some window managers, such as MATE's, only mark a window that is on another one. KDE's has a setting
    // for where to show it.
    if (const auto workspace = workspace_to_go_to(*screen, window); workspace && !is_desktop("KDE"))
        screen->wish(window, "_NET_WM_DESKTOP", {*workspace, kByThePerson});
    // Qt tells with its wish when the person last used the window. A desktop where they have used another one
    // since takes that for a program that wants to push itself forward, and does no more than mention it.
    screen->wish(window, "_NET_ACTIVE_WINDOW", {kByThePerson, XCB_CURRENT_TIME});
    return true;
}

}  // namespace pelisto::desktop
