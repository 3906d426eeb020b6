#pragma once

#include "async/task.h"
#include "engine/client_routes.h"
#include "engine/files_error.h"
#include "link/link_session.h"
#include "model/ids.h"
#include "platform/socket_address.h"
#include "terminal/terminal_admin.h"
#include "terminal/terminal_session.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace pelisto::terminal {

// Lets linked devices reach the secure shell's server of this machine, once the person here has allowed it.
// Four at a time, two of them for one device. There are no terminals of any other kind.
struct TerminalEngine {
    // Until the links end. Dropping it ends all sessions at once.
    static async::Task<engine::files::EngineResult<void>> run(TerminalEngine engine,
                                                              std::shared_ptr<link::LinkSession> links);

    std::optional<platform::SocketAddress> ssh_server;                  // of this machine and no other
    std::function<std::string(const model::DeviceId& peer)> peer_name;  // as the person here knows it
    AskConsent consent;                                                 // nobody gets in without
    TerminalAdmin admin;
    engine::ClientRoutes routes;  // for what peers answer to this device
};

}  // namespace pelisto::terminal
