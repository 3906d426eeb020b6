/*
 * Writes and removes what leads a person to the installed programs: a start-up entry, a menu entry
 * with its icon, and a link in `.local/bin`. `places` works out the paths for both directions, so
 * removal looks where adding wrote as long as the environment is the same. Adding tries every step
 * and gathers the failures. Removal leaves the icon, which lies in the installation folder, and
 * touches the link only if it points to this installation's program.
 */
#include "pelisto/desktop_entries.h"

#include "base/environment.h"
#include "base/file.h"
#include "pelisto/installation.h"
#include "pelisto/menu_icon.h"

#include <system_error>

namespace pelisto::program {
namespace {

using Done = Result<void, std::string>;

struct Places {
    std::filesystem::path start_up;
    std::filesystem::path menu;  // named after the program, by which Wayland finds the icon of its window
    std::filesystem::path command;
};

// One missing folder fails the whole, before anything is written or removed.
Result<Places, std::string> places() {
    const auto settings = settings_home();
    const auto data = data_home();
    const auto home = environment_variable("HOME");
    if (!settings || !data || !home) return std::unexpected("HOME bulunamadı.");
    return Places{std::filesystem::path(*settings) / "autostart/Pelisto.desktop",
                  std::filesystem::path(*data) / "applications/pelisto-desktop.desktop",
                  std::filesystem::path(*home) / ".local/bin/pelisto"};
}

// As any value of a desktop entry.
std::string escaped(std::string_view text) {
    std::string value;
    for (const char character : text) {
        switch (character) {
            case '\\': value += "\\\\"; break;
            case '\n': value += "\\n"; break;
            case '\r': value += "\\r"; break;
            case '\t': value += "\\t"; break;
            default: value += character;
        }
    }
    return value;
}

std::string start_up_entry(const std::filesystem::path& application) {
    return "[Desktop Entry]\n"
           "Type=Application\n"
           "Name=Pelisto\n"
           "Exec=" +
           run_command(application, "--start-session") + '\n';
}

// The icon's path is escaped here, but `run_command` gives text that is escaped already. A second
// pass would double its backslashes.
std::string menu_entry(const std::filesystem::path& application, const std::filesystem::path& icon) {
    return "[Desktop Entry]\n"
           "Type=Application\n"
           "Name=Pelisto\n"
           "Comment=Cihazlarınız ve pilleri bir arada\n"
           "Icon=" +
           escaped(icon.native()) +
           "\n"
           "Exec=" +
           run_command(application, "--show") +
           "\n"
           "Categories=Utility;\n"
           "StartupWMClass=pelisto-desktop\n"
           "Actions=widget;\n"
           "\n"
           "[Desktop Action widget]\n"
           "Name=Pil durumu\n"
           "Exec=" +
           run_command(application, "--mode widget") + '\n';
}

// A file that already has this text isn't written again. One that can't be read doesn't equal the
// text, so a missing file goes on to be created together with its folder.
Done write(const std::filesystem::path& path, const std::string& text) {
    if (read_file(path, text.size()) == text) return {};
    auto written = make_folder(path.parent_path());
    if (written) written = replace_file(path, text);
    if (!written) return file_failure(path, written.error());
    return {};
}

// Another file of that name is the person's own and stays.
Done link(const std::filesystem::path& command, const std::filesystem::path& program) {
    if (auto made = make_folder(command.parent_path()); !made) return file_failure(command, made.error());
    std::error_code error;
    std::filesystem::create_symlink(program, command, error);
    // A link left by an earlier run gives `file_exists` too, so adding the entries again succeeds.
    if (error && error != std::errc::file_exists) return file_failure(command, error);
    return {};
}

// Compares the target as it is stored in the link. For a regular file or a missing one
// `read_symlink` gives an empty path, which doesn't match, so a person's own file isn't taken for
// the link.
bool links(const std::filesystem::path& command, const std::filesystem::path& program) {
    std::error_code error;
    return std::filesystem::read_symlink(command, error) == program;
}

}  // namespace

// Works in two layers: first the quoting of the `Exec` line, then the escaping of any entry value.
// A `$` becomes `\$` and then `\\$`, and one backslash ends up as four. The arguments are appended
// outside the quotes, so `--mode widget` stays two arguments, and the caller has to pass them in a
// form that needs no quoting.
std::string run_command(const std::filesystem::path& program, std::string_view arguments) {
    std::string quoted = "\"";
    for (const char character : program.native()) {
        if (std::string_view("\"`$\\").contains(character)) quoted += '\\';
        // A single `%` would start a field code in an `Exec` line.
        if (character == '%') quoted += '%';
        quoted += character;
    }
    quoted += '"';
    if (!arguments.empty()) quoted += ' ';
    return escaped(quoted.append(arguments));
}

Done add_desktop_entries(const std::filesystem::path& installation) {
    auto place = places();
    if (!place) return failure(place);
    const auto application = installation / "pelisto-desktop";
    const auto icon = installation / kIconFile;
    std::string failed;
    // A braced list is evaluated from left to right and in full before the loop starts. All four
    // steps therefore run even if one fails, and the icon is tried before the menu entry that
    // names it.
    for (const Done& written : {write(place->start_up, start_up_entry(application)), write(icon, menu_icon()),
                                write(place->menu, menu_entry(application, icon)),
                                link(place->command, installation / "pelisto")}) {
        if (!written) failed += '\n' + written.error();
    }
    if (!failed.empty()) return std::unexpected("Şunlar yazılamadı:" + failed);
    return {};
}

Result<std::vector<std::filesystem::path>, std::string> remove_desktop_entries(
    const std::filesystem::path& installation) {
    auto place = places();
    if (!place) return failure(place);
    std::vector entries{place->start_up, place->menu};
    if (links(place->command, installation / "pelisto")) entries.push_back(place->command);
    // The predicate does the removing, and what it erases from the list is what is gone from the
    // disk. The paths left over are those to report.
    std::erase_if(entries, [](const std::filesystem::path& entry) {
        std::error_code error;
        std::filesystem::remove(entry, error);
        using std::filesystem::file_type;
        // Removing a missing file is no error, so it counts as gone. After an error the entry is
        // looked up without following links, so that a link whose target is missing still counts
        // as there.
        return !error || std::filesystem::symlink_status(entry, error).type() == file_type::not_found;
    });
    return entries;
}

}  // namespace pelisto::program
