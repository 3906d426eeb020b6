#include "ui-core/battery_view.h"

#include "base/json.h"

namespace pelisto::ui_core {

using json::field;

namespace {

constexpr std::int32_t kCriticalPercent = 10;
constexpr std::int32_t kLowPercent = 20;

Tone tone_of(const model::BatteryComponent& component) {
    if (component.charge_state == model::ChargeState::Charging) {
        return {.tint = ColorRole::SecondaryContainer, .tint_alpha = 0.08F, .accent = ColorRole::Secondary};
    }
    const auto level = component.level_percent;
    if (level && *level <= kCriticalPercent) return {.accent = ColorRole::Error};
    if (level && *level <= kLowPercent) return {.accent = ColorRole::Tertiary};
    return {.accent = ColorRole::Primary};
}

}  // namespace

constinit const json::Record BatteryComponentView::json_table{
    "BatteryComponentView",
    {
        field<&BatteryComponentView::role>("role"),
        field<&BatteryComponentView::level_percent>("level_percent"),
        field<&BatteryComponentView::charge_state>("charge_state"),
        field<&BatteryComponentView::charge_rate_milliwatts>("charge_rate_milliwatts"),
        field<&BatteryComponentView::health_percent>("health_percent"),
        field<&BatteryComponentView::temperature_deci_celsius>("temperature_deci_celsius"),
        field<&BatteryComponentView::time_to_full_seconds>("time_to_full_seconds"),
        field<&BatteryComponentView::time_to_empty_seconds>("time_to_empty_seconds"),
        field<&BatteryComponentView::tone>("tone"),
    }};

constinit const json::Record BatteryView::json_table{"BatteryView",
                                                     {
                                                         field<&BatteryView::source>("source"),
                                                         field<&BatteryView::observed_at>("observed_at"),
                                                         field<&BatteryView::fresh_until>("fresh_until"),
                                                         field<&BatteryView::stale>("stale"),
                                                         field<&BatteryView::components>("components"),
                                                     }};

BatteryComponentView BatteryComponentView::build(const model::BatteryComponent& component) {
    return {.role = component.role,
            .level_percent = component.level_percent,
            .charge_state = component.charge_state,
            .charge_rate_milliwatts = component.charge_rate_milliwatts,
            .health_percent = component.health_percent,
            .temperature_deci_celsius = component.temperature_deci_celsius,
            .time_to_full_seconds = component.time_to_full_seconds,
            .time_to_empty_seconds = component.time_to_empty_seconds,
            .tone = tone_of(component)};
}

BatteryView BatteryView::build(const model::BatterySource& source, const model::DeviceRecord& reporter,
                               Timestamp now) {
    BatteryView view{.source = source.id,
                     .observed_at = source.fields.observed_at,
                     .fresh_until = source.fresh_until(reporter),
                     .stale = !source.is_fresh(reporter, now)};
    view.components.reserve(source.fields.components.size());
    for (const model::BatteryComponent& component : source.fields.components) {
        view.components.push_back(BatteryComponentView::build(component));
    }
    return view;
}

}  // namespace pelisto::ui_core
