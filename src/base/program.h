#pragma once

#include "base/result.h"

#include <string>
#include <string_view>

// What the programs that people start have in common.
namespace pelisto::inline base {

// Tells a person what went wrong, or may be about to, as a line on standard error.
void print_failure(std::string_view text);

// Tells what was asked for, on standard output. Fails where that goes to a full disk, for example.
Result<void, std::string> print(const std::string& text);

}  // namespace pelisto::inline base
