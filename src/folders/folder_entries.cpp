/*
 * Turns listings and changes of a remote folder into requests, and keeps the two apart within this
 * process. A change holds the turn of each folder it touches and waits until nobody reads there; a
 * reader holds the turn just long enough to be counted. Uploads are written as drafts under a name
 * of their own and then renamed into place. What became of a draft is settled through the shared
 * writer and folder state: listings hide those under way, and abandoned ones are discarded once
 * nobody reads their folder.
 */
#include "folders/folder_entries.h"

#include "async/select.h"
#include "base/number.h"
#include "folders/dav_path.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

namespace pelisto::folders {
namespace {

using async::Task;

constexpr std::uint32_t kEntriesAtOnce = 128;
// Limits the wait for a turn and the reading itself separately, so read_entries() can take up to
// twice as long.
constexpr Duration kLongestListing = std::chrono::minutes(2);
constexpr std::uint32_t kModeOfFolders = 0700;
constexpr std::size_t kMostLeftovers = 1024;

// An answer without attributes counts as a ProtocolError, so callers can use a success without
// checking for them.
Task<FolderResult<v1::FolderAttrs>> ask_attributes(RemoteFolder& folder, v1::FolderOpRequest request) {
    auto result = co_await folder.request(std::move(request));
    if (!result) co_return failure(result);
    if (!result->has_attrs()) co_return std::unexpected(v1::ProtocolError);
    co_return std::move(*result->mutable_attrs());
}

// Files that this device is storing lie beside their places as ".pelisto-NAME-4" until they are whole, or
// under what the storage there makes of that name: "_.pelisto-NAME-4". Gives the number.
std::optional<std::uint64_t> draft_number(const DavWriter& writer, std::string_view name) {
    // For a writer named "laptop", "_.pelisto-laptop-4" loses "_." and then "pelisto-laptop-",
    // which leaves "4". What follows the digits is ignored, as in "4.tmp".
    const std::string ours = "pelisto-" + writer.name + '-';
    // A name made up of these characters alone gives npos, which the minimum turns into the whole
    // length; remove_prefix() must not go beyond the end.
    name.remove_prefix(std::min(name.find_first_not_of("._-~"), name.size()));
    if (!name.starts_with(ours)) return std::nullopt;
    name.remove_prefix(ours.size());
    return read_number<std::uint64_t>(name.substr(0, name.find_first_not_of("0123456789")));
}

// Gives `take` each entry, until it wants no more, and then whether the device has told all that there are.
Task<FolderResult<bool>> read_pages(RemoteFolder& folder, std::string node, TakeEntry take) {
    bool is_all = true;
    v1::FolderOpRequest request;
    request.mutable_readdir()->set_node_id(std::move(node));
    request.mutable_readdir()->set_max_entries(kEntriesAtOnce);
    for (;;) {
        const auto page = co_await folder.request(request);
        if (!page) co_return std::unexpected(page.error());
        is_all = is_all && !page->invalid_names_hidden();
        for (const v1::FolderEntry& entry : page->entries()) {
            if (!entry.has_attrs()) co_return std::unexpected(v1::ProtocolError);
            // `take` ends the listing by returning false, which comes out as TooLarge whatever its
            // reason was.
            if (!take(entry)) co_return std::unexpected(v1::TooLarge);
        }
        if (!page->has_more()) co_return is_all;
        // An empty or repeated cursor would fetch the same page again without end. A longer circle
        // of cursors isn't noticed here, but both callers set a time limit.
        const bool goes_on =
            !page->next_cursor().empty() && page->next_cursor() != request.readdir().cursor();
        if (!goes_on) co_return std::unexpected(v1::ProtocolError);
        request.mutable_readdir()->set_cursor(page->next_cursor());
    }
}

// Somebody who reads a folder, also beside others.
class Reader {
public:
    Reader(RemoteFolder& folder, const DavSite& site, std::string node)
        : folder_(folder),
          site_(site),
          node_(std::move(node)) {
        ++site_.folders->being_read[node_].readers;
    }
    Reader(const Reader&) = delete;
    Reader& operator=(const Reader&) = delete;
    ~Reader() {
        DavFolders& folders = *site_.folders;
        const auto reading = folders.being_read.find(node_);
        // Of two readers the first to finish brings the count to 1 and leaves. The second brings
        // it to 0 and clears up for both, since a removal before that could shift the other's
        // pages.
        if (--reading->second.readers > 0) return;
        for (const std::string& name : reading->second.leftovers) {
            if (!site_.read_only) folder_.discard(node_, name);
        }
        // Erased before the waking, because those who wait in take_turn() look whether the node is
        // still in this map.
        folders.being_read.erase(reading);
        folders.changed.wake_all();
    }

