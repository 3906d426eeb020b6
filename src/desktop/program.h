#pragma once

#include "ui-core/release_profile.h"

#include <string>
#include <vector>

namespace pelisto::desktop {

// The whole program: takes the arguments without its own name, and gives its exit status.
int run_program(const std::vector<std::string>& arguments, ui_core::ReleaseProfile profile);

}  // namespace pelisto::desktop
