/*
 * Plays the life of a battery alert on a TestFleet, whose devices share one store: the race for
 * the claim, showing, lapse, clearing and refusal. Each scenario is a coroutine that play runs
 * from its TEST. The scenarios pass their own times to the calls, so they can step past a limit
 * without waiting, and they read the stored document or the log of requests to see what was really
 * done. Taking the log empties it, so it is taken once before the calls that are to be judged.
 */
#include "cloud/repository_alerts.h"

#include "cloud/repository_testing.h"
#include "model/battery.h"
#include "model/ids_testing.h"

#include <array>
#include <random>

#include <gmock/gmock.h>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;
using async::Task;
using model::accessory_id;
using model::BatteryAlert;
using model::device_id;
using ::testing::AllOf;
using ::testing::Contains;
using testing::failure_of;
using ::testing::HasSubstr;
using ::testing::Not;
using testing::play;
using testing::TestFleet;

const std::string kId = BatteryAlert::id_for(accessory_id(1), model::AlertKind::Low);

// A fresh episode, which runs for an hour from the moment of this call. The fields for claim,
// showing, dismissal and clearing stay unset, or raise_alert would refuse it.
BatteryAlert low_battery() {
    const Timestamp now = async::utc_now();
    return {.source_id = accessory_id(1),
            .kind = model::AlertKind::Low,
            .level_percent = 9,
            .raised_at = now,
            .raised_by = device_id(1),
            .expire_at = now + 1h};
}

std::string stored(const TestFleet& fleet) {
    return fleet.stored("alerts/" + kId);
}

// The first device reports the battery of a mouse.
void add_mouse(TestFleet& fleet) {
    // Without this record raise_alert ends with NotFound, since its guard looks for the reporter
    // of the source.
    fleet.put("batteries/" + std::string(accessory_id(1).text()), testing::mouse_of(1));
}

