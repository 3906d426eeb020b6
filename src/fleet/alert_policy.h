#pragma once

#include "base/time.h"
#include "model/alert.h"
#include "model/battery.h"
#include "model/validation_error.h"

#include <cstdint>
#include <optional>

// What follows from a battery reading: which alerts, and what the account is told of it.
namespace pelisto::fleet {

// In this order, so that of a source's components the strongest answer counts.
enum class AlertAction : std::uint8_t {
    Clear,  // the alert's condition is clearly over
    Hold,   // in between, or unknown: what was decided before stays
    Raise   // it holds
};

// When a battery is low, critically low or full, in percent. A low one has to recover by more than five
// points before its alert ends, so that it doesn't come and go.
struct BatteryAlertPolicy {
    std::int32_t low = 20;
    std::int32_t critical = 10;
    std::int32_t full = 100;

    AlertAction action(const model::BatterySource& source, model::AlertKind kind) const;
};

// Whether a reading has to be written, given the one that was written last, and when. A changed charge state
// is written at once, changed levels every two seconds at most, and the same again if it was read 15 minutes
// later, to show that it still holds: after a long sleep that is the first new reading, not an old one that
// was still to be written.
bool should_publish(const model::BatterySource& next, const model::BatterySource& previous,
                    Timestamp published_at, Timestamp now);

// The point that a reading adds to the source's history, after the newest one there. None within five minutes
// of that one, nor while the levels stay the same.
Result<std::optional<model::BatterySample>, model::ValidationError> history_sample(
    const model::BatterySource& reading, const std::optional<model::BatterySample>& previous);

}  // namespace pelisto::fleet
