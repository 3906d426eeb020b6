/*
 * Gathers what the environment tells of a log-in, either this process's own or another's through
 * /proc, and decides whether two such records mean the same session. Both readers hand
 * login_session a function that looks up one variable and gives an empty string for a missing one.
 * is_same counts on that, as it takes empty for "not known" and not for a value of its own.
 */
#include "platform/login_session.h"

#include "base/environment.h"
#include "base/file.h"

#include <ranges>
#include <string_view>

namespace pelisto::platform {
namespace {

constexpr std::size_t kLargestEnvironment = 1 << 22;

}  // namespace

LoginSession login_session(const std::function<std::string(const std::string& variable)>& value_of) {
    return {.manager = value_of("SESSION_MANAGER"),
            .id = value_of("XDG_SESSION_ID"),
            .bus = value_of("DBUS_SESSION_BUS_ADDRESS"),
            .has_screen = !(value_of("DISPLAY") + value_of("WAYLAND_DISPLAY")).empty()};
}

LoginSession own_login_session() {
    return login_session(
        [](const std::string& name) { return environment_variable(name.c_str()).value_or(""); });
}

std::optional<LoginSession> login_session_of(pid_t process) {
    const auto text = read_file("/proc/" + std::to_string(process) + "/environ", kLargestEnvironment);
    if (!text || text->empty()) return std::nullopt;
    return login_session([&](const std::string& name) -> std::string {
        // The entries are NAME=value, each ended by a zero byte. Searching for the name together
        // with its '=' keeps DISPLAY from matching a longer name that begins alike.
        for (const auto variable : std::views::split(*text, '\0')) {
            const std::string_view line(variable);
            if (line.starts_with(name + '=')) return std::string(line.substr(name.size() + 1));
        }
        return "";
    });
}

bool is_same(const LoginSession& one, const LoginSession& other) {
    // A desktop that is started from a console shares that one's identifier.
    if (one.has_screen != other.has_screen) return false;
    if (!one.manager.empty() && !other.manager.empty()) return one.manager == other.manager;
    // Reached when one side lacks the manager: {"", "11"} and {"ICE/200", "11"} are the same by
    // their id.
    if (!one.id.empty() && !other.id.empty()) return one.id == other.id;
    const bool is_unknown = one.manager == other.manager && one.id == other.id;  // since both have neither
    return is_unknown && one.bus == other.bus;
}

}  // namespace pelisto::platform
