#pragma once

#include "accessory-helper/clock.h"
#include "accessory-helper/sysfs.h"

#include <filesystem>
#include <optional>
#include <span>
#include <string_view>

namespace pelisto::accessory_helper {

// The whole program: prints a snapshot at its start, whenever a supported accessory is attached, removed or
// opened to us, and every minute, until something makes it useless to go on. With "--once" it ends after the
// first, and fails where no accessory could be read. Gives the exit status. The serials of accessories are
// kept in the file, if there is one.
int run(std::span<const std::string_view> arguments, Clock& clock, const Sysfs& sysfs,
        const std::optional<std::filesystem::path>& serials_file);

}  // namespace pelisto::accessory_helper
