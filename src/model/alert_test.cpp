/*
 * Checks the JSON form of an alert, its validation and its claims. The tests start from one valid
 * alert, raised at a fixed time, and change just the fields in question. Times are passed in, not
 * read from a clock, so the limits can be tried to the nanosecond.
 */
#include "model/alert.h"

#include "base/json_testing.h"

#include <chrono>
#include <functional>

#include <gtest/gtest.h>

namespace pelisto::model {
namespace {

using namespace std::chrono_literals;

const Timestamp kRaised = *Timestamp::parse("2025-03-01T09:30:00Z");

BatteryAlert alert() {
    // The optional fields stay empty, so nobody has claimed it. Its lifetime is the longest that
    // validate() accepts, which is why one more nanosecond breaks it below.
    return {.source_id = *SourceId::parse("acc_22222222222222222222222222222222"),
            .kind = AlertKind::Critical,
            .raised_at = kRaised,
            .raised_by = *DeviceId::parse("11111111111111111111111111111111"),
            .expire_at = kRaised + 24h};
}

BatteryAlert changed(const std::function<void(BatteryAlert&)>& change) {
    BatteryAlert changed = alert();
    change(changed);
    return changed;
}

TEST(Alert, HasAllItsKeysInJson) {
    const std::string whole =
        R"({"sourceId":"acc_22222222222222222222222222222222","kind":"FULL","levelPercent":100,)"
        R"("raisedAt":"2025-03-01T09:30:00Z","raisedBy":"11111111111111111111111111111111",)"
        R"("claimedBy":"33333333333333333333333333333333","claimedAt":"2025-03-01T09:31:00Z",)"
        R"("shownAt":"2025-03-01T09:32:00Z","dismissedAt":"2025-03-01T09:33:00Z",)"
        R"("clearedAt":"2025-03-01T09:34:00Z","expireAt":"2025-03-02T09:30:00Z"})";
    json::text<BatteryAlert>(whole, whole);
    // Unknown members are passed over and the order doesn't matter. Optional fields that are left
    // out come back as null, in the order of the table.
    json::text<BatteryAlert>(
        R"({"expireAt":"2025-03-02T09:30:00Z","note":[],"sourceId":"acc_22222222222222222222222222222222",)"
        R"("kind":"LOW","raisedAt":"2025-03-01T09:30:00Z","raisedBy":"11111111111111111111111111111111"})",
        R"({"sourceId":"acc_22222222222222222222222222222222","kind":"LOW","levelPercent":null,)"
        R"("raisedAt":"2025-03-01T09:30:00Z","raisedBy":"11111111111111111111111111111111",)"
        R"("claimedBy":null,"claimedAt":null,"shownAt":null,"dismissedAt":null,"clearedAt":null,)"
        R"("expireAt":"2025-03-02T09:30:00Z"})");
    // As a tree the members are sorted by name, unlike in the text above, which keeps the order of
    // the table.
    EXPECT_EQ(*json::write_text(*json::write_tree(alert())),
              R"({"claimedAt":null,"claimedBy":null,"clearedAt":null,"dismissedAt":null,)"
              R"("expireAt":"2025-03-02T09:30:00Z","kind":"CRITICAL","levelPercent":null,)"
              R"("raisedAt":"2025-03-01T09:30:00Z","raisedBy":"11111111111111111111111111111111",)"
              R"("shownAt":null,"sourceId":"acc_22222222222222222222222222222222"})");

    json::text<BatteryAlert>("{}", "missing field `sourceId`");
    // The unknown kind is reported although sourceId is missing too: values are judged as they are
    // read, and missing fields afterwards.
    json::text<BatteryAlert>(R"({"kind":"EMPTY"})",
                             "unknown variant `EMPTY`, expected one of `LOW`, `CRITICAL`, `FULL`");
    json::text<BatteryAlert>(R"({"levelPercent":50.0})",
                             "invalid type: floating point `50.0`, expected an integer");
    // A list may stand for the record, with one element for each field of the table. The number in
    // this message grows with the table.
    json::text<BatteryAlert>("[]", "invalid length 0, expected struct BatteryAlert with 11 elements");
}

TEST(Alert, KeepsItsRules) {
    struct Case {
        std::function<void(BatteryAlert&)> change;
        std::string broken;
    };
    // Each case names the rule that it breaks, or nothing if the alert stays valid. With two
    // broken rules the first check counts, so the order of the checks in validate() matters.
    const auto cases = std::to_array<Case>({
        {[](auto& alert) { alert.level_percent = 0; }, ""},
        {[](auto& alert) { alert.level_percent = -1; }, "levelPercent"},
        {[](auto& alert) {
             // The claim lacks its device as well, but the level is checked first.
             alert.level_percent = 101;
             alert.claimed_at = kRaised;
         },
         "levelPercent"},
        {[](auto& alert) { alert.claimed_at = kRaised; }, "alert claim"},
        {[](auto& alert) { alert.claimed_by = DeviceId(); }, "alert claim"},
        {[](auto& alert) { alert.shown_at = kRaised; }, "shownAt without claim"},
        {[](auto& alert) { alert.cleared_at = alert.dismissed_at = kRaised; }, ""},
        {[](auto& alert) { alert.expire_at = kRaised + 24h + 1ns; }, "alert lifetime"},
        {[](auto& alert) { alert.expire_at = kRaised; }, "alert lifetime"},
    });
    for (const Case& expected : cases) {
        const Validated valid = changed(expected.change).validate();
        EXPECT_EQ(valid ? "" : valid.error().what(), expected.broken);
    }
}

TEST(Alert, IsClaimedByOneDeviceAtATime) {
    const auto claimable = [](const std::function<void(BatteryAlert&)>& change) {
        // The alert is looked at an hour after it was raised, so a claim made at that moment has
        // long lapsed.
        return changed(change).is_claimable(kRaised + 1h);
    };
    const auto claimed = [&](Duration ago) {
        // Only the time is set, since is_claimable() doesn't look at who holds the claim.
        return claimable([&](BatteryAlert& alert) { alert.claimed_at = kRaised + 1h - ago; });
    };
    EXPECT_TRUE(alert().is_claimable(kRaised));
    // Exactly two minutes are still within the claim, and a nanosecond more ends it.
    EXPECT_FALSE(claimed(120s));
    EXPECT_TRUE(claimed(120s + 1ns));
    // The claim lies ten seconds ahead, as it may when the clocks of two devices differ.
    EXPECT_FALSE(claimed(-10s));
    // The claim itself has lapsed here, so it is the showing that rules out another one.
    EXPECT_FALSE(claimable([](auto& alert) { alert.claimed_at = alert.shown_at = kRaised; }));
    EXPECT_FALSE(claimable([](auto& alert) { alert.dismissed_at = kRaised; }));
    EXPECT_FALSE(claimable([](auto& alert) { alert.cleared_at = kRaised; }));
    EXPECT_EQ(alert().id(), "acc_22222222222222222222222222222222__CRITICAL");
}

}  // namespace
}  // namespace pelisto::model
