#pragma once

#include "async/stream.h"
#include "async/task.h"
#include "platform/system_error.h"

#include <cstdint>

namespace pelisto::platform {

// Whether the program at the other end of a connection runs for the same person as this one: over a local
// socket, or over TCP within this machine, where programs of all its users meet. Ask when the connection has
// just been accepted: nobody can tell any more once the other end is closed.
bool is_of_same_user(int connection);

// Whether a program of this person listens at that port of 127.0.0.1, which any user of the machine can take.
bool is_served_by_same_user(std::uint16_t port);

// The next client at a socket that listens. Other people's programs are turned away without a word. The
// socket outlives the task.
async::Task<SystemResult<async::Stream>> accept_same_user(async::Stream& listener);

}  // namespace pelisto::platform
