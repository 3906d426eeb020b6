/*
 * Decides from battery readings whether an alert is raised, held or cleared, whether a reading is
 * written, and whether it adds a point to the history. Nothing is remembered here: the caller
 * brings the previous reading or sample and the times. Alerts judge each component by itself and
 * fill in what an accessory leaves out, while the other two decisions use the charge states as
 * they were told.
 */
#include "fleet/alert_policy.h"

#include "cloud/fleet_clock.h"

#include <algorithm>
#include <chrono>
#include <map>

namespace pelisto::fleet {

using model::BatteryComponent;
using model::BatterySource;
using model::ChargeState;

namespace {

using namespace std::chrono_literals;

constexpr std::int32_t kRecovery = 5;  // points above its threshold at which a low battery is no more one
constexpr Duration kLevelPause = 2s;
constexpr Duration kRefreshAfter = 15min;
constexpr Duration kSamplePause = 5min;

// An accessory that doesn't tell runs on its battery; a device may as well be on external power.
ChargeState state_of(const BatterySource& source, const BatteryComponent& component) {
    const ChargeState told = component.charge_state.value_or(ChargeState::Unknown);
    const bool is_accessory = source.fields.kind == model::SourceKind::Accessory;
    return told == ChargeState::Unknown && is_accessory ? ChargeState::NotCharging : told;
}

// NotCharging counts too, so a battery that merely rests can be low. Unknown is neither draining
// nor charging, and the callers hold on it.
bool is_draining(ChargeState state) {
    return state == ChargeState::Discharging || state == ChargeState::NotCharging;
}

// The state goes before the level: a battery at 5 percent that is charging clears the alert.
AlertAction low_action(ChargeState state, std::optional<std::int32_t> level, std::int32_t threshold) {
    if (state == ChargeState::Unknown) return AlertAction::Hold;
    if (!is_draining(state)) return AlertAction::Clear;
    if (!level) return AlertAction::Hold;
    if (*level <= threshold) return AlertAction::Raise;
    // With a threshold of 20, a level of 20 raises, 21 to 25 hold and 26 clears.
    return *level > threshold + kRecovery ? AlertAction::Clear : AlertAction::Hold;
}

// A device that is plugged in rests between being full and charging again, which ends nothing.
AlertAction full_action(ChargeState state, std::optional<std::int32_t> level, std::int32_t threshold,
                        model::SourceKind kind) {
    if (state == ChargeState::Full) return AlertAction::Raise;
    if (state == ChargeState::Charging && level && *level >= threshold) return AlertAction::Raise;
    // At 99 percent and NotCharging, a source of kind Self holds its alert and an accessory clears
    // it.
    const bool rests = state == ChargeState::NotCharging && kind == model::SourceKind::Self;
    return is_draining(state) && !rests ? AlertAction::Clear : AlertAction::Hold;
}

// Going from no state to Unknown counts as a change here. Keyed by role, the result doesn't depend
// on the order of the components.
std::map<model::ComponentRole, std::optional<ChargeState>> states_of(const BatterySource& source) {
    std::map<model::ComponentRole, std::optional<ChargeState>> states;
    for (const BatteryComponent& component : source.fields.components) {
        states[component.role] = component.charge_state;
    }
    return states;
}

// A component without a level is left out, so a level that appears or vanishes makes the maps
// differ.
model::BatteryLevels levels_of(const BatterySource& source) {
    model::BatteryLevels levels;
    for (const BatteryComponent& component : source.fields.components) {
        if (component.level_percent) levels[component.role] = *component.level_percent;
    }
    return levels;
}

}  // namespace

AlertAction BatteryAlertPolicy::action(const BatterySource& source, model::AlertKind kind) const {
    // Starts from the weakest answer, so a source without components clears every kind of alert.
    AlertAction strongest = AlertAction::Clear;
    for (const BatteryComponent& component : source.fields.components) {
        const ChargeState state = state_of(source, component);
        const auto level = component.level_percent;
        strongest = std::max(strongest,
                             kind == model::AlertKind::Full
                                 ? full_action(state, level, full, source.fields.kind)
                                 : low_action(state, level, kind == model::AlertKind::Low ? low : critical));
    }
    return strongest;
}

bool should_publish(const BatterySource& next, const BatterySource& previous, Timestamp published_at,
                    Timestamp now) {
    // The earlier time goes through believed first, so that one an hour ahead of now doesn't make
    // new readings look old.
    const Duration newer = next.fields.observed_at - cloud::believed(previous.fields.observed_at, now);
    if (newer < 0s) return false;
    if (states_of(next) != states_of(previous)) return true;
    if (levels_of(next) != levels_of(previous))
        return now - cloud::believed(published_at, now) >= kLevelPause;
    return newer >= kRefreshAfter;
}

Result<std::optional<model::BatterySample>, model::ValidationError> history_sample(
    const BatterySource& reading, const std::optional<model::BatterySample>& previous) {
    const Timestamp observed_at = reading.fields.observed_at;
    model::BatteryLevels levels = levels_of(reading);
    if (levels.empty()) return std::nullopt;
    // Equal levels add nothing, however long ago the last point was. Different ones need 300
    // seconds, and 299 are too few.
    if (previous &&
        (levels == previous->fields.levels ||
         observed_at - cloud::believed(previous->fields.observed_at, observed_at) < kSamplePause)) {
        return std::nullopt;
    }
    // Full counts as charging, and one such component is enough for the whole sample.
    const bool charging = std::ranges::any_of(reading.fields.components, [](const auto& component) {
        return component.charge_state == ChargeState::Charging || component.charge_state == ChargeState::Full;
    });
    // make checks the levels, so 101 percent comes back as an error and not as an empty result.
    return model::BatterySample::make(reading.id, observed_at, std::move(levels), charging);
}

}  // namespace pelisto::fleet
