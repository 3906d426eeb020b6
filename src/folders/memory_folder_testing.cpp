/*
 * Holds a whole tree in one map, from the identifier of a node to the node, which names its
 * parent; folders are the nodes without text. There are two ways in: request() carries out an
 * operation by carry_out(), while open() and create() give a file object directly. Both work on
 * the same `nodes` and `open_files`, and both ask for trouble before they do anything. Lists come
 * in the order of the identifiers, not of the names.
 */
#include "folders/memory_folder_testing.h"

#include "async/select.h"
#include "base/random.h"

#include <algorithm>

namespace pelisto::folders::testing {

using async::Task;

namespace {

// Asks for the text anew on each read and write, and keeps no pointer to it: between two calls the
// node may have gone, or trouble may have begun. It reaches into the MemoryFolder that made it,
// which must outlive it.
class MemoryFile final : public RemoteFile {
public:
    using Find = std::function<FolderResult<std::string*>()>;
    MemoryFile(Find text, std::function<void()> closed)
        : text_(std::move(text)),
          closed_(std::move(closed)) {}
    // A copy would report the same file closed twice.
    MemoryFile(const MemoryFile&) = delete;
    MemoryFile& operator=(const MemoryFile&) = delete;
    ~MemoryFile() override { closed_(); }

    Task<FolderResult<Bytes>> read(std::uint64_t offset, std::size_t most) override {
        auto text = text_();
        if (!text) co_return failure(text);
        // The offset is held to the size, since substr throws beyond it. Of 5 bytes, a read at 9
        // gives none, and one of 10 at 3 gives 2.
        const auto rest = std::string_view(**text).substr(std::min(offset, (*text)->size()), most);
        co_return Bytes(rest.begin(), rest.end());
    }
    Task<FolderResult<void>> write(std::uint64_t offset, ByteView bytes) override {
        auto text = text_();
        if (!text) co_return failure(text);
        // A write beyond the end fills the gap with zeros: 2 bytes at 5 in a text of 3 make it 7
        // long. One within the text leaves the rest of it as it was.
        if ((*text)->size() < offset + bytes.size()) (*text)->resize(offset + bytes.size());
        std::ranges::copy(bytes, (*text)->begin() + static_cast<std::ptrdiff_t>(offset));
        co_return FolderResult<void>();
    }

private:
    Find text_;
    std::function<void()> closed_;
};

}  // namespace

MemoryFolder::MemoryFolder() {
    // The top folder needs a node like the others, as attributes() looks it up there.
    nodes[root_] = {};
}

std::string MemoryFolder::new_id() const {
    return request_id().value();
}

std::string MemoryFolder::stored_name(std::string name) const {
    // Names are changed as they are stored, but searched for as they are given: what was made as
    // ".a" is then found as "_.a" and not as ".a".
    if (changes_hidden_names && name.starts_with('.')) name.insert(0, 1, '_');
    return name;
}

std::string MemoryFolder::make(std::string parent, std::string name, std::optional<std::string> text,
                               std::uint32_t mode) {
    // Doesn't look for a namesake: whoever must not have two of them asks child() first.
    const std::string id = new_id();
    nodes[id] = {std::move(parent), stored_name(std::move(name)), std::move(text), mode};
    return id;
}

std::string MemoryFolder::child(std::string_view parent, std::string_view name) const {
    const auto found = std::ranges::find_if(
        nodes, [&](const auto& entry) { return entry.second.parent == parent && entry.second.name == name; });
    return found == nodes.end() ? "" : found->first;
}

void MemoryFolder::add(std::string_view folder, std::string name, std::string_view text) {
    // The folder is looked for, and made, right below the top one. Its name is taken as a whole,
    // so it can't be a path of several folders.
    std::string parent = folder.empty() ? root_ : child(root_, folder);
    if (parent.empty()) parent = make(root_, std::string(folder), std::nullopt);
    make(std::move(parent), std::move(name), std::string(text));
}

std::optional<std::string> MemoryFolder::text(std::string_view name) const {
    const auto found =
        std::ranges::find_if(nodes, [&](const auto& entry) { return entry.second.name == name; });
    // A folder of that name gives nothing, just as a missing file does. Among namesakes the one
    // with the lowest identifier counts.
    return found == nodes.end() ? std::nullopt : found->second.text;
}

v1::FolderAttrs MemoryFolder::attributes(const std::string& node) const {
    // The node has to exist, since at() throws otherwise.
    const auto& text = nodes.at(node).text;
    v1::FolderAttrs attributes;
    attributes.set_node_id(node);
    attributes.set_kind(text ? v1::FolderAttrs::File : v1::FolderAttrs::Folder);
    attributes.set_size(text ? text->size() : 0);
    attributes.set_modified_ms(1'700'000'000'000);
    attributes.set_created_ms(1'500);
    attributes.set_mode(nodes.at(node).mode);
    return attributes;
}

// The cursor counts the entries that were told.
void MemoryFolder::list(const v1::FolderOpRequest::Readdir& page, v1::FolderOpResult& result) const {
    const int told = page.cursor().empty() ? 0 : std::stoi(page.cursor());
    const int end = told + static_cast<int>(page.max_entries());
    int count = 0;
    for (const auto& [id, node] : nodes) {
        // The count goes up for children of this folder alone, as the first condition cuts the
        // second short.
        if (node.parent != page.node_id() || count++ < told) continue;
        // With 5 children, pages of 2 and the cursor "2", `end` is 4: the third and fourth are
        // told, and the cursor becomes "4". The fifth makes the count 5, which only says that
        // there is more.
        result.set_has_more(count > end);
        if (result.has_more()) return;
        v1::FolderEntry& entry = *result.add_entries();
        entry.set_name(node.name);
        *entry.mutable_attrs() = attributes(id);
        result.set_next_cursor(std::to_string(count));
    }
}

v1::FolderError MemoryFolder::remove(const std::string& node) {
    const auto is_inside = [&node](const auto& entry) { return entry.second.parent == node; };
    // Searched from the start after each removal, as the call below erases nodes from the very map
    // that is walked here.
    for (auto child = std::ranges::find_if(nodes, is_inside); child != nodes.end();
         child = std::ranges::find_if(nodes, is_inside)) {
        if (!removes_contents) return v1::NotEmpty;
        // A copy of the key, since the call erases the node that holds it and needs the name until
        // then. Its result is always None: contents may be removed, or this line wouldn't be
        // reached.
        remove(std::string(child->first));
    }
    nodes.erase(node);
    return v1::None;
}

v1::FolderError MemoryFolder::carry_out(const v1::FolderOpRequest& operation, v1::FolderOpResult& result) {
    switch (operation.op_case()) {
        case v1::FolderOpRequest::kGetattr:
            *result.mutable_attrs() = attributes(operation.getattr().node_id());
            return v1::None;
        case v1::FolderOpRequest::kLookup: {
            const auto parent = nodes.find(operation.lookup().parent_node_id());
            // A parent that doesn't exist goes on to NotFound below; one that is a file has its
            // own error.
            if (parent != nodes.end() && parent->second.text) return v1::NotADirectory;
            const std::string node = child(operation.lookup().parent_node_id(), operation.lookup().name());
            if (node.empty()) return v1::NotFound;
            *result.mutable_attrs() = attributes(node);
            return v1::None;
        }
        case v1::FolderOpRequest::kReaddir: list(operation.readdir(), result); return v1::None;
        case v1::FolderOpRequest::kCreate: {
            const auto& create = operation.create();
            // Compared as it would be stored: where hidden names are changed, a new ".a" clashes
            // with an existing "_.a".
            if (!child(create.parent_node_id(), stored_name(create.name())).empty()) return v1::Exists;
            const std::string node =
                make(create.parent_node_id(), create.name(),
                     create.directory() ? std::nullopt : std::optional(std::string()), create.mode());
            *result.mutable_attrs() = attributes(node);
            if (create.directory()) return v1::None;
            // A new file is open for writing at once, so its maker needs no second request.
            result.set_handle_id(open_handle(node, v1::FolderOpenRequest::Write));
            return v1::None;
        }
        case v1::FolderOpRequest::kRemove: {
            const std::string node = child(operation.remove().parent_node_id(), operation.remove().name());
            if (node.empty()) return v1::NotFound;
            return remove(node);
        }
        case v1::FolderOpRequest::kRename: {
            const auto& rename = operation.rename();
            const std::string node = child(rename.parent_node_id(), rename.name());
            const std::string old = child(rename.new_parent_node_id(), rename.new_name());
            if (node.empty()) return v1::NotFound;
            // Renaming something to the name that it has already isn't a clash.
            if (!old.empty() && old != node && !rename.replace()) return v1::Exists;
            const bool is_open =
                std::ranges::any_of(open_files, [&](const auto& file) { return file.second == node; });
            // Asked before the target is removed, so a refused rename leaves both in place.
            // Handles of the target don't count.
            if (is_open) return v1::Busy;  // as Windows has it
            if (!old.empty() && rename.replace()) {
                // A full folder as the target ends the rename with NotEmpty, unless contents go
                // along. The source is still where it was.
                if (const auto error = remove(old); error != v1::None) return error;
                if (old == node) return v1::NotFound;  // some are so careless
            }
            nodes[node].parent = rename.new_parent_node_id();
            nodes[node].name = stored_name(rename.new_name());
            return v1::None;
        }
        case v1::FolderOpRequest::kFsync:
            // There is nothing to flush in memory, so just the handle is checked.
            return open_files.contains(operation.fsync().handle_id()) ? v1::None : v1::ProtocolError;
        default: return v1::UnsupportedOp;
    }
}

Task<FolderResult<v1::FolderOpResult>> MemoryFolder::request(v1::FolderOpRequest operation) {
    // The wait comes first, so trouble that begins during it still strikes this page.
    if (operation.has_readdir()) co_await async::sleep(time_of_page);
    v1::FolderOpResult result;
    v1::FolderError error = trouble_now();
    if (error == v1::None) error = carry_out(operation, result);
    if (error != v1::None) co_return std::unexpected(error);
    // The work is done by now: a lie changes what is told, not what is in the folder, and failures
    // are told as they are.
    if (lie) lie(result);
    co_return result;
}

std::string MemoryFolder::open_handle(const std::string& node, v1::FolderOpenRequest::Mode mode) {
    // Opening for writing always starts with an empty text, so what was there is lost even if
    // nothing is written.
    if (mode == v1::FolderOpenRequest::Write) nodes.at(node).text = "";
    std::string handle = new_id();
    open_files[handle] = node;
    return handle;
}

std::unique_ptr<RemoteFile> MemoryFolder::contents(const std::string& handle) {
    // Nothing happens when this one is closed: the handle belongs to whoever opened it by
    // open_handle(), and stays in `open_files` until it is taken out there.
    return open_contents(handle, [] {});
}

std::unique_ptr<RemoteFile> MemoryFolder::open_contents(const std::string& handle,
                                                        std::function<void()> closed) {
    // The node is looked up now and kept, so the handle must be open at this moment but not later.
    // Once the node is deleted, reads and writes fail with IoError.
    const auto find = [this, node = open_files.at(handle)]() -> FolderResult<std::string*> {
        if (const auto error = trouble_now(); error != v1::None) return std::unexpected(error);
        if (!nodes.contains(node)) return std::unexpected(v1::IoError);
        return &*nodes.at(node).text;
    };
    return std::make_unique<MemoryFile>(find, std::move(closed));
}

FolderResult<RemoteFolder::OpenFile> MemoryFolder::open_file(const std::string& node,
                                                             v1::FolderOpenRequest::Mode mode) {
    std::string handle = open_handle(node, mode);
    // Here the handle lives as long as the contents do. Until they are destroyed, renaming the
    // file gives Busy.
    auto contents = open_contents(handle, [this, handle] { open_files.erase(handle); });
    return OpenFile{attributes(node), std::move(handle), std::move(contents)};
}

Task<FolderResult<RemoteFolder::OpenFile>> MemoryFolder::open(std::string node,
                                                              v1::FolderOpenRequest::Mode mode) {
    if (const auto error = trouble_now(); error != v1::None) co_return std::unexpected(error);
    co_return open_file(node, mode);
}

Task<FolderResult<RemoteFolder::OpenFile>> MemoryFolder::create(std::string parent, std::string name,
                                                                std::uint32_t mode) {
    if (const auto error = trouble_now(); error != v1::None) co_return std::unexpected(error);
    // make() wouldn't notice a namesake, so this has to come before it.
    if (!child(parent, stored_name(name)).empty()) co_return std::unexpected(v1::Exists);
    co_return open_file(make(std::move(parent), std::move(name), "", mode), v1::FolderOpenRequest::Write);
}

void MemoryFolder::discard(std::string parent, std::string name) {
    // Asks for no trouble and doesn't mind open handles. Just this node goes: contents that are
    // still open give IoError from then on.
    nodes.erase(child(parent, name));
}

}  // namespace pelisto::folders::testing
