#pragma once

#include "base/json.h"
#include "base/random.h"
#include "base/result.h"
#include "base/time.h"
#include "model/device.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

// Makes a data folder ready for the daemon.
namespace pelisto::program {

enum class Outcome : std::uint8_t {
    Written,
    Kept  // there was a "desktop.json" already: the device stays who it is
};

// Writes "desktop.json" for a new device, with the files of the cloud that the installation brings. Never
// replaces one, also when two set-ups run at once. The error is for people.
Result<Outcome, std::string> init(const std::filesystem::path& data_folder,
                                  const std::filesystem::path& installation, Timestamp now,
                                  const RandomSource& random = system_random);

// Another one at each call, also on the same machine.
Result<model::DeviceId, std::string> installation_device_id(const std::optional<std::string>& hardware_uuid,
                                                            const RandomSource& random = system_random);

}  // namespace pelisto::program
