/*
 * Checks host_components against a table of power states, then follows a reader through a made-up
 * power supply folder. The files under BAT0 are changed between readings, and the loop's virtual
 * time makes the ten-second beat exact, so the expected moments can be compared for equality.
 */
#include "fleet/host_battery.h"

#include "async/async.h"
#include "base/file.h"
#include "base/json.h"
#include "base/testing.h"

#include <chrono>

#include <gtest/gtest.h>

namespace pelisto::fleet {
namespace {

using namespace std::chrono_literals;
using model::ChargeState;
using pelisto::testing::LogCapture;
using pelisto::testing::TestFolder;

TEST(HostBattery, IsToldAsOneComponent) {
    constexpr auto kUnknown = std::nullopt;
    struct Case {
        platform::PowerStatus status;
        std::optional<model::BatteryComponent> component;
    };
    // The status values stand for external power, charging, level, seconds left and, where given,
    // full. Nearly all cases carry seconds left, but only the discharging ones may pass them on.
    for (const auto& [status, component] : {
             Case{{true, true, 57, 600}, {{.level_percent = 57, .charge_state = ChargeState::Charging}}},
             Case{{true, true, kUnknown, 600}, {{.charge_state = ChargeState::Charging}}},
             Case{{false, false, 42, 3600},
                  {{.level_percent = 42,
                    .charge_state = ChargeState::Discharging,
                    .time_to_empty_seconds = 3600}}},
             Case{{false, false, kUnknown, 600},
                  {{.charge_state = ChargeState::Discharging, .time_to_empty_seconds = 600}}},
             Case{{true, false, 100, 600}, {{.level_percent = 100, .charge_state = ChargeState::Full}}},
             Case{{true, false, 99, 600}, {{.level_percent = 99, .charge_state = ChargeState::NotCharging}}},
             Case{{true, false, 98, 600, true}, {{.level_percent = 98, .charge_state = ChargeState::Full}}},
             Case{{true, false, kUnknown, 600}, kUnknown},
             Case{{kUnknown, false, 42, 600}, {{.level_percent = 42}}},
             Case{{kUnknown, false, kUnknown, 600}, kUnknown},
         }) {
        const auto components = host_components(status);
        EXPECT_EQ(components, component ? std::vector{*component} : std::vector<model::BatteryComponent>());
    }
}

// A laptop's battery that is used, taken out and put back.
async::Task<> follow_battery() {
    const TestFolder folder;
    const std::filesystem::path supplies = folder / "power_supply";
    const auto put = [&](const char* attribute, const char* text) {
        EXPECT_TRUE(make_folder(supplies / "BAT0") && replace_file(supplies / "BAT0" / attribute, text));
    };
    // Nothing is there yet, so the returned function is empty. The decision is made at the call,
    // which is why detection is repeated once the files exist.
    EXPECT_FALSE(detect_host_battery(supplies));
    put("type", "Battery");
    put("status", "Discharging");
    put("capacity", "42");
    const BatteryReader reader = detect_host_battery(supplies);
    Readings<model::BatteryComponent> stream = reader();
    const auto level = [](const auto& reading) { return reading->value().at(0).level_percent; };

    // The first tick is due at once, hence 0 s on the clock.
    auto reading = co_await stream.next();
    EXPECT_EQ(level(reading), 42);
    EXPECT_EQ(async::MonoClock::now().time_since_epoch(), 0s);

    put("capacity", "41");
    co_await async::sleep(25s);
    reading = co_await stream.next();  // the one that was due is taken at once, the others never
    EXPECT_EQ(level(reading), 41);
    EXPECT_EQ(async::MonoClock::now().time_since_epoch(), 25s);

    // The beat keeps to multiples of ten seconds from the start: after the late reading at 25 s
    // the next is due at 30 s, not 35 s. A battery that is absent gives a reading without
    // components.
    put("present", "0");
    reading = co_await stream.next();
    EXPECT_EQ(reading->value().size(), 0);
    EXPECT_EQ(async::MonoClock::now().time_since_epoch(), 30s);

    // The capture has to stand before the failing reading, which comes at 40 s. An ordinary file
    // in place of the folder is what makes the query fail with "Not a directory".
    const LogCapture log;
    std::filesystem::rename(supplies, folder / "away");
    EXPECT_TRUE(create_file(supplies, ""));
    reading = co_await stream.next();
    EXPECT_EQ(reading->error().text(), "Temporary failure: Windows power status is unavailable");
    EXPECT_TRUE(log.contains("Windows power status is unavailable error=\"Not a directory\""));

    std::filesystem::remove(supplies);
    std::filesystem::rename(folder / "away", supplies);
    put("present", "1");
    // The error didn't end the stream: with the folder back, the tick at 50 s reads the old
    // capacity again.
    reading = co_await stream.next();
    EXPECT_EQ(level(reading), 41);
    EXPECT_EQ(async::MonoClock::now().time_since_epoch(), 50s);
}

TEST(HostBattery, IsReadEveryTenSeconds) {
    async::Loop(async::Loop::Time::Virtual).run(follow_battery());
}

}  // namespace
}  // namespace pelisto::fleet
