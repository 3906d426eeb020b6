#include "platform/login_session.h"

namespace pelisto::platform {

LoginSession login_session(const std::function<std::string(const std::string& variable)>& value_of) {
    return {.manager = value_of("SESSION_MANAGER"),
            .id = value_of("XDG_SESSION_ID"),
            .bus = value_of("DBUS_SESSION_BUS_ADDRESS"),
            .has_screen = !(value_of("DISPLAY") + value_of("WAYLAND_DISPLAY")).empty()};
}

bool is_same(const LoginSession& one, const LoginSession& other) {
    // A desktop that is started from a console shares that one's identifier.
    if (one.has_screen != other.has_screen) return false;
    if (!one.manager.empty() && !other.manager.empty()) return one.manager == other.manager;
    if (!one.id.empty() && !other.id.empty()) return one.id == other.id;
    const bool is_unknown = one.manager == other.manager && one.id == other.id;  // since both have neither
    return is_unknown && one.bus == other.bus;
}

}  // namespace pelisto::platform
