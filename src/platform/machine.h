#pragma once

#include "base/bytes.h"

#include <array>
#include <filesystem>
#include <optional>
#include <string>

// What this machine tells of itself when a device record is made for it.
namespace pelisto::platform {

// The UUID that its maker gave the machine, which stays through all installations: 36 characters, lower case.
// Nothing where the firmware has none, or where only root may ask.
std::optional<std::string> hardware_uuid(
    const std::filesystem::path& firmware_tables = "/sys/firmware/dmi/tables");

// COMPUTERNAME, if it tells anything: not "localhost", and at most 64 characters.
std::optional<std::string> host_name();

// ---- Inside the firmware's tables (SMBIOS) ----

struct FirmwareVersion {
    std::uint8_t major = 0;
    std::uint8_t minor = 0;
    auto operator<=>(const FirmwareVersion&) const = default;
};

using HardwareUuid = std::array<std::uint8_t, 16>;

// Out of the structures that follow each other in the table, in the order in which the UUID is written.
std::optional<HardwareUuid> find_hardware_uuid(FirmwareVersion version, ByteView structures);

// Nothing for the values that firmware gives when its maker has set none.
std::optional<std::string> hardware_uuid_text(const HardwareUuid& uuid);

}  // namespace pelisto::platform
