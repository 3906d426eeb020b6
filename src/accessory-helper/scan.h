#pragma once

#include "accessory-helper/clock.h"
#include "accessory-helper/device_memory.h"
#include "accessory-helper/hid.h"
#include "accessory-helper/snapshot.h"
#include "accessory-helper/sysfs.h"

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Turns the list of HID devices into readings of the accessories that are supported.
namespace pelisto::accessory_helper::hid {

// The paths of all interfaces that belong to a supported accessory, and whether we may open them. It changes
// when one comes or goes, and when the system lets us in.
std::map<std::string, bool> inventory(const std::vector<DeviceRecord>& records);

struct ScanResult {
    std::vector<AccessoryReading> readings;  // in the order of a snapshot
    std::vector<std::string> failures;       // for people, one for each accessory that couldn't be read
    bool all_failed = false;                 // there were accessories, and none could be read
};

// Asks each accessory once. A failure leaves out that accessory only; one that sleeps is shown as it was last
// measured.
ScanResult read(const std::vector<DeviceRecord>& records, DeviceMemory& memory, std::int64_t observed_at_ms,
                Clock& clock, const Sysfs& sysfs);

// What the paths of all interfaces of one device have in common where paths look like those of Windows:
// "PREFIX#IDS#INSTANCE#...", the interface being told within the identifiers. Nothing for other paths.
std::optional<std::string> windows_usb_instance(std::string_view path);

}  // namespace pelisto::accessory_helper::hid
