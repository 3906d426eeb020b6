#pragma once

#include <string_view>

// What the programs that people start have in common.
namespace pelisto::inline base {

// Tells a person what went wrong, as a line on standard error.
void print_failure(std::string_view text);

}  // namespace pelisto::inline base
