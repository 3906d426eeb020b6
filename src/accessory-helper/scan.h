#pragma once

#include "accessory-helper/clock.h"
#include "accessory-helper/device_memory.h"
#include "accessory-helper/hid.h"
#include "accessory-helper/snapshot.h"
#include "accessory-helper/sysfs.h"

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

// Turns the list of HID devices into readings of the accessories that are supported.
namespace pelisto::accessory_helper::hid {

// The paths of all interfaces that belong to a supported accessory. It changes when one comes or goes.
std::set<std::string> inventory(const std::vector<DeviceRecord>& records);

struct ScanResult {
    std::vector<AccessoryReading> readings;  // in the order of a snapshot
    bool all_failed = false;                 // there were accessories, and none could be read
};

// Asks each accessory once. What fails is told on standard error and leaves out that accessory only; one that
// sleeps is shown as it was last measured.
ScanResult read(const std::vector<DeviceRecord>& records, DeviceMemory& memory, std::int64_t observed_at_ms,
                Clock& clock, const Sysfs& sysfs);

// What the paths of all interfaces of one device have in common where paths look like those of Windows:
// "PREFIX#IDS#INSTANCE#...", the interface being told within the identifiers. Nothing for other paths.
std::optional<std::string> windows_usb_instance(std::string_view path);

}  // namespace pelisto::accessory_helper::hid
