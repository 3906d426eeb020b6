#pragma once

#include <string_view>

// What the programs that people start have in common.
namespace pelisto::inline base {

// Stands in the file of each program, so that a search tells which build it is.
[[gnu::used]] inline constexpr char kBuildMarker[] = "PELISTO-BUILD;profile=battery-v1;harness-peer=no;";

// Tells a person what went wrong, as a line on standard error.
void print_failure(std::string_view text);

}  // namespace pelisto::inline base
