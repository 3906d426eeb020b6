#pragma once

#include "async/task.h"

#include <string>
#include <vector>

#include <sys/types.h>

namespace pelisto::platform {

// Asks this person's processes that run a program of one of these names to end, wherever it is installed, and
// ends those that still run after 5 seconds. Spares our own process.
async::Task<> end_programs(const std::vector<std::string>& names);

// The same for one process.
async::Task<> end_process(pid_t process);

}  // namespace pelisto::platform
