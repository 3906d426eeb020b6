#pragma once

#include <string_view>

// Which build this is.
namespace pelisto::program {

extern const std::string_view kVersion;  // also what others are told: DeviceFields::app_version

// The commit that the sources are of, with "-dirty" behind it if they were changed. "unknown" for sources
// without git, such as those of an archive.
extern const std::string_view kCommit;

}  // namespace pelisto::program
