#pragma once

#include "ui-core/release_profile.h"

#include <string>
#include <vector>

namespace pelisto::program {

// The whole program, in either edition: carries out its command line and gives the exit status. Leaves the
// process by itself where something that nobody waits for is still under way.
int run_program(std::vector<std::string> arguments, ui_core::ReleaseProfile profile);

}  // namespace pelisto::program
