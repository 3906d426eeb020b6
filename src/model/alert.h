#pragma once

#include "base/names.h"
#include "base/time.h"
#include "model/ids.h"

#include <cstdint>
#include <optional>
#include <string>

namespace pelisto::model {

enum class AlertKind : std::uint8_t { Low, Critical, Full };
constexpr auto json_names(AlertKind) {
    return json::names("LOW", "CRITICAL", "FULL");
}

// Tells that a battery of the fleet is low, critically low or full. The device that sees it raises the alert;
// the one that is to show it (election.h) claims it first, so that a person sees it once.
struct BatteryAlert {
    SourceId source_id;
    AlertKind kind{};
    std::optional<std::int32_t> level_percent;  // when it was raised
    Timestamp raised_at;
    DeviceId raised_by;
    std::optional<DeviceId> claimed_by;
    std::optional<Timestamp> claimed_at;
    std::optional<Timestamp> shown_at;
    std::optional<Timestamp> dismissed_at;
    std::optional<Timestamp> cleared_at;
    Timestamp expire_at;  // void from then on; at most a day after it was raised

    // The name under which it is stored, so that there is at most one of a kind for each source.
    static std::string id_for(const SourceId& source, AlertKind kind);
    std::string id() const { return id_for(source_id, kind); }

    // Whether a device may claim it, to show it. The device that holds a claim has two minutes for that. An
    // expired alert is not told apart.
    bool is_claimable(Timestamp now) const;

    Validated validate() const;

    bool operator==(const BatteryAlert&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::model
