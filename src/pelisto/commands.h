#pragma once

#include "async/task.h"
#include "base/result.h"
#include "ui-core/release_profile.h"

#include <string>
#include <vector>

namespace pelisto::program {

// Carries out what the command line asks for, without the program's own name. The error is for people.
async::Task<Result<void, std::string>> carry_out(std::vector<std::string> arguments,
                                                 ui_core::ReleaseProfile profile);

}  // namespace pelisto::program
