#pragma once

#include "async/stream.h"
#include "async/task.h"
#include "folders/dav_operations.h"
#include "folders/remote_folder.h"
#include "platform/system_error.h"

#include <cstdint>
#include <string>

namespace pelisto::folders {

// Shows a folder of another device to the programs of this person on this machine: as WebDAV, which file
// managers open like any folder. A connection has one request answered.
class DavServer {
public:
    // At a free port of this machine alone. The writer is this device, for DavSite.
    static platform::SystemResult<DavServer> bind(std::string token, bool read_only, std::string writer);

    std::uint16_t port() const { return port_; }

    // Serves until it can't any more, and tells why.
    async::Task<std::string> run(RemoteFolder& folder);

    // Answers one request, of somebody who may ask.
    async::Task<> serve(RemoteFolder& folder, async::Stream connection);

private:
    DavServer(async::Stream listener, std::uint16_t port, DavSite site)
        : listener_(std::move(listener)),
          port_(port),
          site_(std::move(site)) {}

    async::Task<FolderResult<DavReply>> answer(RemoteFolder& folder, async::LineStream& client);

    async::Stream listener_;
    std::uint16_t port_;
    DavSite site_;
    DavUploads uploads_;
};

}  // namespace pelisto::folders
