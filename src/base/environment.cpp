/*
 * Looks up environment variables and derives from them the folders and the computer name that a
 * program relies on. The lookups go through environment_variable(), so an empty variable counts as
 * a missing one throughout.
 */
#include "base/environment.h"

#include <cstdlib>

#include <unistd.h>

namespace pelisto::inline base {
namespace {

std::optional<std::string> folder(const char* variable, const char* in_home) {
    // A relative folder would be another one for each program.
    auto named = environment_variable(variable);
    if (named && named->starts_with('/')) return named;
    const auto home = environment_variable("HOME");
    if (!home) return std::nullopt;
    return *home + in_home;
}

std::optional<std::string> host_name() {
    // One zero byte at the end is kept out of the call's reach, so the name is terminated even
    // where it was cut.
    char name[256] = {};
    if (::gethostname(name, sizeof name - 1) != 0) return std::nullopt;
    return name;
}

void set_if_missing(const char* name, std::optional<std::string> (*value)()) {
    if (environment_variable(name)) return;
    // Overwriting is needed because a variable that is set but empty got here as missing.
    if (const auto found = value()) ::setenv(name, found->c_str(), 1);
}

}  // namespace

std::optional<std::string> environment_variable(const char* name) {
    const char* value = std::getenv(name);
    if (value == nullptr || *value == '\0') return std::nullopt;
    return value;
}

bool is_desktop(std::string_view name) {
    // The outer colons make whole names match: ":ubuntu:GNOME:" contains ":GNOME:" but not
    // ":GNO:".
    const std::string names = ':' + environment_variable("XDG_CURRENT_DESKTOP").value_or("") + ':';
    return names.contains(':' + std::string(name) + ':');
}

std::optional<std::string> data_home() {
    return folder("XDG_DATA_HOME", "/.local/share");
}

std::optional<std::string> settings_home() {
    return folder("XDG_CONFIG_HOME", "/.config");
}

void complete_environment() {
    set_if_missing("LOCALAPPDATA", data_home);
    set_if_missing("COMPUTERNAME", host_name);
}

}  // namespace pelisto::inline base
