#pragma once

#include "fleet/readings.h"
#include "model/ids.h"

#include <filesystem>
#include <optional>
#include <string_view>
#include <vector>

// The batteries of accessories are read by a program of its own, pelisto-accessory-helper, where a crash does
// no harm.
namespace pelisto::fleet {

// Empty where the program isn't installed. The device is this one.
AccessoryReader detect_accessories(const model::DeviceId& device);

// Looks into the folder, then into those that the search path names as PATH does, but in full.
std::optional<std::filesystem::path> find_accessory_helper(const std::filesystem::path& folder,
                                                           std::string_view search_path);

// The program lives as long as the stream. When it ends, says nothing for 90 seconds or floods us, it is
// started again after a pause that grows up to a minute; until then there is nothing to read.
AccessoryReader read_helper(std::filesystem::path program, const model::DeviceId& device);

// What all of them read, by key; of two readings with the same one, the later reader's.
AccessoryReader merge(std::vector<AccessoryReader> readers);

}  // namespace pelisto::fleet
