/*
 * Turns the platform's power status into battery components and offers them as a stream. Whether
 * there is a battery is asked once, in detect_host_battery; the reader it returns starts a new
 * stream on each call. A reading waits for its tick, queries the status off the loop and passes it
 * through host_components.
 */
#include "fleet/host_battery.h"

#include "async/async.h"
#include "async/blocking.h"
#include "base/log.h"

#include <chrono>
#include <memory>

namespace pelisto::fleet {
namespace {

using engine::EngineError;
using model::ChargeState;
using Reading = engine::EngineResult<std::vector<model::BatteryComponent>>;

constexpr Duration kPeriod = std::chrono::seconds(10);

std::optional<ChargeState> charge_state(const platform::PowerStatus& status) {
    // Charging is asked first, so it holds even where external power is unknown.
    if (status.charging) return ChargeState::Charging;
    if (!status.external_power) return std::nullopt;
    if (!*status.external_power) return ChargeState::Discharging;
    return status.full || status.level_percent == 100 ? ChargeState::Full : ChargeState::NotCharging;
}

// Both arguments are taken by value, so they live in the coroutine's frame while it is suspended.
async::Task<std::optional<Reading>> next_reading(std::shared_ptr<async::Interval> times,
                                                 std::filesystem::path power_supplies) {
    co_await times->tick();
    const auto status = co_await async::run_blocking(
        [power_supplies = std::move(power_supplies)] { return platform::power_status(power_supplies); });
    if (!status) {
        log::warn("pelisto_desktop_platform::windows::battery", "Windows power status is unavailable",
                  {{"error", status.error().message()}});
        co_return std::unexpected(EngineError::Temporary("Windows power status is unavailable"));
    }
    // No status without an error gives an empty list, not a failure.
    co_return *status ? host_components(**status) : std::vector<model::BatteryComponent>();
}

}  // namespace

std::vector<model::BatteryComponent> host_components(const platform::PowerStatus& status) {
    const auto state = charge_state(status);
    const bool in_use = state == ChargeState::Charging || state == ChargeState::Discharging;
    // Without a level, Full and NotCharging tell nothing worth passing on.
    if (!status.level_percent && !in_use) return {};
    model::BatteryComponent battery{.level_percent = status.level_percent, .charge_state = state};
    if (state == ChargeState::Discharging) battery.time_to_empty_seconds = status.seconds_left;
    return {battery};
}

BatteryReader detect_host_battery(const std::filesystem::path& power_supplies) {
    if (!platform::has_battery(power_supplies)) return nullptr;
    return [power_supplies] {
        // The interval is made per stream and shared by its readings, which keeps them on one
        // beat.
        return Readings<model::BatteryComponent>(
            [times = std::make_shared<async::Interval>(kPeriod), power_supplies] {
                return next_reading(times, power_supplies);
            });
    };
}

}  // namespace pelisto::fleet
