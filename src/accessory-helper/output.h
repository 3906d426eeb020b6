#pragma once

#include "base/result.h"

#include <string>
#include <system_error>

namespace pelisto::accessory_helper {

// Writes a line and its line feed at once, so that a reader sees it whole as soon as it is there.
Result<void, std::error_code> print_line(std::string line);

// The same to standard error. Where nobody can read it, nobody can be told either.
void print_diagnostic(std::string line);

}  // namespace pelisto::accessory_helper
