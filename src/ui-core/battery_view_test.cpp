#include "ui-core/battery_view.h"

#include "model/device.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

using model::ChargeState;

TEST(BatteryView, ColoursEachBatteryByItsCharge) {
    struct Case {
        std::optional<std::int32_t> level;
        std::optional<ChargeState> charge_state;
        ColorRole accent;
        float tint_alpha = 0;
    };
    for (const auto& [level, charge_state, accent, tint_alpha] : {
             Case{5, ChargeState::Charging, ColorRole::Secondary, 0.08F},
             Case{{}, ChargeState::Charging, ColorRole::Secondary, 0.08F},
             Case{10, ChargeState::Discharging, ColorRole::Error},
             Case{11, {}, ColorRole::Tertiary},
             Case{20, ChargeState::Full, ColorRole::Tertiary},
             Case{21, {}, ColorRole::Primary},
             Case{{}, {}, ColorRole::Primary},
         }) {
        const Tone tone =
            BatteryComponentView::build({.level_percent = level, .charge_state = charge_state}).tone;
        EXPECT_EQ(tone.accent, accent) << level.value_or(-1);
        EXPECT_EQ(tone.tint_alpha, tint_alpha) << level.value_or(-1);
    }
}

TEST(BatteryView, GoesStaleWithItsReporter) {
    const Timestamp now = *Timestamp::from_unix(1'000'000);
    const model::DeviceRecord reporter{{}, {.last_seen_at = now - std::chrono::hours(1)}};
    const auto view = BatteryView::build({{}, {.observed_at = now}}, reporter, now);
    EXPECT_EQ(view.observed_at, now);
    EXPECT_EQ(view.fresh_until, now - std::chrono::minutes(25));
    EXPECT_TRUE(view.stale);
    EXPECT_FALSE(BatteryView::build({{}, {.observed_at = now}}, reporter, view.fresh_until).stale);
}

}  // namespace
}  // namespace pelisto::ui_core
