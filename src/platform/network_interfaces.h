#pragma once

#include "platform/socket_address.h"

#include <vector>

namespace pelisto::platform {

struct NetworkInterface {
    unsigned number = 0;
    std::vector<SocketAddress> addresses;  // with port 0
};

// Those that are up at this moment, the one for this machine alone included.
std::vector<NetworkInterface> network_interfaces();

}  // namespace pelisto::platform
