#pragma once

#include "accessory-helper/clock.h"
#include "accessory-helper/snapshot.h"

#include <compare>
#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

// Accessories don't always tell their serial number, and none at all while they sleep. What they told before
// is remembered here: serials in a file that all helpers of a person share, measurements for as long as the
// helper runs.
namespace pelisto::accessory_helper::hid {

// One physical accessory: its model, and where it is attached.
struct PhysicalUsbKey {
    std::uint16_t vendor = 0;
    std::uint16_t product = 0;
    std::string port;

    auto operator<=>(const PhysicalUsbKey&) const = default;
    static const json::Record json_table;
};

struct KnownSerial {
    PhysicalUsbKey key;
    std::string serial;

    bool operator==(const KnownSerial&) const = default;
    static const json::Record json_table;
};
using KnownSerials = std::vector<KnownSerial>;  // oldest first

// The last good reading of an accessory.
struct Measurement {
    std::vector<ComponentReading> components;
    std::optional<std::string> serial;
    std::int64_t observed_at_ms = 0;
};

class DeviceMemory {
public:
    // Without a file, serials are forgotten with the process.
    DeviceMemory(std::optional<std::filesystem::path> file, const Clock& clock);

    // Takes in a reading that was made just now. A serial that is new goes to the file; if that fails, it
    // says so on standard error and tries again at the next reading of any accessory.
    void remember(const PhysicalUsbKey& key, const AccessoryReading& reading, std::int64_t observed_at_ms);

    // These give null for an accessory that is not remembered.
    const std::string* serial(const PhysicalUsbKey& key) const;
    const Measurement* measurement(const PhysicalUsbKey& key) const;

    template <class IsPresent>
    void forget_measurements_unless(IsPresent is_present) {
        std::erase_if(measurements_, [&](const auto& entry) { return !is_present(entry.first); });
    }

private:
    void save();

    std::optional<std::filesystem::path> file_;
    const Clock& clock_;
    KnownSerials known_;
    std::map<PhysicalUsbKey, Measurement> measurements_;
    std::map<PhysicalUsbKey, std::string> pending_;  // not yet in the file
};

// The file that the environment names; nothing where it names none.
std::optional<std::filesystem::path> serials_file();

// Empty where the file can't be read or holds something else.
KnownSerials load_serials(const std::filesystem::path& file);

// The newest entry comes last, and the oldest gives way.
void set_serial(KnownSerials& serials, const PhysicalUsbKey& key, const std::string& serial);

}  // namespace pelisto::accessory_helper::hid
