#pragma once

#include "async/task.h"

#include <string>
#include <vector>

namespace pelisto::platform {

// Asks this person's processes that run a program of one of these names to end, wherever it is installed, and
// ends those that still run after 5 seconds. Spares our own process.
async::Task<> end_programs(std::vector<std::string> names);

}  // namespace pelisto::platform
