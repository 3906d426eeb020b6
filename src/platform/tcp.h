#pragma once

#include "async/stream.h"
#include "async/task.h"
#include "platform/socket_address.h"
#include "platform/system_error.h"

namespace pelisto::platform {

// A connection to a server. It sends each piece at once, for those who type; waits as long as the system
// does.
async::Task<SystemResult<async::Stream>> connect_tcp(SocketAddress server);

}  // namespace pelisto::platform
