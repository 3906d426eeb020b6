#pragma once

#include "async/stream.h"
#include "async/task.h"
#include "platform/socket_address.h"

#include <optional>
#include <vector>

namespace pelisto::platform {

struct NetworkInterface {
    unsigned number = 0;
    std::vector<SocketAddress> addresses;  // with port 0
    bool is_connected = false;  // has its cable, or its radio network; known a moment after it is up
};

// Those that are up at this moment, the one for this machine alone included.
std::vector<NetworkInterface> network_interfaces();

// Tells that interfaces, addresses or ways to somewhere have come or gone, on the network that the thread is
// in when this is made.
class NetworkChanges {
public:
    NetworkChanges();

    // The next one; several at the same time are one.
    async::Task<> next();

private:
    std::optional<async::Stream> socket_;  // none if the system tells nobody
};

}  // namespace pelisto::platform
