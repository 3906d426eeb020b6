#pragma once

#include <optional>
#include <string>

namespace pelisto::inline base {

// Nothing where the variable is not set or empty.
std::optional<std::string> environment_variable(const char* name);

// Sets two variables that the program's code relies on, where they are missing: LOCALAPPDATA, the folder of
// the person's own files, and COMPUTERNAME. For the start of a program's main, before there are threads.
void complete_environment();

}  // namespace pelisto::inline base
