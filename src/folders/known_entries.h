#pragma once

#include "async/loop.h"
#include "folders/dav_path.h"

#include <cstddef>
#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace pelisto::folders {

// How many entries programs know of in the folders that they have listed. Whoever moves a folder away removes
// all that it saw there, one by one, and then the folder: some devices do that with whatever has come since,
// such as a photo. So a folder that was emptied in this way, or seen empty, is refused once if it holds more
// than its remover knows of. Who removes a full folder means all of it.
class KnownEntries {
public:
    // Whoever has windows may have listed it in another one than that which empties it.
    void list(const std::string& program, const DavPath& folder, std::size_t entries, bool has_windows);

    // Single entries, by that program.
    void add(const std::string& program, const DavPath& entry);
    void remove(const std::string& program, const DavPath& entry);

    // Of a file, by that program: it may be moving away the folders around it.
    void read(const std::string& program, const DavPath& file);

    // The folders that the program is emptying or has seen empty, with what it knows of in each: those that
    // would go with this one, which may be among them. None after a refusal of this very one. Who has removed
    // nothing anywhere for two minutes isn't emptying any: folders go as soon as all that was in them has.
    std::vector<std::pair<DavPath, std::size_t>> emptied(const std::string& program,
                                                         const DavPath& folder) const;
    void refuse(const std::string& program, const DavPath& folder);

private:
    struct Folder {
        std::size_t entries = 0;
        std::uint64_t age = 0;            // the number of its list
        std::set<std::size_t> refused{};  // the lengths of the paths by which it was to go

        // What the window knows that looked first: it may be moving the folder away, while the person looks
        // at what has come since in another one.
        async::Instant first_list = async::MonoClock::now();
        std::size_t left = entries;     // of what that list told
        std::set<std::string> added{};  // since, by the program
        bool is_emptied = false;        // some of what the list told was removed
        bool is_read = false;           // some file in it, or further down
    };
    using Folders = std::map<std::pair<std::string, DavPath>, Folder>;

    // Whether it has removed something so lately.
    bool removes(const std::string& program, Duration longest_pause) const;

    Folder* find_parent(const std::string& program, const DavPath& entry);
    void forget(const std::string& program, const DavPath& path);

    Folders folders_;
    std::map<std::string, async::Instant> latest_removals_;  // by program, wherever that was
    std::uint64_t lists_ = 0;
};

}  // namespace pelisto::folders
