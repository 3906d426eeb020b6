#pragma once

#include "async/task.h"
#include "platform/system_error.h"

#include <csignal>

namespace pelisto::platform {

// Waits until a person or the system asks the program to end (SIGINT, SIGTERM), and gives the signal's
// number. Only while a task waits here; otherwise these signals end the process as usual. So a second one,
// during a shutdown that takes too long, does.
async::Task<SystemResult<int>> stop_signal();

// Waits until the program that has started this one wants its window seen (Child::ask_forward). A signal that
// does nothing to a program that isn't waiting yet.
inline constexpr int kForwardSignal = SIGURG;
async::Task<SystemResult<int>> forward_signal();

}  // namespace pelisto::platform
