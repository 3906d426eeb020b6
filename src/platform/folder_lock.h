#pragma once

#include "async/task.h"
#include "platform/system_error.h"

#include <filesystem>

namespace pelisto::platform {

// Waits until no other process has the folder, which then is this one's until it ends: its last writes may
// still be under way when all its tasks are gone. A file in the folder, "pelisto.lock", shows whose it is.
// Fails where there is no such folder, or nothing can be written in it.
async::Task<SystemResult<void>> own_folder(std::filesystem::path folder);

}  // namespace pelisto::platform
