#pragma once

#include "base/result.h"

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

// What is installed beside the running program.
namespace pelisto::program {

inline constexpr std::string_view kCloudFile = "firebase-web-config.json";
inline constexpr std::string_view kSignInFile = "google-oauth-client.json";

// What people are told of a file or folder that something can't be done with.
std::unexpected<std::string> file_failure(const std::filesystem::path& path, std::error_code error);

// Anything but a folder. Nothing is taken through a symbolic link.
bool is_file(const std::filesystem::path& path);

// The file of that name in the folder, if there is one.
std::optional<std::filesystem::path> file_in(const std::filesystem::path& folder, std::string_view name);

// The folder of the running program. Errors are for people, here and below.
Result<std::filesystem::path, std::string> install_dir();

// Where a person's copy of the programs is installed.
Result<std::filesystem::path, std::string> programs_dir();

// Where the daemon keeps a person's data unless it is told otherwise.
Result<std::filesystem::path, std::string> data_dir();

// The desktop application beside the running program.
std::optional<std::filesystem::path> default_ui_executable();

}  // namespace pelisto::program
