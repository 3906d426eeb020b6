#pragma once

#include "async/task.h"
#include "base/result.h"

#include <string>

// Pelisto installs itself for one person, out of the folder that it was unpacked into. Errors are for people.
namespace pelisto::program {

// Also over an installation that runs, which is ended and started anew as the last step: after a failure the
// old version works on. The person's data stays.
async::Task<Result<void, std::string>> self_install();

// Names the files that are left for the person to delete: those that can't be removed, and the program that
// runs here. The person's data stays.
async::Task<Result<void, std::string>> self_uninstall();

}  // namespace pelisto::program
