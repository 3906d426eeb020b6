#pragma once

#include "engine/account_feature.h"
#include "engine/client_routes.h"
#include "platform/socket_address.h"
#include "terminal/terminal_admin.h"

#include <memory>
#include <optional>

namespace pelisto::daemon {

class DesktopConsent;

inline constexpr model::KnownCapability kTerminalClient = "terminal.client.v1";
inline constexpr model::KnownCapability kTerminalHost = "terminal.host.v1";

// Terminals between this device and others, both ways.
struct Terminals {
    terminal::TerminalAdmin admin;  // of those that others have here
    engine::ClientRoutes routes;    // for those that this device has elsewhere
};

// Serves them while the account is there. Others get in only where this device offers that, to the server at
// this address, and the person is asked each time.
engine::AccountFeature serve_terminals(Terminals terminals, std::shared_ptr<DesktopConsent> consent,
                                       std::optional<platform::SocketAddress> ssh_server);

}  // namespace pelisto::daemon
