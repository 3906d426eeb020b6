#pragma once

#include "base/names.h"
#include "base/time.h"
#include "model/capability.h"
#include "model/ids.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace pelisto::model {

enum class Platform : std::uint8_t { Android, WearOs, Linux, Windows };
constexpr auto json_names(Platform) {
    return json::names("ANDROID", "WEAR_OS", "LINUX", "WINDOWS");
}

// What the record of the device that this program runs on says, whatever it runs on: stored files and peers
// rely on it.
inline constexpr Platform kOwnPlatform = Platform::Windows;

enum class FormFactor : std::uint8_t { Phone, Tablet, Watch, Desktop, Laptop };
constexpr auto json_names(FormFactor) {
    return json::names("PHONE", "TABLET", "WATCH", "DESKTOP", "LAPTOP");
}

enum class DevicePresence : std::uint8_t {
    Online,
    Asleep,  // can be woken by a push message
    Offline
};
constexpr auto json_names(DevicePresence) {
    return json::names("ONLINE", "ASLEEP", "OFFLINE");
}

// How often a device shows a sign of life, and how long after the last one it counts as online, or, where it
// can be woken, as asleep.
inline constexpr Duration kHeartbeatPeriod = std::chrono::minutes(5);
inline constexpr Duration kOnlineWindow = std::chrono::minutes(35);
inline constexpr Duration kAsleepWindow = std::chrono::hours(48);

// Where a device was last known to be.
struct DeviceLocation {
    double latitude = 0;   // degrees
    double longitude = 0;  // degrees
    double accuracy_meters = 0;
    Timestamp at;

    Validated validate() const;

    bool operator==(const DeviceLocation&) const = default;
    static const json::Record json_table;
};

// What the fleet knows about a device, apart from its identifier.
struct DeviceFields {
    std::string name;  // as the device reports it
    std::optional<std::string> manufacturer;
    std::optional<std::string> model;
    Platform platform{};
    FormFactor form_factor{};
    std::optional<std::string> os_version;
    std::string app_version;
    std::optional<std::string> node_id;  // its key in the peer link
    std::optional<std::string> service_node_id;
    std::optional<std::string> push_token;
    CapabilitySet capabilities;
    Timestamp created_at;
    Timestamp last_seen_at;
    std::optional<Timestamp> last_interaction_at;
    bool revoked = false;                    // put out of the fleet
    std::optional<std::string> custom_name;  // given by a person, shown in place of `name`

    // Written, but never read: a record that has been through JSON has none of them.
    std::optional<std::string> mac_address;
    std::optional<std::string> lan_broadcast;
    std::optional<std::string> network_id;

    std::optional<DeviceLocation> last_location;

    Validated validate() const;

    bool operator==(const DeviceFields&) const = default;
    static const json::Record json_table;
};

// One device of the fleet. In JSON its fields stand beside "id".
struct DeviceRecord {
    DeviceId id;
    DeviceFields fields;

    static Result<DeviceRecord, ValidationError> make(const DeviceId& id, DeviceFields fields);

    // What a person typed as the name of a device or accessory, as it is to be stored. Without its white
    // space at both ends; none if nothing remains, which brings the reported name back.
    static Result<std::optional<std::string>, ValidationError> custom_name(
        std::optional<std::string_view> typed);

    const std::string& display_name() const;

    bool has(const Capability& capability) const { return fields.capabilities.contains(capability); }
    bool has(KnownCapability capability) const { return fields.capabilities.contains(capability); }

    // A device whose clock is ahead, so that it was last seen in the future, is online.
    bool is_online(Timestamp now) const;
    DevicePresence presence(Timestamp now) const;

    bool operator==(const DeviceRecord&) const = default;
    static const json::Record json_table;
};

// What may leave the daemon of a record. The desktop application gets an empty push token in place of any: it
// has to know that there is one, to show a sleeping phone as asleep.
DeviceRecord for_local_channel(DeviceRecord record);
DeviceRecord for_inventory_file(DeviceRecord record);

// The rules of the two kinds of names, which hold for accessories too. The limit counts UTF-16 units.
inline constexpr std::size_t kLongestName = 64;
Validated validate_name(std::string_view reported);
Validated validate_custom_name(std::string_view given);

}  // namespace pelisto::model
