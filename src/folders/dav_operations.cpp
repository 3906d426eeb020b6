/*
 * Carries out WebDAV requests on a folder of another device. operate() picks a function by the
 * method; these turn paths into node ids, work through RemoteFolder and answer with a DavReply or
 * an error. PUT and COPY share store(), which fills a draft and then moves it into place. PUT,
 * MOVE and COPY hold a turn for their target path until they are done, so that no other request
 * here changes it between look and write. What each program has listed, read, added or removed is
 * noted in `known`, on which the check before removing a folder relies.
 */
#include "folders/dav_operations.h"

#include "async/select.h"
#include "base/number.h"
#include "folders/dav_listing.h"
#include "folders/file_managers.h"
#include "folders/folder_entries.h"
#include "proto/stream_header.h"

#include <algorithm>
#include <chrono>
#include <limits>
#include <span>

namespace pelisto::folders {
namespace {

using async::Task;
using Names = std::span<const std::string>;

constexpr Duration kLongestSilence = std::chrono::minutes(2);  // of a client that stores a file
constexpr std::size_t kLargestListing = 4 << 20;
constexpr std::uint32_t kModeOfFiles = 0600;
constexpr std::uint32_t kPermissions = 0777;
constexpr std::uint32_t kMayWrite = 0222;
constexpr std::string_view kAllow = "Allow: OPTIONS, PROPFIND, GET, HEAD, PUT, MKCOL, DELETE, MOVE\r\n";

// ---- Finding things ----

// The folders that a request has come by, each by its parent and its name. Nothing is asked for twice where
// it is about two things, as when one gets another name.
using Way = std::map<std::pair<std::string, std::string>, std::string>;

// Walks down from the root, one name at a time; an empty path gives the root itself. When a/b/x is
// moved to a/b/y, the second walk finds a and b in `way` and asks the device nothing.
Task<FolderResult<std::string>> find_node(RemoteFolder& folder, Names path, Way& way) {
    std::string node = folder.root();
    for (const std::string& name : path) {
        // An empty id means that it hasn't been looked up yet. A failure leaves it empty, so the
        // next walk asks again. The reference stays good during the wait, as a std::map doesn't
        // move its elements.
        std::string& next = way[{node, name}];
        if (next.empty()) {
            const auto found = co_await look_up(folder, node, name);
            if (!found) co_return std::unexpected(found.error());
            next = found->node_id();
        }
        node = next;
    }
    co_return node;
}

// Resolves only the folders above. The last name need not exist, so this serves for things that
// are yet to be made, too.
Task<FolderResult<Place>> find_place(RemoteFolder& folder, const DavPath& path, Way& way) {
    if (path.empty()) co_return std::unexpected(v1::AccessDenied);  // the top folder stays as it is
    auto parent = co_await find_node(folder, Names(path).first(path.size() - 1), way);
    if (!parent) co_return failure(parent);
    co_return Place{*std::move(parent), path.back()};
}

Task<FolderResult<v1::FolderAttrs>> find(RemoteFolder& folder, const DavPath& path, Way& way) {
    if (path.empty()) co_return co_await get_attributes(folder, folder.root());
    auto place = co_await find_place(folder, path, way);
    if (!place) co_return failure(place);
    // The last name isn't kept in `way`: its attributes are asked for each time.
    co_return co_await look_up(folder, std::move(place->parent), std::move(place->name));
}

// Some folders say no, and take files all the same.
bool seems_writable(const v1::FolderAttrs& attributes) {
    const std::uint32_t mode = attributes.mode();  // 0 where the device knows none
    // One write bit is enough, whoever it is for: 0644 leaves 0200 and passes, 0444 leaves
    // nothing.
    return !attributes.read_only() && (mode == 0 || (mode & kMayWrite) != 0);
}

// ---- Reading ----

Task<FolderResult<DavReply>> list(RemoteFolder& folder, const DavSite& site, const DavRequest& request,
                                  async::LineStream& client) {
    const std::string* depth = request.header("depth");
    // A depth such as "infinity" is refused. Without the header, only the thing itself is told,
    // not what is in it.
    if (depth && *depth != "0" && *depth != "1") co_return std::unexpected(v1::UnsupportedOp);
    const auto node = co_await find(folder, request.path);
    if (!node) co_return std::unexpected(node.error());

    const std::string address = dav_address(site.token, request.path);
    DavListing listing;
    listing.add(address, request.path.empty() ? "Pelisto" : request.path.back(), *node,
                version_for_davfs(request, *node));
    if (depth && *depth == "1" && is_folder(*node)) {
        std::size_t entries = 0;
        const auto add = [&](const v1::FolderEntry& entry) {
            ++entries;
            listing.add(address + '/' + encode_name(entry.name()), entry.name(), entry.attrs(),
                        version_for_davfs(request, entry.attrs()));
            // Checked after the entry has been added, so the document can pass the limit by one
            // entry.
            return listing.size() <= kLargestListing;
        };
        // Nobody can change the folder meanwhile, which is not worth it for a client that has gone.
        const auto first =
            co_await async::select(read_entries(folder, site, node->node_id(), add), client.ended());
        const auto* listed = std::get_if<0>(&first);
        if (!listed) co_return std::unexpected(v1::Cancelled);
        if (!*listed) co_return std::unexpected(listed->error());
        // Comes after the checks, so a listing that failed or was broken off doesn't count as seen
        // by the program.
        site.folders->known.list(request.program(), request.path, entries, has_windows(request));
    }
    co_return DavReply{.status = "207 Multi-Status",
                       .headers = "Content-Type: application/xml; charset=utf-8\r\n",
                       .body = std::move(listing).finish()};
}

struct Piece {
    std::uint64_t first = 0;
    std::uint64_t last = 0;
};

// "bytes=100-199" or "bytes=100-", as players ask who jump to another place. Whoever asks in another way gets
// the whole file.
std::optional<Piece> asked_piece(const DavRequest& request) {
    const std::string* range = request.header("range");
    // The condition in if-range isn't looked at. The whole file is a right answer whether it holds
    // or not.
    if (!range || !range->starts_with("bytes=") || request.header("if-range")) return std::nullopt;
    const std::string_view bytes = std::string_view(*range).substr(6);
    const std::size_t dash = bytes.find('-');
    if (dash == std::string_view::npos) return std::nullopt;
    const auto first = read_number<std::uint64_t>(bytes.substr(0, dash));
    // Stands for "up to the end" until cut_to() knows the size of the file.
    std::optional last = std::numeric_limits<std::uint64_t>::max();
    if (dash + 1 < bytes.size()) last = read_number<std::uint64_t>(bytes.substr(dash + 1));
    // "bytes=200-100" ends before it begins, so it gets the whole file as well.
    if (!first || !last || *last < *first) return std::nullopt;
    return Piece{*first, *last};
}

void cut_to(DavReply& reply, Piece piece) {
    // Made first, because file_size becomes that of the piece further down.
    const std::string whole = '/' + std::to_string(reply.file_size) + "\r\n";
    // The new reply also drops the opened file. In an empty file every piece starts behind the
    // end.
    if (piece.first >= reply.file_size) {
        reply = {.status = "416 Range Not Satisfiable", .headers = "Content-Range: bytes *" + whole};
        return;
    }
    // Has to come before the size is reckoned, as adding 1 to the largest number would give 0. For
    // a file of 1000 bytes, "bytes=900-" becomes 900 to 999, which is 100 bytes.
    piece.last = std::min(piece.last, reply.file_size - 1);
    reply.status = "206 Partial Content";
    reply.headers +=
        "Content-Range: bytes " + std::to_string(piece.first) + '-' + std::to_string(piece.last) + whole;
    reply.file_start = piece.first;
    reply.file_size = piece.last - piece.first + 1;
}

// Whether a file could be stored where there is none.
Task<bool> can_have_new(RemoteFolder& folder, const DavSite& site, const DavPath& path, Way& way) {
    if (site.read_only || path.empty() || !is_portable_name(path.back())) co_return false;
    const auto place = co_await find_place(folder, path, way);
    // A missing parent counts as yes, so that get() goes on to say NotFound. Other failures count
    // as no.
    if (!place) co_return place.error() == v1::NotFound;
    const auto parent = co_await get_attributes(folder, place->parent);
    if (!parent) co_return false;
    if (seems_writable(*parent)) co_return true;
    // The attributes say no, but that isn't certain, so a draft is tried. It is never moved to a
    // place of its own.
    Draft draft(folder, site, place->parent);
    const auto file = co_await draft.create(kModeOfFiles);
    co_return file.has_value();
}

Task<FolderResult<DavReply>> get(RemoteFolder& folder, const DavSite& site, const DavRequest& request) {
    Way way;
    const auto node = co_await find(folder, request.path, way);
    if (!node && node.error() == v1::NotFound &&
        takes_missing_for_stored(request.method, request.program())) {
        // Such a program hears NotFound only where a file could be stored. Elsewhere the request
        // is broken off, so that it doesn't take the name for one it can use.
        const bool fits = co_await can_have_new(folder, site, request.path, way);
        if (!fits) co_return std::unexpected(v1::Cancelled);
    }
    if (!node) co_return std::unexpected(node.error());
    if (is_folder(*node)) co_return std::unexpected(v1::IsADirectory);
    DavReply reply{.status = "200 OK",
                   .headers = "Content-Type: application/octet-stream\r\n",
                   .file_size = node->size()};
    tell_version_to_davfs(request, *node, reply);
    // HEAD needs only the attributes, and a status other than 200 needs no contents, so nothing is
    // opened for them.
    if (request.method == "HEAD" || reply.status != "200 OK") co_return reply;

    auto file = co_await folder.open(node->node_id(), v1::FolderOpenRequest::Read);
    if (!file) co_return failure(file);
    site.folders->known.read(request.program(), request.path);
    reply.file = std::move(file->contents);
    // The file may have changed since it was looked up, so the size is that of the file now open.
    reply.file_size = file->attributes.size();
    if (const auto piece = asked_piece(request)) cut_to(reply, *piece);
    // Comes after cut_to(), which may have put a reply without a file in place of this one.
    if (reply.file && takes_any_end_for_whole(request)) reply.lasting = {request.path, *node};
    pack_for_gvfs(request, reply);
    explain_end_to_gvfs(request, reply);
    co_return reply;
}

// ---- Changing ----

DavReply not_allowed() {
    return {.status = "405 Method Not Allowed", .headers = std::string(kAllow)};
}

// GVfs says so of files that it stores, too.
bool may_replace(const DavRequest& request) {
    const std::string* overwrite = request.header("overwrite");
    // Without the header a client agrees to replace, as WebDAV has it.
    return !overwrite || *overwrite == "T";
}

// Where a file is to be stored, and what is there now. Nobody else stores one there meanwhile.
struct Target {
    // The turn ends with the Target, so whoever gets one has to keep it until the work is done.
    DavTurns::Guard turn;
    Place place;
    DavPath path;
    std::optional<v1::FolderAttrs> old{};
};

// Of a request that has put something there, of which its program knows from now on.
DavReply success(const DavSite& site, const DavRequest& request, const Target& target) {
    // What was there before is known already or not, and the number of entries is the same, so
    // nothing is noted.
    if (target.old) return {.status = "204 No Content"};
    site.folders->known.add(request.program(), target.path);
    return {.status = "201 Created"};
}

Task<FolderResult<Target>> find_target(RemoteFolder& folder, DavTurns& turns, const DavPath& path, Way& way) {
    // The turn comes before the look. The other way round, another request could store a file
    // after this one had found the place free.
    auto turn = co_await async::with_timeout(kLongestSilence, turns.lock(path));
    if (!turn) co_return std::unexpected(v1::Busy);
    auto place = co_await find_place(folder, path, way);
    if (!place) co_return failure(place);
    auto old = co_await look_up(folder, place->parent, place->name);
    // NotFound is a good answer here: the place is free.
    if (!old && old.error() != v1::NotFound) co_return failure(old);
    // Only new names have to be portable. A file that has an odd name already can still be
    // replaced.
    if (!old && !is_portable_name(place->name)) co_return std::unexpected(v1::InvalidName);
    Target target{*std::move(turn), *std::move(place), path};
    if (old) target.old = *std::move(old);
    co_return target;
}

// A client may wait to hear that its file can be stored, before it sends it.
Task<FolderResult<Bytes>> read_body(async::LineStream& client, bool asks_first, std::size_t size) {
    if (asks_first) {
        const bool told = co_await client.write("HTTP/1.1 100 Continue\r\n\r\n");
        if (!told) co_return std::unexpected(v1::Cancelled);
    }
    Bytes bytes(size);
    for (std::size_t filled = 0; filled < size;) {
        // The limit is for each read, not for the whole file, so a slow client is fine as long as
        // something comes.
        const auto count =
            co_await async::with_timeout(kLongestSilence, client.read_some(std::span(bytes).subspan(filled)));
        // Silence, an early end and a broken connection all end the upload, so half a file never
        // passes for a whole one.
        if (!count || *count <= 0) co_return std::unexpected(v1::Cancelled);
        filled += static_cast<std::size_t>(*count);
    }
    co_return bytes;
}

// Takes the contents piece by piece from what `read` gives for an offset and a size.
template <class Read>
Task<FolderResult<void>> fill(RemoteFolder& folder, FolderResult<RemoteFolder::OpenFile> file,
                              std::uint64_t size, Read read) {
    // Takes the result of opening as it is, so that callers can hand over a failure and get it
    // back.
    if (!file) co_return std::unexpected(file.error());
    for (std::uint64_t offset = 0; offset < size;) {
        const auto piece =
            co_await read(offset, std::min<std::uint64_t>(proto::kLargestPayload, size - offset));
        if (!piece) co_return std::unexpected(piece.error());
        if (piece->empty()) co_return std::unexpected(v1::Conflict);  // it has become shorter meanwhile
        const auto written = co_await file->contents->write(offset, *piece);
        if (!written) co_return std::unexpected(written.error());
        // Goes on by what has come, which may be less than was asked for.
        offset += piece->size();
    }

    // A device may report a failed write only when it has to flush, so this is waited for before
    // the file counts as stored.
    v1::FolderOpRequest flush;
    flush.mutable_fsync()->set_handle_id(file->handle);
    const auto flushed = co_await folder.request(std::move(flush));
    if (!flushed) co_return std::unexpected(flushed.error());
    co_return FolderResult<void>();
}

// Whether the device never does such a thing there.
bool is_refusal(v1::FolderError error) {
    switch (error) {
        case v1::Unsupported:
        case v1::UnsupportedOp:
        case v1::PermissionDenied:
        case v1::AccessDenied:
        case v1::ReadOnly:
        // A device that won't replace a file when moving may say this. store() then writes over
        // the old one.
        case v1::Exists:
        case v1::InvalidName:
        case v1::NameTooLong: return true;
        // Others, such as Offline, may pass. They are no reason to put the old file at risk.
        default: return false;
    }
}

Task<FolderResult<RemoteFolder::OpenFile>> open_target(RemoteFolder& folder, const DavSite& site,
                                                       const Target& target) {
    if (!target.old) return add_file(folder, site, target.place, kModeOfFiles);
    return folder.open(target.old->node_id(), v1::FolderOpenRequest::Write);
}

// Whatever fails on the way, the old file stays. Only where the device refuses our name or to move the new
// file there, it is written over.
template <class Read>
Task<FolderResult<void>> store(RemoteFolder& folder, const DavSite& site, const Target& target,
                               std::uint64_t size, Read read) {
    std::uint32_t mode = kModeOfFiles;
    if (target.old) {
        if (is_folder(*target.old)) co_return std::unexpected(v1::IsADirectory);
        // Keeps the permissions of the old file and leaves out the bits for its type: 0100644
        // becomes 0644.
        if (target.old->mode() != 0) mode = target.old->mode() & kPermissions;
        if (!seems_writable(*target.old)) co_return std::unexpected(v1::ReadOnly);
    }

    Draft draft(folder, site, target.place.parent);
    auto file = co_await draft.create(mode);
    // Nothing has been read from the client yet, so the whole body can still go straight into the
    // target. Other failures are passed on by fill() below.
    if (!file && is_refusal(file.error())) {
        file = co_await open_target(folder, site, target);
        co_return co_await fill(folder, std::move(file), size, std::move(read));
    }
    // Has to be taken now, as the file is moved away in the next step.
    const std::string node = file ? file->attributes.node_id() : "";
    const auto filled = co_await fill(folder, std::move(file), size, std::move(read));
    if (!filled) co_return filled;
    const auto moved = co_await draft.move(target.place, target.old.has_value());
    // Ends here if the move worked or failed in a way that may pass. NotFound goes on, since the
    // draft may still be open to reading by its id.
    if (moved || !(is_refusal(moved.error()) || moved.error() == v1::NotFound)) co_return moved;

    // The client has sent its body and can't be asked for it again, so the second writing reads
    // from the filled draft.
    const auto whole = co_await folder.open(node, v1::FolderOpenRequest::Read);
    if (!whole) co_return std::unexpected(whole.error());
    file = co_await open_target(folder, site, target);
    co_return co_await fill(folder, std::move(file), size, [&whole](std::uint64_t offset, std::size_t most) {
        return whole->contents->read(offset, most);
    });
}

Task<FolderResult<DavReply>> put(RemoteFolder& folder, const DavSite& site, DavTurns& turns,
                                 const DavRequest& request, async::LineStream& client) {
    Way way;
    const auto target = co_await find_target(folder, turns, request.path, way);
    if (!target) co_return std::unexpected(target.error());
    // Decided before the body is read, so a client that waits for "100 Continue" hears the refusal
    // without sending its file.
    if (target->old && (!may_replace(request) || replaces_unseen(request, *target->old))) {
        co_return DavReply{.status = "412 Precondition Failed"};
    }
    const bool asks_first = request.header("expect") != nullptr;
    const auto stored = co_await store(folder, site, *target, request.content_length,
                                       [&client, asks_first](std::uint64_t offset, std::size_t size) {
                                           // Only the first piece asks the client to go on. An
                                           // empty file is never read, so the final answer comes
                                           // straight away.
                                           return read_body(client, asks_first && offset == 0, size);
                                       });
    if (!stored) co_return std::unexpected(stored.error());
    co_return success(site, request, *target);
}

Task<FolderResult<DavReply>> make_folder(RemoteFolder& folder, const DavSite& site,
                                         const DavRequest& request) {
    Way way;
    const auto place = co_await find_place(folder, request.path, way);
    if (!place) co_return std::unexpected(place.error() == v1::NotFound ? no_parent(request) : place.error());
    if (!is_portable_name(place->name)) co_return std::unexpected(v1::InvalidName);
    if (request.content_length > 0) co_return std::unexpected(v1::UnsupportedOp);
    const auto created = co_await add_folder(folder, site, *place);
    // WebDAV wants this status where the name is already taken.
    if (!created && created.error() == v1::Exists) co_return not_allowed();
    if (!created) co_return std::unexpected(created.error());
    site.folders->known.add(request.program(), request.path);
    co_return DavReply{.status = "201 Created"};
}

// Fails where there is something that nobody has seen.
Task<FolderResult<std::size_t>> count_entries(RemoteFolder& folder, const DavSite& site,
                                              const std::string& node) {
    std::size_t count = 0;
    // The callback is true for every entry, so the reading isn't stopped early.
    const auto read =
        co_await read_entries(folder, site, node, [&](const v1::FolderEntry&) { return ++count > 0; });
    if (!read) co_return std::unexpected(read.error());
    // False means that some entries weren't shown. The count would be too low to rely on.
    if (!*read) co_return std::unexpected(v1::Conflict);
    co_return count;
}

// Some devices remove a folder with all that is in it. Nobody wants that who hasn't seen what there is.
Task<FolderResult<void>> check_removal(RemoteFolder& folder, const DavSite& site, const DavRequest& request,
                                       const std::string& node) {
    KnownEntries& known = site.folders->known;
    const auto emptied = known.emptied(request.program(), request.path);  // before anything that takes time
    // Only whether it could be counted matters here; the number itself isn't compared with
    // anything.
    const auto seen = co_await count_entries(folder, site, node);
    if (!seen) co_return std::unexpected(seen.error());
    for (const auto& [path, entries] : emptied) {
        const auto inner = co_await find(folder, path);
        // A folder that is gone holds nothing that could be lost. NotADirectory comes where one of
        // the folders above it is no longer a folder.
        const bool has_gone = !inner && (inner.error() == v1::NotFound || inner.error() == v1::NotADirectory);
        if (!inner && !has_gone) co_return std::unexpected(inner.error());
        if (has_gone || !is_folder(*inner)) continue;
        const auto left = co_await count_entries(folder, site, inner->node_id());
        if (!left && left.error() != v1::Conflict) co_return std::unexpected(left.error());
        // Compares with what the program left there: where 2 entries are accounted for, 2 or fewer
        // are fine, while a third is something new and stops the removal. Entries that weren't
        // shown stop it too.
        if (left && *left <= entries) continue;
        known.refuse(request.program(), request.path);
        co_return std::unexpected(v1::NotEmpty);
    }
    co_return FolderResult<void>();
}

Task<FolderResult<DavReply>> remove(RemoteFolder& folder, const DavSite& site, const DavRequest& request) {
    Way way;
    const auto place = co_await find_place(folder, request.path, way);
    if (!place) co_return std::unexpected(place.error());
    const auto node = co_await look_up(folder, place->parent, place->name);
    // It is gone, whoever removed it, so the program's entries are brought up to date before the
    // failure is told.
    if (!node && node.error() == v1::NotFound) site.folders->known.remove(request.program(), request.path);
    if (!node) co_return std::unexpected(node.error());
    if (is_folder(*node)) {
        const auto may_go = co_await check_removal(folder, site, request, node->node_id());
        if (!may_go) co_return std::unexpected(may_go.error());
    }

    const auto removed = co_await remove_entry(folder, site, *place, is_folder(*node));
    if (!removed) co_return std::unexpected(removed.error());
    // Only after the device has agreed, or a failed removal would make the folder seem emptier
    // than it is.
    site.folders->known.remove(request.program(), request.path);
    co_return DavReply{.status = "204 No Content"};
}

// Fails where it lies in another folder than the one served here.
Task<FolderResult<Target>> find_destination(RemoteFolder& folder, const DavSite& site, DavTurns& turns,
                                            const DavRequest& request, Way& way) {
    const std::string* address = request.header("destination");
    if (!address) co_return std::unexpected(v1::InvalidName);
    std::string_view target = *address;
    for (const std::string_view scheme : {"http://", "webdav://"}) {  // the latter as KIO 6 has it
        const std::string here = std::string(scheme) + site.host;
        if (target.starts_with(here)) target.remove_prefix(here.size());
    }
    const auto path = parse_dav_path(target, site.token);
    if (!path) co_return std::unexpected(v1::AccessDenied);
    co_return co_await find_target(folder, turns, *path, way);
}

// Where storage takes capital letters for small ones, "photos" is in the way of itself when it is to become
// "Photos". Nothing is replaced then: a device that removes first what is in the way would remove all.
Task<FolderResult<bool>> is_itself(RemoteFolder& folder, const Place& from, const Target& to) {
    // With a free target nothing can be in the way, and a missing source is left for the renaming
    // to report.
    if (!to.old) co_return false;
    const auto node = co_await look_up(folder, from.parent, from.name);
    if (!node) co_return std::unexpected(node.error());
    co_return node->node_id() == to.old->node_id();
}

// Some devices replace a folder with all that is in it.
Task<FolderResult<bool>> has_entries(RemoteFolder& folder, const DavSite& site, const std::string& node) {
    bool is_empty = true;
    const auto read =
        co_await read_entries(folder, site, node, [&](const v1::FolderEntry&) { return is_empty = false; });
    // Comes before the result of the reading, because the callback itself stops that at the first
    // entry.
    if (!is_empty) co_return true;
    if (!read) co_return std::unexpected(read.error());
    // Entries that weren't shown count too, so the folder is taken for full.
    co_return !*read;
}

Task<FolderResult<DavReply>> move(RemoteFolder& folder, const DavSite& site, DavTurns& turns,
                                  const DavRequest& request) {
    Way way;
    const auto from = co_await find_place(folder, request.path, way);
    if (!from) co_return std::unexpected(from.error());
    const auto to = co_await find_destination(folder, site, turns, request, way);
    if (!to) co_return std::unexpected(to.error());

    const auto stays = co_await is_itself(folder, *from, *to);
    if (!stays) co_return std::unexpected(stays.error());
    // A file may be replaced if the client agrees, a folder only if it is empty as well.
    if (to->old && !*stays) {
        if (!may_replace(request)) co_return DavReply{.status = "412 Precondition Failed"};
        if (is_folder(*to->old)) {
            const auto is_full = co_await has_entries(folder, site, to->old->node_id());
            if (!is_full) co_return std::unexpected(is_full.error());
            if (*is_full) co_return std::unexpected(v1::NotEmpty);
        }
    }

    const auto renamed =
        co_await rename_entry(folder, site, *from, to->place, !*stays && may_replace(request));
    if (!renamed) co_return std::unexpected(renamed.error());
    // Its folder has as many entries as before.
    if (!to->old && from->parent == to->place.parent) co_return DavReply{.status = "201 Created"};
    // After a change of capitals the old path still leads to the same thing, so it isn't taken
    // off.
    if (!*stays) site.folders->known.remove(request.program(), request.path);
    co_return success(site, request, *to);
}

// One file. Most clients copy by reading and writing, but file managers of GNOME know no other way than this
// within one server. They go through folders by themselves.
Task<FolderResult<DavReply>> copy(RemoteFolder& folder, const DavSite& site, DavTurns& turns,
                                  const DavRequest& request) {
    Way way;
    const auto from = co_await find(folder, request.path, way);
    if (!from) co_return std::unexpected(from.error());
    if (is_folder(*from)) co_return std::unexpected(v1::UnsupportedOp);
    const auto to = co_await find_destination(folder, site, turns, request, way);
    if (!to) co_return std::unexpected(to.error());
    if (to->old && !may_replace(request)) co_return DavReply{.status = "412 Precondition Failed"};
    // Where the device refuses drafts, store() would write over the very file that it is reading
    // from.
    if (to->old && to->old->node_id() == from->node_id()) co_return std::unexpected(v1::AccessDenied);

    const auto file = co_await folder.open(from->node_id(), v1::FolderOpenRequest::Read);
    if (!file) co_return std::unexpected(file.error());
    // The size is that of the opened file. If it gets shorter during the copy, fill() ends with
    // Conflict.
    const auto stored = co_await store(
        folder, site, *to, file->attributes.size(),
        [&file](std::uint64_t offset, std::size_t size) { return file->contents->read(offset, size); });
    if (!stored) co_return std::unexpected(stored.error());
    co_return success(site, request, *to);
}

// operate() is no coroutine and has to return a task, so a reply that is ready gets wrapped in
// one.
Task<FolderResult<DavReply>> reply_with(DavReply reply) {
    co_return reply;
}

}  // namespace

Task<FolderResult<v1::FolderAttrs>> find(RemoteFolder& folder, const DavPath& path) {
    // Starts empty for each call, so no folder id outlasts the request that it was found for.
    Way way;
    co_return co_await find(folder, path, way);
}

DavReply dav_abilities() {
    // Class 1 is WebDAV without locks.
    return {.status = "200 OK", .headers = "DAV: 1\r\n" + std::string(kAllow)};
}

// Hands its references on to the task it returns, so folder, site, turns, request and client have
// to live until that is done.
Task<FolderResult<DavReply>> operate(RemoteFolder& folder, const DavSite& site, DavTurns& turns,
                                     const DavRequest& request, async::LineStream& client) {
    const std::string_view method = request.method;
    if (method == "PROPFIND") return list(folder, site, request, client);
    if (method == "GET" || method == "HEAD") return get(folder, site, request);
    if (method == "PUT") return put(folder, site, turns, request, client);
    if (method == "MKCOL") return make_folder(folder, site, request);
    if (method == "DELETE") return remove(folder, site, request);
    if (method == "MOVE") return move(folder, site, turns, request);
    if (method == "COPY") return copy(folder, site, turns, request);
    return reply_with(not_allowed());
}

}  // namespace pelisto::folders
