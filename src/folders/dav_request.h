#pragma once

#include "async/keyed_mutex.h"
#include "async/line_stream.h"
#include "async/loop.h"
#include "async/sync.h"
#include "async/task.h"
#include "base/result.h"
#include "folders/dav_path.h"
#include "folders/known_entries.h"

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>

namespace pelisto::folders {

// Whoever stores files: this device, in all folders that it shows. Two of them may be the same one.
struct DavWriter {
    std::string name;                  // as no other device is called that stores files there
    std::set<std::uint64_t> drafts{};  // the numbers of files that aren't whole yet

    // From the time on, so that none is called like one that was left when this program was killed.
    std::uint64_t last_draft = static_cast<std::uint64_t>(async::utc_now().unix_milliseconds());
};

// What goes on in the folders of one device, by their nodes: for folder_entries.h.
struct DavFolders {
    struct Reading {
        int readers = 0;
        std::set<std::string> leftovers{};  // of uploads, by their names: the last reader removes them
    };
    std::map<std::string, Reading> being_read{};
    async::WaitList changed{};  // woken when a folder is not being read any more

    // Of those who change a folder. Who begins to read one waits for it, too, but doesn't keep it.
    async::KeyedMutex<std::string> turns{};

    KnownEntries known{};

    // How drafts begin in the folder that had the latest one: some devices change names that begin with a
    // dot.
    std::string folder_of_drafts{};
    std::string beginning_of_drafts{};
};

// Where a folder is served: what requests have to know, and may do there.
struct DavSite {
    std::string host;  // "127.0.0.1:4711"
    std::string token;
    std::shared_ptr<DavWriter> writer;
    std::shared_ptr<DavFolders> folders = std::make_shared<DavFolders>();
    bool read_only = true;
};

struct DavRequest {
    std::string method;
    DavPath path;
    std::map<std::string, std::string, std::less<>> headers;  // names in lower case
    std::uint64_t content_length = 0;

    // Null where there is none.
    const std::string* header(std::string_view name) const;

    // As the client calls itself. Several may be of one name.
    std::string program() const;
};

// Such as "404 Not Found". Empty: the connection is closed without an answer.
using DavStatus = std::string_view;

struct DavRefusal {
    DavStatus status;
    bool is_stranger = true;  // who doesn't know the address, or is a page of the web
};

// Reads a request up to its body, or tells why it is refused.
async::Task<Result<DavRequest, DavRefusal>> read_dav_request(async::LineStream& client, const DavSite& site);

}  // namespace pelisto::folders
