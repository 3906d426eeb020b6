#pragma once

#include "async/task.h"
#include "platform/system_error.h"

namespace pelisto::platform {

// Waits until a person or the system asks the program to end (SIGINT, SIGTERM), and gives the signal's
// number. Only while a task waits here; otherwise these signals end the process as usual. So a second one,
// during a shutdown that takes too long, does.
async::Task<SystemResult<int>> stop_signal();

}  // namespace pelisto::platform