// All orders in which the requests of two devices can reach the store, with and without transactions.
Task<> race_for_an_alert(TestFleet& fleet) {
    // The default seed is fixed, so the delays are drawn from the same sequence in each run.
    std::minstd_rand random;
    std::array<int, 2> won{};
    for (int round = 0; round < 400; ++round) {
        // Even rounds commit in a transaction, odd ones rely on the checks sent with the commit;
        // each way gets 200 rounds.
        fleet.cloud().documents.has_transactions = round % 2 == 0;
        // Put straight into the store, this wipes out the claim of the round before.
        fleet.put("alerts/" + kId, low_battery());
        fleet.cloud().delay = [&] { return std::chrono::microseconds(random() % 1000); };
        // Both devices claim at the same time, so only the order of their requests can decide.
        const Timestamp now = async::utc_now();
        const auto [first, second] =
            co_await async::join(claim_alert(fleet.device(1), kId, device_id(1), now),
                                 claim_alert(fleet.device(2), kId, device_id(2), now));
        // The delay refers to `random`, which ends with this coroutine.
        fleet.cloud().delay = nullptr;
        const int winner = first.value() ? 1 : 2;
        EXPECT_NE(first.value(), second.value()) << round;
        // The document must name the device that was told it had won; the inequality above rules
        // out two winners or none.
        EXPECT_THAT(stored(fleet), HasSubstr(R"("claimedBy":{"stringValue":")" + model::digits(winner)));
        ++won[winner - 1];
    }
    // An even split would be about 200 each. A device with 100 wins or fewer would mean that one
    // order was hardly tried.
    EXPECT_THAT(won, ::testing::Each(::testing::Gt(100)));
}

TEST(BatteryAlerts, AreWonByExactlyOneDevice) {
    play(race_for_an_alert);
}

Task<> show_an_alert(TestFleet& fleet) {
    add_mouse(fleet);
    const Timestamp now = async::utc_now();
    EXPECT_TRUE((co_await raise_alert(fleet.device(1), low_battery())).value());
    EXPECT_TRUE((co_await claim_alert(fleet.device(1), kId, device_id(1), now)).value());

    EXPECT_EQ(failure_of(co_await mark_alert_shown(fleet.device(2), kId, now)), "RuleDenied");
    EXPECT_TRUE(co_await mark_alert_shown(fleet.device(1), kId, now));
    fleet.cloud().take_log();
    EXPECT_TRUE(co_await mark_alert_shown(fleet.device(1), kId, now + 1s));
    // The repeat succeeds but commits nothing, so the first shownAt is kept.
    EXPECT_THAT(fleet.cloud().take_names(), Not(Contains("POST documents:commit")));
    // Ten minutes is past the two that a claim lasts but within the hour of the alert, so it is
    // the showing that bars a new claim.
    EXPECT_FALSE((co_await claim_alert(fleet.device(2), kId, device_id(2), now + 10min)).value());
}

TEST(BatteryAlerts, AreShownByWhoHoldsTheClaim) {
    play(show_an_alert);
}

Task<> let_a_claim_lapse(TestFleet& fleet) {
    add_mouse(fleet);
    const auto claim = [&](int device, Timestamp now) {
        return claim_alert(fleet.device(device), kId, device_id(device), now);
    };
    const Timestamp start = async::utc_now();
    EXPECT_FALSE((co_await claim(2, start)).value()) << "there is none";
    co_await raise_alert(fleet.device(1), low_battery());

    // This holds only if the clock has not moved since `start`; otherwise the alert would expire
    // later than `start + 1h`.
    EXPECT_FALSE((co_await claim(2, start + 1h)).value()) << "expired at that moment";
    EXPECT_TRUE((co_await claim(2, start)).value());
    // The 999 ns are cut off, which leaves exactly two minutes, and the claim still stands. One
    // microsecond more and it has lapsed.
    EXPECT_FALSE((co_await claim(1, start + 2min + 999ns)).value()) << "compared as it is stored";
    EXPECT_TRUE((co_await claim(1, start + 2min + 1us)).value());
    // The claim has passed to device 1, so the former holder can no longer report the alert as
    // shown.
    EXPECT_EQ(failure_of(co_await mark_alert_shown(fleet.device(2), kId, start + 3min)), "RuleDenied");

    fleet.cloud().take_log();
    EXPECT_EQ(failure_of(co_await claim_alert(fleet.device(2), kId, device_id(1), start)), "RuleDenied");
    EXPECT_EQ(failure_of(co_await claim_alert(fleet.device(2), "../devices/x", device_id(2), start)),
              R"(InvalidInput("alert ID"))");
    // Both refusals came before any request, the second before the ID could become part of a path.
    EXPECT_TRUE(fleet.cloud().take_names().empty());
}

TEST(BatteryAlerts, PassToAnotherDeviceWhenTheirClaimLapses) {
    play(let_a_claim_lapse);
}

Task<> raise_and_clear(TestFleet& fleet) {
    add_mouse(fleet);
    const FirestoreFleetRepository reporter = fleet.device(1);
    const Timestamp start = async::utc_now();
    EXPECT_TRUE(co_await clear_alert(fleet.device(2), kId, start)) << "there is none";
    co_await raise_alert(reporter, low_battery());
    co_await claim_alert(fleet.device(2), kId, device_id(2), start);

    BatteryAlert next = low_battery();
    next.level_percent = 5;
    const std::string running = stored(fleet);
    EXPECT_FALSE((co_await raise_alert(reporter, next)).value());
    EXPECT_TRUE(co_await clear_alert(reporter, kId, start - 1s)) << "decided before it was raised";
    EXPECT_EQ(failure_of(co_await clear_alert(fleet.device(2), kId, start + 1s)), "RuleDenied");
    // Neither the refused raise, the early clearing nor the denied one may have altered the
    // document, claim included.
    EXPECT_EQ(stored(fleet), running);

    EXPECT_TRUE(co_await clear_alert(reporter, kId, start + 1s));
    EXPECT_TRUE(co_await clear_alert(reporter, kId, start + 2s));
    // The clock began at 00:00:00, so this is the time of the first clearing, not of the second at
    // 00:00:02.
    EXPECT_THAT(stored(fleet), HasSubstr(R"("clearedAt":{"timestampValue":"2026-01-01T00:00:01Z"})"));

    // A new one takes the place of the cleared one whole, and later that of one that nobody has cleared.
    EXPECT_TRUE((co_await raise_alert(reporter, next)).value());
    EXPECT_THAT(stored(fleet), AllOf(HasSubstr(R"("claimedBy":{"nullValue":null})"),
                                     HasSubstr(R"("clearedAt":{"nullValue":null})"),
                                     HasSubstr(R"("levelPercent":{"integerValue":"5"})")));
    // `next` was never cleared, so only reaching its expiry lets another take its place.
    co_await async::sleep(1h);
    EXPECT_TRUE((co_await raise_alert(reporter, low_battery())).value());
}

TEST(BatteryAlerts, RunUntilTheyAreClearedOrExpire) {
    play(raise_and_clear);
}

Task<> refuse_to_raise(TestFleet& fleet) {
    add_mouse(fleet);
    BatteryAlert foreign = low_battery();
    foreign.source_id = accessory_id(2);
    EXPECT_EQ(failure_of(co_await raise_alert(fleet.device(1), foreign)), "NotFound");

    fleet.cloud().take_log();
    EXPECT_EQ(failure_of(co_await raise_alert(fleet.device(2), low_battery())), "RuleDenied");
    BatteryAlert broken = low_battery();
    broken.level_percent = 101;
    EXPECT_EQ(failure_of(co_await raise_alert(fleet.device(1), broken)), R"(InvalidInput("levelPercent"))");
    BatteryAlert used = low_battery();
    // The alert passes validation, as the different message shows, but is no fresh episode.
    used.cleared_at = used.raised_at;
    EXPECT_EQ(failure_of(co_await raise_alert(fleet.device(1), used)),
              R"(InvalidInput("new alert episode"))");
    EXPECT_TRUE(fleet.cloud().take_names().empty());

    BatteryAlert claimed_to_be_ours = low_battery();
    // This gets past the check of raised_by, so the denial comes from the guard: device 1 reports
    // the mouse.
    claimed_to_be_ours.raised_by = device_id(2);
    EXPECT_EQ(failure_of(co_await raise_alert(fleet.device(2), claimed_to_be_ours)), "RuleDenied");
    EXPECT_EQ(stored(fleet), "");
}

TEST(BatteryAlerts, AreRaisedAfreshByWhoReportsTheBattery) {
    play(refuse_to_raise);
}

}  // namespace
}  // namespace pelisto::cloud
