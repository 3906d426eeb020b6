#pragma once

#include "async/loop.h"
#include "async/stream.h"
#include "async/sync.h"
#include "async/task.h"
#include "folders/awaited_file.h"
#include "folders/dav_operations.h"
#include "folders/remote_folder.h"
#include "folders/unanswered_questions.h"
#include "platform/system_error.h"

#include <cstdint>
#include <functional>
#include <list>
#include <memory>
#include <string>

namespace pelisto::folders {

struct DavClient;  // who is being answered

// Something that a client is to take, and hasn't taken yet: for long where a film is paused or the program
// stands still.
struct DavOffer {
    async::Instant start = async::MonoClock::now();
    async::CancelToken withdrawn{};
};

// Shows a folder of another device to the programs of this person on this machine: as WebDAV, which file
// managers open like any folder. It has one address for as long as it lives, so that a program that stands in
// the folder goes on there when the device comes back. A connection has one request answered.
class DavServer {
public:
    // At a free port of this machine alone. All servers of this device have one writer. `missed` is called
    // whenever somebody who may ask needs the device, and it is away.
    static platform::SystemResult<DavServer> bind(
        std::string token, std::shared_ptr<DavWriter> writer, std::function<void()> missed = [] {});

    std::uint16_t port() const { return port_; }
    const std::string& token() const { return site_.token; }

    // Has this folder shown, until it is gone or another one takes its place. Requests under way keep theirs,
    // until the device has answered them or can't any more.
    void show(std::weak_ptr<RemoteFolder> folder, bool read_only);

    // Serves until it is dropped. While there is no folder, everybody is asked to come again.
    async::Task<> run();

    // Answers one request, of somebody who may ask. Who has no place may stay for ever.
    async::Task<> serve(async::Stream connection, async::Semaphore::Permit place = {});

private:
    DavServer(async::Stream listener, std::uint16_t port, DavSite site, std::function<void()> missed)
        : listener_(std::move(listener)),
          port_(port),
          site_(std::move(site)),
          folder_{.missed = std::move(missed)} {}

    async::Task<FolderResult<DavReply>> answer(RemoteFolder* folder, async::LineStream& client);
    async::Task<Duration> tell(DavClient& client);
    async::Task<async::Semaphore::Permit> free_place(async::Semaphore& places);

    async::Stream listener_;
    std::uint16_t port_;
    DavSite site_;
    ShownFolder folder_;
    DavTurns turns_;
    std::list<DavOffer> offers_;  // in the order in which they were made
    UnansweredQuestions questions_;
};

}  // namespace pelisto::folders
