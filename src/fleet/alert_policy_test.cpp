/*
 * Checks the three decisions of the alert policy, mostly at the borders where an answer changes.
 * Two small builders make the readings, and tables of cases go through action and should_publish,
 * while history_sample is checked call by call. All times are offsets from one fixed moment, so
 * the results don't depend on the machine's clock.
 */
#include "fleet/alert_policy.h"

#include "model/ids_testing.h"

#include <string_view>

#include <gtest/gtest.h>

namespace pelisto::fleet {
namespace {

using namespace std::chrono_literals;
using enum model::ChargeState;
using enum AlertAction;
using model::BatteryComponent;
using model::BatterySource;
using model::SourceKind;

const Timestamp kNow = *Timestamp::parse("2025-03-01T09:30:00Z");

BatterySource source(std::vector<BatteryComponent> components, SourceKind kind = SourceKind::Self,
                     Timestamp observed_at = kNow) {
    // The id is the same for every source, whatever its kind, so samples made from them can be
    // compared with the points built by hand.
    return {model::accessory_id(1),
            {.kind = kind, .components = std::move(components), .observed_at = observed_at}};
}

// Without a state the field stays empty, which is not the same as Unknown: should_publish sees a
// change between the two.
BatteryComponent battery(std::optional<std::int32_t> level, std::optional<model::ChargeState> state = {},
                         model::ComponentRole role = model::ComponentRole::Main) {
    return {.role = role, .level_percent = level, .charge_state = state};
}

TEST(AlertPolicy, DecidesByTheStrongestComponent) {
    const auto right = model::ComponentRole::Right;
    // The last three columns are the expected answers for each kind of alert. An accessory at 15
    // that tells no state counts as draining: that is below 20, so low is raised, and not more
    // than 5 above 10, so critical holds.
    const struct {
        std::string_view what;
        BatterySource source;
        AlertAction low, critical, full;
    } cases[] = {
        {"nothing", source({}), Clear, Clear, Clear},
        {"at the threshold", source({battery(20, Discharging)}), Raise, Clear, Clear},
        {"just above", source({battery(25, NotCharging)}), Hold, Clear, Hold},
        {"an accessory that rests", source({battery(99, NotCharging)}, SourceKind::Accessory), Clear, Clear,
         Clear},
        {"recovered", source({battery(26, Discharging)}), Clear, Clear, Clear},
        {"critical", source({battery(10, Discharging)}), Raise, Raise, Clear},
        {"plugged in", source({battery(5, Charging)}), Clear, Clear, Hold},
        {"almost full", source({battery(99, Charging)}), Clear, Clear, Hold},
        {"charged", source({battery(100, Charging)}), Clear, Clear, Raise},
        {"full by its own word", source({battery(80, Full)}), Clear, Clear, Raise},
        {"no level", source({battery({}, Discharging)}), Hold, Hold, Clear},
        {"a device that doesn't tell", source({battery(5)}), Hold, Hold, Hold},
        {"nor does it so", source({battery(5, Unknown)}), Hold, Hold, Hold},
        {"an accessory that doesn't", source({battery(15)}, SourceKind::Accessory), Raise, Hold, Clear},
        {"one of two", source({battery(50, Charging), battery(9, Discharging, right)}), Raise, Raise, Hold},
        {"neither", source({battery(50, Charging), battery(40, Discharging, right)}), Clear, Clear, Hold},
    };
    for (const auto& it : cases) {
        // The default policy, with 20, 10 and 100 percent, on which the levels in the table rest.
        const BatteryAlertPolicy policy;
        EXPECT_EQ(policy.action(it.source, model::AlertKind::Low), it.low) << it.what;
        EXPECT_EQ(policy.action(it.source, model::AlertKind::Critical), it.critical) << it.what;
        EXPECT_EQ(policy.action(it.source, model::AlertKind::Full), it.full) << it.what;
    }
}

TEST(AlertPolicy, WritesReadingsWhenTheyMatter) {
    // newer is how much later the reading was taken than the previous one, and since_written how
    // long after the last write the decision falls. Both may be negative, which stands for an
    // earlier time that lies ahead of now.
    const struct {
        std::string_view what;
        BatteryComponent component;
        Duration newer, since_written;
        bool expected;
    } cases[] = {
        {"older", battery(50, Charging), -1s, 1h, false},
        {"another state", battery(50, Charging), 0s, 0s, true},
        {"told to be unknown", battery(50, Unknown), 0s, 0s, true},
        {"another level too soon", battery(49), 1s, 1999ms, false},
        {"another level", battery(49), 0s, 2s, true},
        {"the same too soon", battery(50), 899s, 1h, false},
        {"the same", battery(50), 900s, 900s, true},
        {"the very same", battery(50), 0s, 1h, false},
        {"the same, and the last time was a wrong one", battery(50), -1h, -1h, true},
        {"another level, and the last time was a wrong one", battery(49), -1h, -1h, true},
    };
    for (const auto& it : cases) {
        const BatterySource next = source({it.component}, SourceKind::Self, kNow + it.newer);
        // The previous reading has 50 percent and no state, so a row with any state is a changed
        // one and needs no pause, even at 0 seconds.
        EXPECT_EQ(should_publish(next, source({battery(50)}), kNow, kNow + it.since_written), it.expected)
            << it.what;
    }
}

TEST(AlertPolicy, KeepsPointsOfHistoryApart) {
    const BatterySource reading = source({battery(50, Full)});
    // The points are built as charging because the reading is Full, which history_sample counts as
    // such.
    const auto point = [](Duration before, std::int32_t level) {
        return *model::BatterySample::make(model::accessory_id(1), kNow - before,
                                           {{model::ComponentRole::Main, level}}, true);
    };
    EXPECT_EQ(history_sample(reading, std::nullopt), point(0s, 50));
    // Exactly 300 seconds are enough, and one second less is not.
    EXPECT_EQ(history_sample(reading, point(300s, 51)), point(0s, 50));
    EXPECT_EQ(history_sample(reading, point(299s, 51)), std::nullopt);
    // Far enough apart in time, but the level is the same.
    EXPECT_EQ(history_sample(reading, point(300s, 50)), std::nullopt);
    EXPECT_EQ(history_sample(source({battery({}, Full)}), std::nullopt), std::nullopt);
    // The result itself is false only for an error, so this tells the invalid level apart from a
    // reading that adds no point.
    EXPECT_FALSE(history_sample(source({battery(101)}), std::nullopt));
}

}  // namespace
}  // namespace pelisto::fleet