    // The device may make up names without end, also within one.
    void add_leftover(const std::string& name) {
        auto& leftovers = site_.folders->being_read[node_].leftovers;
        // These names come from the device and go back to it in a discard, so unsuitable ones are
        // left out. Beyond the limit they stay for a later listing.
        if (leftovers.size() < kMostLeftovers && is_portable_name(name)) leftovers.insert(name);
    }

private:
    RemoteFolder& folder_;
    const DavSite& site_;
    const std::string node_;
};

// Until this is dropped, nobody else changes the folder and nobody reads it.
using Turn = async::KeyedMutex<std::string>::Guard;
// The lock comes first: new readers need it too, so just those already counted have to finish.
// Whoever calls this must not be reading the same folder, or it would wait for itself.
Task<Turn> take_turn(const DavSite& site, std::string node) {
    Turn turn = co_await site.folders->turns.lock(node);
    const auto is_free = [&] { return !site.folders->being_read.contains(node); };
    co_await async::Until(site.folders->changed, is_free, [] {});
    co_return turn;
}

// `nodes` and `request` are taken by value, since add_folder() and its like return this task and
// their own variables are gone when it runs. The set also merges equal nodes: a rename within one
// folder takes one turn instead of waiting for its own.
Task<FolderResult<void>> change(RemoteFolder& folder, const DavSite& site, std::set<std::string> nodes,
                                v1::FolderOpRequest request) {
    std::vector<Turn> turns;  // always in one order: two changes never wait for each other
    for (const std::string& node : nodes) turns.push_back(co_await take_turn(site, node));
    const auto changed = co_await folder.request(std::move(request));
    if (!changed) co_return std::unexpected(changed.error());
    co_return FolderResult<void>();
}

}  // namespace

bool is_folder(const v1::FolderAttrs& attributes) {
    return attributes.kind() == v1::FolderAttrs::Folder;
}

Task<FolderResult<v1::FolderAttrs>> get_attributes(RemoteFolder& folder, std::string node) {
    v1::FolderOpRequest request;
    request.mutable_getattr()->set_node_id(std::move(node));
    return ask_attributes(folder, std::move(request));
}

Task<FolderResult<v1::FolderAttrs>> look_up(RemoteFolder& folder, std::string parent, std::string name) {
    v1::FolderOpRequest request;
    request.mutable_lookup()->set_parent_node_id(std::move(parent));
    request.mutable_lookup()->set_name(std::move(name));
    return ask_attributes(folder, std::move(request));
}

Task<FolderResult<bool>> read_entries(RemoteFolder& folder, const DavSite& site, std::string node,
                                      TakeEntry take) {
    // Behind those who wait to change the folder: readers may come without end.
    auto turn = co_await async::with_timeout(kLongestListing, site.folders->turns.lock(node));
    if (!turn) co_return std::unexpected(v1::Timeout);
    // Counted before the turn is given back; in between, a change could otherwise begin. After
    // that other readers can join, while changes wait for the count.
    Reader reader(folder, site, node);
    turn.reset();
    bool is_all = true;
    const auto read = co_await async::with_timeout(
        kLongestListing, read_pages(folder, node, [&](const v1::FolderEntry& entry) {
            const auto draft = draft_number(*site.writer, entry.name());
            const bool is_under_way = draft && site.writer->drafts.contains(*draft);
            // A draft that this writer no longer knows is left from a broken upload. It is kept
            // from `take` and noted for removal, but doesn't make the listing incomplete, unlike a
            // draft under way.
            if (draft && !is_under_way) reader.add_leftover(entry.name());
            const bool is_hidden =
                is_under_way || !is_possible_name(entry.name());  // some clients would follow ".."
            is_all = is_all && !is_hidden;
            // Returning true for what is skipped goes on to the next entry; false would end the
            // listing as TooLarge.
            return draft || is_hidden || take(entry);
        }));
    if (!read) co_return std::unexpected(v1::Timeout);
    if (!*read) co_return *read;
    co_return is_all && **read;
}

Task<FolderResult<void>> add_folder(RemoteFolder& folder, const DavSite& site, const Place& place) {
    v1::FolderOpRequest creation;
    v1::FolderOpRequest::Create& create = *creation.mutable_create();
    create.set_parent_node_id(place.parent);
    create.set_name(place.name);
    create.set_directory(true);
    create.set_mode(kModeOfFolders);
    create.set_exclusive(true);
    return change(folder, site, {place.parent}, std::move(creation));
}

// `place` is held by reference across the waits, so it has to live until the task is done.
// Draft::create() passes its own member.
Task<FolderResult<RemoteFolder::OpenFile>> add_file(RemoteFolder& folder, const DavSite& site,
                                                    const Place& place, std::uint32_t mode) {
    const Turn turn = co_await take_turn(site, place.parent);
    co_return co_await folder.create(place.parent, place.name, mode);
}

Task<FolderResult<void>> remove_entry(RemoteFolder& folder, const DavSite& site, const Place& place,
                                      bool is_folder) {
    v1::FolderOpRequest removal;
    removal.mutable_remove()->set_parent_node_id(place.parent);
    removal.mutable_remove()->set_name(place.name);
    removal.mutable_remove()->set_directory(is_folder);
    return change(folder, site, {place.parent}, std::move(removal));
}

Task<FolderResult<void>> rename_entry(RemoteFolder& folder, const DavSite& site, const Place& from,
                                      const Place& to, bool replace) {
    v1::FolderOpRequest renaming;
    v1::FolderOpRequest::Rename& rename = *renaming.mutable_rename();
    rename.set_parent_node_id(from.parent);
    rename.set_name(from.name);
    rename.set_new_parent_node_id(to.parent);
    rename.set_new_name(to.name);
    rename.set_replace(replace);
    // Both folders change, one losing an entry and the other gaining it, so neither may be read
    // meanwhile.
    return change(folder, site, {from.parent, to.parent}, std::move(renaming));
}

// ---- Drafts ----

Draft::Draft(RemoteFolder& folder, const DavSite& site, std::string parent)
    : folder_(folder),
      site_(site),
      number_(++site.writer->last_draft),
      place_{std::move(parent), ""} {
    const bool is_known = site.folders->folder_of_drafts == place_.parent;
    // If this folder is known to turn the dot into "_.", draft 4 of "laptop" is asked for as
    // "_.pelisto-laptop-4" at once, otherwise as ".pelisto-laptop-4".
    place_.name = (is_known ? site.folders->beginning_of_drafts : ".") + "pelisto-" + site.writer->name +
                  '-' + std::to_string(number_);
    // Entered before the file exists, so that no listing can take it for a leftover.
    site.writer->drafts.insert(number_);
}

Draft::~Draft() {
    site_.writer->drafts.erase(number_);
    if (has_moved_) return;
    const auto reading = site_.folders->being_read.find(place_.parent);
    // A destructor can't wait for a turn. While somebody reads the folder, the name is handed to
    // the readers, and the last of them discards it.
    if (reading == site_.folders->being_read.end()) {
        folder_.discard(place_.parent, place_.name);
    } else {
        reading->second.leftovers.insert(place_.name);
    }
}

Task<FolderResult<RemoteFolder::OpenFile>> Draft::create(std::uint32_t mode) {
    auto file = co_await add_file(folder_, site_, place_, mode);
    // Asked once per folder, as long as no other folder takes its place in the memory. The turn of
    // add_file() has ended by now, so learn_name() can take it again.
    if (file && site_.folders->folder_of_drafts != place_.parent) {
        co_await learn_name(file->attributes.node_id());
    }
    co_return file;
}

Task<FolderResult<void>> Draft::move(const Place& to, bool replace) {
    const auto moved = co_await rename_entry(folder_, site_, place_, to, replace);
    // After a failed move this stays false, and the destructor removes the draft.
    has_moved_ = moved.has_value();
    co_return moved;
}

// Some devices change names that begin with a dot, and know the file only by what they have made of it.
Task<> Draft::learn_name(std::string node) {
    const auto found = co_await look_up(folder_, place_.parent, place_.name);
    bool is_known = found.has_value();
    if (!found && found.error() == v1::NotFound) {
        // Takes the lock without waiting for readers, since this just reads as well. Holding it
        // keeps changes made here from shifting the pages.
        const Turn turn = co_await site_.folders->turns.lock(place_.parent);
        co_await async::with_timeout(kLongestListing,
                                     read_pages(folder_, place_.parent, [&](const v1::FolderEntry& entry) {
                                         // The node id tells the file whatever its name has
                                         // become. Returning false on a match ends the search; the
                                         // TooLarge that results is ignored.
                                         is_known = entry.attrs().node_id() == node;
                                         if (is_known) place_.name = entry.name();
                                         return !is_known;
                                     }));
    }
    // "_.pelisto-laptop-4" gives 2, and so the beginning "_.". If the device has changed more than
    // the beginning, nothing is remembered, but place_ already has the new name for move().
    const std::size_t rest = place_.name.find("pelisto-");
    if (!is_known || rest == std::string::npos) co_return;
    site_.folders->folder_of_drafts = place_.parent;
    site_.folders->beginning_of_drafts = place_.name.substr(0, rest);
}

}  // namespace pelisto::folders
