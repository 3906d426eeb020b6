/*
 * Checks the battery elements and texts with tables of cases that pair an input with what should
 * come out. Elements are compared through read(), whose result has their texts line by line, and
 * rings by equality with one built in the table. Many inputs sit right where the result changes,
 * such as the limits of colour, freshness and rounding.
 */
#include "desktop/view_battery.h"

#include "desktop/icons.h"
#include "desktop/testing.h"

#include <chrono>

namespace pelisto::desktop {
namespace {

using namespace std::chrono_literals;
using model::ChargeState;
using model::ComponentRole;
using ui_core::BatteryComponentView;
using ui_core::BatteryView;

// The other fields keep their defaults; the expected rings below count on the reading not being
// stale.
BatteryView battery(std::vector<BatteryComponentView> components) {
    return {.components = std::move(components)};
}

TEST(Battery, ShowsItsLowestLevelInAList) {
    struct Case {
        std::vector<BatteryComponentView> components;
        const char* read;
        std::optional<Element> ring;
    };
    // 11 and 21 lie just above the limits in level_color(), and 5 while charging shows that
    // charging decides the colour.
    for (const auto& [components, shown, ring] : {
             // The lowest level stands in the middle, so taking the first or the last would fail.
             Case{{{.level_percent = 40}, {.level_percent = 9}, {.level_percent = 80}},
                  "%9\n",
                  battery_ring(9, ColorRole::Error, false, 35)},
             Case{{{.level_percent = 11}}, "%11\n", battery_ring(11, ColorRole::Tertiary, false, 35)},
             Case{{{.level_percent = 21}}, "%21\n", battery_ring(21, ColorRole::Primary, false, 35)},
             Case{{{.level_percent = 5, .charge_state = ChargeState::Charging}},
                  "ϟ\n%5\n",
                  battery_ring(5, ColorRole::Secondary, false, 35)},
             Case{{{.charge_state = ChargeState::Charging}}, "ϟ\n", std::nullopt},
             Case{{{.charge_state = ChargeState::Full}}, "", std::nullopt},
         }) {
        const std::optional<Element> badge = battery_badge(battery(components), 35);
        EXPECT_EQ(badge ? read(*badge) : "", shown);
        // Without a level there is no ring to compare: the first child is then the charging sign,
        // or there is no badge at all.
        if (ring) EXPECT_EQ(badge->children.front(), *ring);
    }
}

TEST(Battery, TellsWhatEachComponentReports) {
    // 119 and 59 seconds show that minutes are rounded down, to 1 and 0, and -5 tenths that sign
    // and fraction survive.
    const BatteryComponentView all{.level_percent = 50,
                                   .charge_state = ChargeState::Charging,
                                   .charge_rate_milliwatts = 1500,
                                   .health_percent = 97,
                                   .temperature_deci_celsius = -5,
                                   .time_to_full_seconds = 119,
                                   .time_to_empty_seconds = 59};
    const BatteryComponentView left{.role = ComponentRole::Left};
    // An unknown state has an empty title, so this component has as little to show as the left
    // one. Side by side, both still get a card.
    const BatteryComponentView right{.role = ComponentRole::Right, .charge_state = ChargeState::Unknown};
    for (const auto& [components, shown] : {
             std::pair(
                 std::vector{all},
                 "%50\nAna pil\nŞarj oluyor · Sağlık %97 · -0.5 °C · 1.50 W · Doluma 1 dk · Kalan 0 dk\n"),
             std::pair(std::vector{left}, "Pil ölçümü bildirilmedi.\n"),
             std::pair(std::vector{left, right}, "Sol\nBildirilmedi\nSağ\nBildirilmedi\n"),
         }) {
        EXPECT_EQ(read(battery_values(battery(components))), shown);
    }
}

TEST(Battery, TellsHowOldAReadingIs) {
    const Timestamp now = ui_core::Household().now;
    // A reading stays fresh for 35 minutes here, so one nanosecond more changes the first words
    // while the age still reads 35. The age of -10s puts the reading ahead of now.
    for (const auto& [age, text] : {
             std::pair<Duration, const char*>(-10s, "Ölçüm · Az önce"),
             std::pair<Duration, const char*>(59s, "Ölçüm · Az önce"),
             std::pair<Duration, const char*>(60s, "Ölçüm · 1 dk önce"),
             std::pair<Duration, const char*>(35min, "Ölçüm · 35 dk önce"),
             std::pair<Duration, const char*>(35min + 1ns, "Son bilinen · 35 dk önce"),
             std::pair<Duration, const char*>(1h, "Son bilinen · 1 sa önce"),
             std::pair<Duration, const char*>(48h, "Son bilinen · 2 gün önce"),
         }) {
        const BatteryView reading{.observed_at = now - age, .fresh_until = now - age + 35min};
        EXPECT_EQ(battery_freshness(reading, now), text);
    }
}

TEST(Battery, ComparesTheLastTwoMeasurements) {
    // Short names for the table. The role Case is written out there, since that name belongs to
    // the struct below.
    constexpr auto Main = ComponentRole::Main;
    constexpr auto Left = ComponentRole::Left;
    constexpr auto Right = ComponentRole::Right;
    const auto at = [](int minute, model::BatteryLevels levels) {
        return model::BatterySample{.fields = {.observed_at = Timestamp() + std::chrono::minutes(minute),
                                               .levels = std::move(levels)}};
    };
    struct Case {
        std::vector<model::BatterySample> samples;
        std::optional<std::string> summary;
    };
    // Two samples of the same minute aren't two measurements. The third case lists the newest
    // first. In the fourth the later of each pair counts, so 50 is compared with 50 and not 10
    // with 70. The last has no component in common.
    for (const auto& [samples, summary] : {
             Case{{}, {}},
             Case{{at(1, {{Main, 50}}), at(1, {{Main, 40}})}, {}},
             Case{{at(2, {{Left, 78}, {Right, 69}}),
                   at(1, {{Left, 80}, {Right, 70}, {ComponentRole::Case, 55}})},
                  "Son iki ölçüm · %70 → %69 (-1 puan)"},
             Case{{at(1, {{Main, 10}}), at(1, {{Main, 50}}), at(2, {{Main, 70}}), at(2, {{Main, 50}})},
                  "Son iki ölçüm · %50 → %50 (+0 puan)"},
             Case{{at(1, {{Left, 80}}), at(2, {{Right, 70}})}, {}},
         }) {
        EXPECT_EQ(history_summary(samples), summary);
    }
}

}  // namespace
}  // namespace pelisto::desktop
