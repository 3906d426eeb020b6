/*
 * Keeps our lines in a bookmarks file that other programs write too. A change reads the whole
 * file, edits the text in memory and writes it back only where it differs. All of this happens
 * under the mutex of Bookmarks, so lines that share one don't overwrite each other's changes.
 * owners_ tells which Line has claimed a text last, so that a late removal leaves alone what a
 * newer one has put there.
 */
#include "folders/network_location.h"

#include "base/environment.h"
#include "base/number.h"
#include "base/random.h"
#include "base/text.h"
#include "platform/same_user.h"

#include <optional>
#include <system_error>

namespace pelisto::folders {
namespace {

using namespace std::string_view_literals;

constexpr std::size_t kLargestFile = 1 << 20;
constexpr std::size_t kLongestName = 48;  // characters
constexpr std::string_view kAddress = "dav://127.0.0.1:";
constexpr std::string_view kName = "/ Pelisto - ";

// Without what would end the line or what a file could not be called.
std::string clean_name(std::string_view name) {
    std::string clean;
    // Only kept characters count towards the limit, not dropped ones, nor the bytes.
    for (std::size_t count = 0; !name.empty() && count < kLongestName;) {
        const Character character = first_character(name);
        name.remove_prefix(character.size);
        if (is_control(character.code) || U"<>:\"/\\|?*"sv.contains(character.code)) continue;
        append_utf8(clean, character.code);
        ++count;
    }
    // Dots and spaces can alternate at the end: "d. ." becomes "d." and then "d". A name of dots
    // alone ends up empty.
    std::string_view kept = trim(clean);
    while (kept.ends_with('.')) kept = trim(kept.substr(0, kept.size() - 1));
    return std::string(kept);
}

Result<std::string, std::error_code> read_lines(const std::filesystem::path& file) {
    auto lines = read_file(file, kLargestFile);
    // A missing file is an empty one, but other errors go to the caller, who then writes nothing
    // over a file it couldn't read.
    if (!lines && lines.error() == std::errc::no_such_file_or_directory) return "";
    if (lines && !lines->empty() && !lines->ends_with('\n')) *lines += '\n';
    return lines;
}

// The file itself, where the person has put a link to it.
std::filesystem::path real_file(const std::filesystem::path& file) {
    std::error_code error;
    // Fails where nothing is there yet, and the path is then used as given.
    auto real = std::filesystem::canonical(file, error);
    return error ? file : real;
}

// Needs a newline after the last line, as read_lines provides: without one, end + 1 would wrap to
// 0 and the loop begin again. After an erasure start stays, for the next line has moved there.
template <class Matches>
void erase_lines(std::string& lines, Matches matches) {
    for (std::size_t start = 0; start < lines.size();) {
        const std::size_t end = lines.find('\n', start);
        if (matches(std::string_view(lines).substr(start, end - start))) {
            lines.erase(start, end + 1 - start);
        } else {
            start = end + 1;
        }
    }
}

// Takes no lock itself; the callers hold changing_.
template <class Matches>
void remove_lines(const std::filesystem::path& bookmarks, Matches matches) {
    const std::filesystem::path file = real_file(bookmarks);
    auto lines = read_lines(file);
    if (!lines) return;
    const std::size_t before = lines->size();
    erase_lines(*lines, matches);
    if (lines->size() < before) std::ignore = replace_file(file, *lines);
}

// Of the server in a line of ours, whatever the person has called it.
std::optional<std::uint16_t> port_of(std::string_view line) {
    if (!line.starts_with(kAddress)) return std::nullopt;
    line.remove_prefix(kAddress.size());
    const std::size_t end = line.find('/');
    // An address on this machine is ours only with an identifier of 32 characters after the port.
    if (end == std::string_view::npos || !is_opaque_id(line.substr(end + 1, 32))) return std::nullopt;
    return read_number<std::uint16_t>(line.substr(0, end));
}

}  // namespace

std::filesystem::path Bookmarks::usual_file() {
    std::filesystem::path settings = environment_variable("XDG_CONFIG_HOME").value_or("");
    // Unset, empty and relative values all fall back to the home folder.
    if (!settings.is_absolute()) {
        const auto home = environment_variable("HOME");
        if (!home) return {};
        settings = std::filesystem::path(*home) / ".config";
    }
    return settings / "gtk-3.0/bookmarks";
}

void Bookmarks::remove_stale() {
    const std::lock_guard lock(changing_);
    remove_lines(file_, [](std::string_view line) {
        const auto port = port_of(line);
        return port && !platform::is_served_by_same_user(*port);
    });
}

NetworkLocation::NetworkLocation(std::shared_ptr<Bookmarks> bookmarks, const Target& target)
    : line_(new Line{.bookmarks = std::move(bookmarks),
                     .text = std::string(kAddress) + std::to_string(target.port) + '/' + target.token +
                             std::string(kName) + clean_name(target.display_name) + " - " + target.share,
                     .share = target.share}) {}

NetworkLocation::~NetworkLocation() {
    // Removal waits for the mutex and the disk, so it goes to the pool. The copied pointer keeps
    // the Line alive until then.
    async::run_on(async::Threads::Pool, [line = line_] { line->remove(); }, [] {});
}

FileResult NetworkLocation::Line::add() {
    const std::lock_guard lock(bookmarks->changing_);
    if (!is_wanted) return {};
    // Claimed before the file is touched, so an older Line of the same text no longer removes it.
    bookmarks->owners_[text] = this;
    const std::filesystem::path file = real_file(bookmarks->file_);
    auto lines = read_lines(file);
    if (!lines) return failure(lines);
    const std::string before = *lines;
    // Takes out lines for this share at whatever port, this very text included, which is then
    // added again at the end.
    erase_lines(*lines, [this](std::string_view line) {
        return line.starts_with(kAddress) && line.contains(kName) && line.ends_with(" - " + share);
    });
    if (auto made = make_folder(file.parent_path()); !made) return made;
    // The person may have given it another name while the device was there before.
    if (!lines->contains(text.substr(0, text.find(' ') + 1))) *lines += text + '\n';
    if (*lines == before) return {};
    return replace_file(file, *lines);
}

void NetworkLocation::Line::remove() {
    const std::lock_guard lock(bookmarks->changing_);
    // Also stops an add that gets the mutex only after this.
    is_wanted = false;
    const auto owned = bookmarks->owners_.find(text);
    if (owned == bookmarks->owners_.end() || owned->second != this) return;
    bookmarks->owners_.erase(owned);
    remove_lines(bookmarks->file_, [this](std::string_view line) { return line == text; });
}

}  // namespace pelisto::folders
