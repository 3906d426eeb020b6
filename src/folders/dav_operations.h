#pragma once

#include "async/keyed_mutex.h"
#include "async/line_stream.h"
#include "async/task.h"
#include "folders/dav_request.h"
#include "folders/remote_folder.h"
#include "folders/stored_gzip.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace pelisto::folders {

// A file as it was when a client asked for it.
struct SeenFile {
    DavPath path;
    v1::FolderAttrs attributes;
};

// What a client is told: its body, or a piece of a file in place of it.
struct DavReply {
    DavStatus status;
    std::string headers{};  // whole lines
    std::string body{};
    std::unique_ptr<RemoteFile> file{};
    std::uint64_t file_start = 0;
    std::uint64_t file_size = 0;        // of the piece; told also where the contents are not asked for
    Bytes file_beginning{};             // what was read of it already
    std::optional<StoredGzip> gzip{};   // the form in which the file is sent, if not as it is
    std::optional<SeenFile> lasting{};  // the connection stays until the client has all of this or leaves
    bool is_for_stranger = false;
};

// Has those who store something under the same name do so one after the other: files written by two at once
// would be a mixture. The earlier one may be a client that has gone, whose last bytes are still on their way.
using DavTurns = async::KeyedMutex<DavPath>;

// What is there.
async::Task<FolderResult<v1::FolderAttrs>> find(RemoteFolder& folder, const DavPath& path);

// What OPTIONS asks for. The folder need not be there.
DavReply dav_abilities();

// Does in the folder what any other request asks for. Reads the request's body where there is one to be
// stored.
async::Task<FolderResult<DavReply>> operate(RemoteFolder& folder, const DavSite& site, DavTurns& turns,
                                            const DavRequest& request, async::LineStream& client);

}  // namespace pelisto::folders
