/*
 * Remembers, by program and folder, how many entries a program was told of and what it has added
 * or removed since, to tell which folders it would delete without knowing all that they hold.
 * list() begins or renews a record, which add(), remove() and read() then keep up to date. Before
 * a deletion emptied() names the doubtful folders, and refuse() notes that the program was warned,
 * so that the same deletion isn't doubted again until the folder is listed anew.
 */
#include "folders/known_entries.h"

#include <algorithm>
#include <chrono>

namespace pelisto::folders {
namespace {

constexpr std::size_t kMostFolders = 10'000;
constexpr Duration kLongestCopy = std::chrono::hours(1);     // of a file, before it is removed...
constexpr Duration kLongestWait = std::chrono::hours(24);    // ...and where it waits for its device
constexpr Duration kLongestPause = std::chrono::minutes(2);  // after it, before its folder is removed

// Those at this path and within it: they stand together, as maps order them.
auto within(auto& folders, const std::string& program, const DavPath& path) {
    // A path sorts right before those that it begins: from "a" on come "a", "a/b" and "a/c", and
    // "b" ends the range. The size is compared first, as std::equal would read past the end of a
    // shorter path.
    const auto first = folders.lower_bound(std::pair(program, path));
    const auto last = std::find_if(first, folders.end(), [&](const auto& each) {
        const DavPath& its_path = each.first.second;
        return each.first.first != program || its_path.size() < path.size() ||
               !std::equal(path.begin(), path.end(), its_path.begin());
    });
    return std::ranges::subrange(first, last);
}

}  // namespace

void KnownEntries::list(const std::string& program, const DavPath& folder, std::size_t entries,
                        bool has_windows) {
    // An existing record stays as it is here, so `left` and `first_list` go on telling of the
    // first list.
    Folder& known = folders_.try_emplace({program, folder}, Folder{.entries = entries}).first->second;
    const Duration age = async::MonoClock::now() - known.first_list;
    const bool may_be_emptied =
        age < (known.is_read ? kLongestWait : kLongestCopy) || removes(program, kLongestCopy);
    // Starting over also drops the refusals: the program has now seen what is there, and may be
    // warned again.
    if (!has_windows || !known.refused.empty() || !may_be_emptied) known = {.entries = entries};
    known.entries = entries;
    // If 5 were left and the list tells of 3, then 3 are left. A longer list doesn't raise the
    // number, since what has come since isn't of the first list.
    known.left = std::min(known.left, entries);
    known.age = ++lists_;
    if (folders_.size() <= kMostFolders) return;
    // One call adds one record at most, so removing the one listed longest ago is enough.
    folders_.erase(std::ranges::min_element(folders_, {}, [](const auto& each) { return each.second.age; }));
}

void KnownEntries::add(const std::string& program, const DavPath& entry) {
    forget(program, entry);
    Folder* folder = find_parent(program, entry);
    if (!folder) return;
    ++folder->entries;
    folder->added.insert(entry.back());
}

void KnownEntries::remove(const std::string& program, const DavPath& entry) {
    const async::Instant now = async::MonoClock::now();
    // No caller asks about removals older than this, so older ones may go.
    std::erase_if(latest_removals_, [now](const auto& each) { return now - each.second >= kLongestCopy; });
    latest_removals_[program] = now;
    forget(program, entry);
    Folder* folder = find_parent(program, entry);
    if (!folder) return;
    if (folder->entries > 0) --folder->entries;
    // What the program added itself wasn't in the list. After a list of 2 and one addition,
    // removing the added one leaves `left` at 2, and removing a listed one makes it 1.
    if (folder->added.erase(entry.back()) > 0) return;
    folder->is_emptied = true;
    if (folder->left > 0) --folder->left;
}

void KnownEntries::read(const std::string& program, const DavPath& file) {
    for (DavPath path = file; !path.empty();) {
        path.pop_back();
        const auto folder = folders_.find({program, path});
        if (folder != folders_.end()) folder->second.is_read = true;
    }
}

std::vector<std::pair<DavPath, std::size_t>> KnownEntries::emptied(const std::string& program,
                                                                   const DavPath& folder) const {
    const bool goes_on = removes(program, kLongestPause);
    std::vector<std::pair<DavPath, std::size_t>> found;
    for (const auto& [key, known] : within(folders_, program, folder)) {
        const bool is_emptied = goes_on && (known.is_emptied || (known.left == 0 && known.added.empty()));
        // After a list of 3 and three removals, a photo comes and another window lists it:
        // `entries` is 1, but 0 is told, as the window that empties the folder doesn't know of the
        // photo.
        const std::size_t entries = is_emptied && known.left == 0 ? 0 : known.entries;
        const bool may_seem_empty = is_emptied || entries == 0;
        if (may_seem_empty && !known.refused.contains(folder.size())) found.emplace_back(key.second, entries);
    }
    return found;
}

void KnownEntries::refuse(const std::string& program, const DavPath& folder) {
    // A length is enough to tell which folder above was refused, as a path has just one beginning
    // of that length. Refusing "a" notes 1 at "a/b", so deleting "a/b" itself, of length 2, is
    // still doubted.
    for (auto& [key, known] : within(folders_, program, folder)) known.refused.insert(folder.size());
}

bool KnownEntries::removes(const std::string& program, Duration longest_pause) const {
    const auto latest = latest_removals_.find(program);
    return latest != latest_removals_.end() && async::MonoClock::now() - latest->second < longest_pause;
}

KnownEntries::Folder* KnownEntries::find_parent(const std::string& program, const DavPath& entry) {
    const auto found = folders_.find({program, DavPath(entry.begin(), entry.end() - 1)});
    return found == folders_.end() ? nullptr : &found->second;
}

// What is there now is another thing.
void KnownEntries::forget(const std::string& program, const DavPath& path) {
    const auto old = within(folders_, program, path);
    folders_.erase(old.begin(), old.end());
}

}  // namespace pelisto::folders
