#pragma once

#include "async/line_stream.h"
#include "async/task.h"
#include "folders/dav_request.h"
#include "folders/remote_folder.h"

#include <cstdint>
#include <memory>
#include <string>

namespace pelisto::folders {

// What a client is told: its body, or a piece of a file in place of it.
struct DavReply {
    DavStatus status;
    std::string headers{};  // whole lines
    std::string body{};
    std::unique_ptr<RemoteFile> file{};
    std::uint64_t file_start = 0;
    std::uint64_t file_size = 0;  // of the piece; told also where the contents are not asked for
};

// Does in the folder what a request asks for. Reads the request's body where there is one to be stored.
async::Task<FolderResult<DavReply>> operate(RemoteFolder& folder, const DavSite& site,
                                            const DavRequest& request, async::LineStream& client);

}  // namespace pelisto::folders
