/*
 * Finds the folders and files that belong to the running program or to the person's data. The
 * installation folder is derived from the program's own path, the other two from `LOCALAPPDATA`.
 * These functions give paths and create nothing.
 */
#include "pelisto/installation.h"

#include "base/environment.h"
#include "platform/own_process.h"

namespace pelisto::program {
namespace {

// An unset variable becomes an empty path, which isn't absolute, so it gives the same error as a
// relative value.
Result<std::filesystem::path, std::string> in_local_app_data(const char* name) {
    const std::filesystem::path folder = environment_variable("LOCALAPPDATA").value_or("");
    if (!folder.is_absolute()) return std::unexpected("LOCALAPPDATA bulunamadı.");
    return folder / name;
}

}  // namespace

std::unexpected<std::string> file_failure(const std::filesystem::path& path, std::error_code error) {
    return std::unexpected(path.string() + ": " + error.message());
}

// `symlink_status` looks at the link itself, not its target. `none` stands for a failed query, so
// a path that can't be examined is no file.
bool is_file(const std::filesystem::path& path) {
    std::error_code error;
    const auto type = std::filesystem::symlink_status(path, error).type();
    using std::filesystem::file_type;
    return type != file_type::none && type != file_type::not_found && type != file_type::directory &&
           type != file_type::symlink;
}

std::optional<std::filesystem::path> file_in(const std::filesystem::path& folder, std::string_view name) {
    auto path = folder / name;
    if (!is_file(path)) return std::nullopt;
    return path;
}

Result<std::filesystem::path, std::string> install_dir() {
    const auto program = platform::program_file();
    if (!program) return std::unexpected(program.error().message());
    if (!program->has_parent_path()) return std::unexpected("Kurulum dizini bulunamadı.");
    return program->parent_path();
}

Result<std::filesystem::path, std::string> programs_dir() {
    return in_local_app_data("Programs/Pelisto");
}

Result<std::filesystem::path, std::string> data_dir() {
    return in_local_app_data("Pelisto");
}

// An unknown installation folder gives nothing, just as a missing application does; the error's
// text is dropped.
std::optional<std::filesystem::path> default_ui_executable() {
    const auto folder = install_dir();
    return folder ? file_in(*folder, "pelisto-desktop") : std::nullopt;
}

}  // namespace pelisto::program
