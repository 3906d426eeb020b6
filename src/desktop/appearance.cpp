/*
 * Loads and saves how the window should look, as a small JSON file below the folder that
 * LOCALAPPDATA names. Both ways find the path anew at each call, and turn whatever goes wrong into
 * a text. Loading tells a file that isn't there, which means the defaults, from one that can't be
 * read or understood, which is an error.
 */
#include "desktop/appearance.h"

#include "base/environment.h"
#include "base/file.h"
#include "base/json.h"

#include <filesystem>

namespace pelisto::desktop {

using json::field;

constinit const json::Record Appearance::json_table{
    "Appearance",
    {
        field<&Appearance::color>("color", json::defaulted),
        field<&Appearance::surface>("surface", json::defaulted),
    }};

namespace {

// Bounds what is read into memory, should something else lie under that name.
constexpr std::size_t kLargestFile = 65536;  // ours has 50 bytes

Result<std::filesystem::path, std::string> file_path() {
    const std::filesystem::path folder = environment_variable("LOCALAPPDATA").value_or("");
    // An unset variable becomes an empty path, which isn't absolute either, so one check covers
    // both. A relative folder would depend on where the program was started.
    if (!folder.is_absolute()) return std::unexpected("Appearance directory unavailable");
    return folder / "Pelisto/appearance.json";
}

}  // namespace

Result<Appearance, std::string> load_appearance() {
    auto path = file_path();
    if (!path) return failure(path);
    const auto text = read_file(*path, kLargestFile);
    if (!text && text.error() == std::errc::no_such_file_or_directory) return Appearance();
    if (!text) return std::unexpected(text.error().message());
    auto appearance = json::read_text<Appearance>(*text);
    if (!appearance) return std::unexpected(appearance.error().text());
    return *appearance;
}

Result<void, std::string> save_appearance(const Appearance& appearance) {
    auto path = file_path();
    if (!path) return failure(path);
    auto saved = make_folder(path->parent_path());
    // The folder comes first, since on a new machine it doesn't exist yet; if it can't be made,
    // the file isn't tried and that error is the one reported.
    if (saved) saved = replace_file(*path, json::write_lines(json::write_tree(appearance).value()));
    if (!saved) return std::unexpected(saved.error().message());
    return {};
}

}  // namespace pelisto::desktop
