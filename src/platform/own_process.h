#pragma once

#include "platform/system_error.h"

#include <filesystem>

namespace pelisto::platform {

// The file of the program that runs here: what is installed with it lies beside it.
SystemResult<std::filesystem::path> program_file();

// Lets go of a terminal that was opened for this program alone, so that its window closes and the program
// goes on. One that is shared, with the shell that started the program for example, is kept.
void leave_own_terminal();

}  // namespace pelisto::platform
