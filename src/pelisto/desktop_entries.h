#pragma once

#include "base/result.h"

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// How a person comes to the installed programs: the desktop starts the daemon at each sign-in and has the
// desktop application in its menu, and a shell finds `pelisto`. Errors are for people.
namespace pelisto::program {

// The menu's picture, in the installation folder.
inline constexpr std::string_view kIconFile = "pelisto.svg";

// Writes all that can be written, and names the rest.
Result<void, std::string> add_desktop_entries(const std::filesystem::path& installation);

// Gives those that can't be removed.
Result<std::vector<std::filesystem::path>, std::string> remove_desktop_entries(
    const std::filesystem::path& installation);

// A program and its arguments as the line of a desktop entry that starts it.
std::string run_command(const std::filesystem::path& program, std::string_view arguments);

}  // namespace pelisto::program
