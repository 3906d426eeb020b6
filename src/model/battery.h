#pragma once

#include "base/names.h"
#include "base/time.h"
#include "model/ids.h"

#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

// What the devices of the fleet read of batteries: their own, and those of accessories that they reach.
namespace pelisto::model {

struct DeviceRecord;

enum class ComponentRole : std::uint8_t { Main, Left, Right, Case };
constexpr auto json_names(ComponentRole) {
    return json::names("MAIN", "LEFT", "RIGHT", "CASE");
}

enum class ChargeState : std::uint8_t {
    Unknown,  // only in JSON; a component without a state has none
    Discharging,
    Charging,
    Full,        // on external power
    NotCharging  // on external power
};
constexpr auto json_names(ChargeState) {
    return json::names("UNKNOWN", "DISCHARGING", "CHARGING", "FULL", "NOT_CHARGING");
}

// One battery of a device or accessory, such as the left one of a pair of earbuds.
struct BatteryComponent {
    ComponentRole role{};
    std::optional<std::int32_t> level_percent;
    std::optional<ChargeState> charge_state;
    std::optional<std::int32_t> charge_rate_milliwatts;
    std::optional<std::int32_t> health_percent;
    std::optional<std::int32_t> temperature_deci_celsius;
    std::optional<std::int64_t> time_to_full_seconds;
    std::optional<std::int64_t> time_to_empty_seconds;

    Validated validate() const;

    bool operator==(const BatteryComponent&) const = default;
    static const json::Record json_table;
};

enum class SourceKind : std::uint8_t { Self, Accessory };
constexpr auto json_names(SourceKind) {
    return json::names("SELF", "ACCESSORY");
}

enum class AccessoryType : std::uint8_t { Earbuds, Headset, Mouse, Keyboard, Gamepad, Stylus, Watch, Other };
constexpr auto json_names(AccessoryType) {
    return json::names("EARBUDS", "HEADSET", "MOUSE", "KEYBOARD", "GAMEPAD", "STYLUS", "WATCH", "OTHER");
}

struct BatteryFields {
    DeviceId reporter;  // the device that reads the battery
    SourceKind kind{};
    std::optional<AccessoryType> accessory_type;  // of every accessory
    std::string name;                             // as the source reports it
    std::vector<BatteryComponent> components;     // one to four, each of another role
    Timestamp observed_at;
    std::optional<std::string> custom_name;  // given to an accessory by a person

    Validated validate() const;

    bool operator==(const BatteryFields&) const = default;
    static const json::Record json_table;
};

// The latest reading of what has a battery. In JSON its fields stand beside "id".
struct BatterySource {
    SourceId id;
    BatteryFields fields;

    static Result<BatterySource, ValidationError> make(const SourceId& id, BatteryFields fields);
    Validated validate() const;

    // What people are shown. A device's own battery bears the device's name, if its record is at hand.
    const std::string& display_name(const DeviceRecord* reporter) const;

    // A reading is current for 35 minutes, and no longer than that after its reporter was last seen, however
    // young it claims to be. Nothing that a revoked device reports is.
    Timestamp fresh_until(const DeviceRecord& reporter) const;
    bool is_fresh(const DeviceRecord& reporter, Timestamp now) const;

    bool is_charging() const;  // a full battery is not
    std::optional<std::int32_t> lowest_level() const;

    bool operator==(const BatterySource&) const = default;
    static const json::Record json_table;
};

using BatteryLevels = std::map<ComponentRole, std::int32_t>;  // in percent

inline constexpr Duration kSampleLifetime = std::chrono::days(30);

struct BatterySampleFields {
    Timestamp observed_at;
    BatteryLevels levels;
    bool charging = false;
    Timestamp expire_at;  // exactly kSampleLifetime after it was observed

    Validated validate() const;

    bool operator==(const BatterySampleFields&) const = default;
    static const json::Record json_table;
};

// One point of a source's history. In JSON its fields stand beside "source".
struct BatterySample {
    SourceId source;
    BatterySampleFields fields;

    static Result<BatterySample, ValidationError> make(const SourceId& source, BatterySampleFields fields);
    static Result<BatterySample, ValidationError> make(const SourceId& source, Timestamp observed_at,
                                                       BatteryLevels levels, bool charging);

    bool operator==(const BatterySample&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::model
