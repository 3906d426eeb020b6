#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace pelisto::inline base {

// Nothing where the variable is not set or empty.
std::optional<std::string> environment_variable(const char* name);

// Whether the person's desktop has that name in XDG_CURRENT_DESKTOP, which may have several: "ubuntu:GNOME".
bool is_desktop(std::string_view name);

// Where the person's programs keep their data and their settings: the folders that XDG_DATA_HOME and
// XDG_CONFIG_HOME name, or those in HOME that take their place.
std::optional<std::string> data_home();
std::optional<std::string> settings_home();

// Sets two variables that the program's code relies on, where they are missing: LOCALAPPDATA, the folder of
// the person's own files, and COMPUTERNAME. For the start of a program's main, before there are threads.
void complete_environment();

}  // namespace pelisto::inline base
