#pragma once

#include "base/names.h"
#include "engine/error.h"
#include "folders/mounts.h"
#include "model/device.h"
#include "platform/socket_address.h"

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

namespace pelisto::program {

inline constexpr std::string_view kConfigurationFile = "desktop.json";

// What the data folder's "desktop.json" says: who this device is and what it uses. The set-up writes the file
// once; the daemon only reads it.
struct Configuration {
    model::DeviceRecord device;
    std::filesystem::path firebase_config;
    std::optional<std::filesystem::path> google_oauth_config;  // without it nobody can sign in
    std::string profile;  // names the credentials, so that several can be kept
    std::uint32_t protocol_version = 0;
    bool receive_terminal = false;
    std::optional<platform::SocketAddress> ssh_server;   // offered to peers
    std::vector<folders::MountSelection> folder_mounts;  // shown on this device
    std::optional<std::filesystem::path> ui_executable;
    std::optional<std::string> edition;

    bool operator==(const Configuration&) const = default;
    static const json::Record json_table;
};

// With an installation folder, the files of the cloud that are installed there count in place of those of the
// same names that the file tells: an update may have moved the installation.
engine::EngineResult<Configuration> load_configuration(
    const std::filesystem::path& data_folder, const std::optional<std::filesystem::path>& installation);

}  // namespace pelisto::program
