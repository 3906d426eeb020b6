#pragma once

#include "async/async.h"
#include "daemon/desktop_session.h"
#include "daemon/ui_request.h"
#include "engine/error.h"
#include "ipc/state_document.h"

#include <filesystem>
#include <memory>

namespace pelisto::daemon {

class DesktopConsent;

// What the program's entry has of a daemon.
struct DesktopHandle {
    async::WatchReader<ipc::StateDocument> document;
    async::Receiver<UiRequest> ui_requests;  // closed once the daemon is gone
};

// All that runs while Pelisto runs: it signs the person in, follows their fleet, keeps the state document and
// serves the local channel.
//
//     DesktopDaemon daemon(std::move(session), folder / "preferences.json", consent, socket);
//     DesktopHandle handle = daemon.handle();
//     co_await async::select(daemon.run(), show_windows(handle), platform::stop_signal());
class DesktopDaemon {
public:
    // Always succeeds: without a session, the state document says what is wrong. `socket` is where the local
    // channel will be, platform::local_socket_path(), and `sign` our picture for the notification area.
    DesktopDaemon(engine::EngineResult<DesktopSession> session, const std::filesystem::path& preferences,
                  std::shared_ptr<DesktopConsent> consent, std::filesystem::path socket,
                  std::filesystem::path sign = {});
    DesktopDaemon(const DesktopDaemon&) = delete;
    DesktopDaemon& operator=(const DesktopDaemon&) = delete;
    ~DesktopDaemon();

    // Once.
    DesktopHandle handle();

    // Cancelling it ends the run.
    async::CancelToken shutdown_token() const;

    // Once, too. Dropping it ends everything at once.
    async::Task<> run();

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace pelisto::daemon
