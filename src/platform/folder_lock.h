#pragma once

#include "async/task.h"
#include "platform/system_error.h"

#include <filesystem>

namespace pelisto::platform {

// Makes the folder this process's own until it ends: its last writes may still be under way when all its
// tasks are gone. A file in the folder, "pelisto.lock", shows whose it is. Waits for another owner that is
// ending, and fails with std::errc::device_or_resource_busy where one stays; also where there is no such
// folder, or nothing can be written in it.
async::Task<SystemResult<void>> own_folder(std::filesystem::path folder);

// Ends the process that has the folder, if it was started in another log-in session than this one: it would
// go on with the screen and the keyring of a session that may be over.
async::Task<> end_owner_of_other_session(std::filesystem::path folder);

}  // namespace pelisto::platform
