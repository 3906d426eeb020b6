#pragma once

#include "async/task.h"
#include "folders/dav_request.h"
#include "folders/remote_folder.h"

#include <cstdint>
#include <functional>
#include <string>

// What is in the folders of another device: finds, reads and changes it. A device tells that page by page,
// and many find the next page by counting: for each entry that went meanwhile they leave out another one,
// which is lost if the folder is being moved. So while somebody reads a folder, nobody here changes it.
namespace pelisto::folders {

// Where something is, or is to be: its folder's node and its name there.
struct Place {
    std::string parent;
    std::string name;
};

// Whatever else a device has is a file.
bool is_folder(const v1::FolderAttrs& attributes);

async::Task<FolderResult<v1::FolderAttrs>> get_attributes(RemoteFolder& folder, std::string node);
async::Task<FolderResult<v1::FolderAttrs>> look_up(RemoteFolder& folder, std::string parent,
                                                   std::string name);

// Gives `take` each entry that a client is told of, until it has no more room, and then whether that was all
// there is. Removes what was left of uploads.
using TakeEntry = std::function<bool(const v1::FolderEntry& entry)>;
async::Task<FolderResult<bool>> read_entries(RemoteFolder& folder, const DavSite& site, std::string node,
                                             TakeEntry take);

async::Task<FolderResult<void>> add_folder(RemoteFolder& folder, const DavSite& site, const Place& place);
async::Task<FolderResult<RemoteFolder::OpenFile>> add_file(RemoteFolder& folder, const DavSite& site,
                                                           const Place& place, std::uint32_t mode);
async::Task<FolderResult<void>> remove_entry(RemoteFolder& folder, const DavSite& site, const Place& place,
                                             bool is_folder);
async::Task<FolderResult<void>> rename_entry(RemoteFolder& folder, const DavSite& site, const Place& from,
                                             const Place& to, bool replace);

// A file that isn't whole yet, beside the place that it is to take. It goes with this object, unless it has
// got there.
class Draft {
public:
    Draft(RemoteFolder& folder, const DavSite& site, std::string parent);
    Draft(const Draft&) = delete;
    Draft& operator=(const Draft&) = delete;
    ~Draft();

    async::Task<FolderResult<RemoteFolder::OpenFile>> create(std::uint32_t mode);
    async::Task<FolderResult<void>> move(const Place& to, bool replace);

private:
    async::Task<> learn_name(std::string node);

    RemoteFolder& folder_;
    const DavSite& site_;
    const std::uint64_t number_;
    Place place_;
    bool has_moved_ = false;
};

}  // namespace pelisto::folders
