/*
 * Drives Publications against a test cloud and judges each step by the commits in its log, by the
 * history read back or by the alerts that are left open. Asking the log for names empties it, so a
 * count covers only what came since the last question, and the order of the checks matters. Each
 * scenario is a coroutine run by play(), with times given as offsets from a start or moved on by
 * sleeping. The alert scenarios go through Session, which measures, publishes, reconciles and then
 * reads the alerts back, so that the next turn decides on what the store really holds.
 */
#include "fleet/publications.h"

#include "base/testing.h"
#include "cloud/repository_reads.h"
#include "engine/testing.h"
#include "model/identity.h"

#include <algorithm>
#include <string>
#include <string_view>

#include <gmock/gmock.h>

namespace pelisto::fleet {
namespace {

using namespace std::chrono_literals;
using async::Task;
using cloud::testing::play;
using cloud::testing::TestFleet;
using engine::EngineError;
using engine::EngineResult;
using engine::testing::TestAccount;
using model::BatteryAlert;
using model::BatteryComponent;
using model::ChargeState;
using model::device_id;
using model::SourceId;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::Pair;
using ::testing::SizeIs;

// The source of device 1, as which the account of each scenario acts unless it is given another
// number.
const SourceId kOwn = SourceId::for_device(device_id(1));
const std::string kCommit = "POST documents:commit";

std::vector<BatteryComponent> battery(int level, ChargeState state = ChargeState::Discharging) {
    return {{.level_percent = level, .charge_state = state}};
}

model::BatterySource reading(int level, Timestamp observed_at) {
    return {
        kOwn,
        {.reporter = device_id(1), .name = "Desk", .components = battery(level), .observed_at = observed_at}};
}

// How many documents were written since the log was last asked.
auto commits(TestFleet& fleet) {
    return std::ranges::count(fleet.cloud().take_names(), kCommit);
}

// Reads from the earliest time on, so it gives every point, oldest first. Each has a single
// component, hence the first level is the only one.
Task<std::vector<int>> history(const TestFleet& fleet) {
    const auto samples = co_await cloud::read_battery_history(fleet.device(), kOwn, Timestamp());
    std::vector<int> levels;
    for (const auto& sample : samples.value()) levels.push_back(sample.fields.levels.begin()->second);
    co_return levels;
}

// ---- Readings ----

Task<> take_readings(TestFleet& fleet) {
    // pending() is a map, so the expected order is that of the source identifiers and not that in
    // which readings arrived: the mouse comes before the device's own battery.
    const TestAccount account(fleet);
    const pelisto::testing::LogCapture log;
    Publications publications(account.context, {});
    const Timestamp now = async::utc_now();
    // Each reading has the key "mouse" and so belongs to one source, whatever its name; the name
    // only shows which of them was kept.
    const auto mouse = [&](std::string name, Duration age) {
        return AccessoryReading{.key = "mouse",
                                .name = std::move(name),
                                .components = {{}},
                                .observed_at = now - age,
                                .accessory_type = model::AccessoryType::Mouse};
    };
    const auto names = [&] {
        std::vector<std::pair<SourceId, std::string>> all;
        for (const auto& [id, source] : publications.pending()) all.emplace_back(id, source.fields.name);
        return all;
    };
    const SourceId id = model::identity::accessory("ada", "mouse").value();

    // A blank key makes no source. This one is dropped without a word, which is why the log has
    // one line below for two unusable readings.
    AccessoryReading nameless = mouse("Ghost", 0s);
    nameless.key = " ";
    AccessoryReading invalid = mouse("Twins", 0s);
    invalid.key = "twins";
    // Two components that nothing tells apart make the reading invalid. It is left out with a
    // warning, and the good reading after it in the same list still counts.
    invalid.components = {{}, {}};
    EXPECT_TRUE(publications.self_reading(battery(50), now));
    publications.accessories({nameless, invalid, mouse("Mouse", 5s)});
    EXPECT_THAT(names(), ElementsAre(Pair(id, "Mouse"), Pair(kOwn, "Desk")));
    EXPECT_THAT(log.lines(), ElementsAre("WARN pelisto_engine::fleet: Invalid battery observation ignored"));

    // Seen 6 seconds ago, this is older than the held reading of 5 seconds ago and doesn't replace
    // it. The next one has the very same time and does: only a strictly older reading loses.
    publications.accessories({mouse("Older", 6s)});
    EXPECT_THAT(names(), ElementsAre(Pair(id, "Mouse"), Pair(kOwn, "Desk")));
    publications.accessories({mouse("As old", 5s)});
    EXPECT_THAT(names(), ElementsAre(Pair(id, "As old"), Pair(kOwn, "Desk")));

    // The refused reading leaves the pending one alone: "Desk" is still there after the
    // accessories have gone.
    EXPECT_EQ(publications.self_reading({{}, {}}, now).error(),
              EngineError(EngineError::Temporary("invalid self battery observation")));
    // An empty list forgets the mouse but doesn't touch the device's own battery, which only
    // self_reading() changes.
    publications.accessories({});
    EXPECT_THAT(names(), ElementsAre(Pair(kOwn, "Desk")));
    // No components at all is a valid answer, unlike two equal ones: the device has no battery,
    // and its pending reading goes.
    EXPECT_TRUE(publications.self_reading({}, now));
    EXPECT_THAT(names(), IsEmpty());
    co_return;
}

TEST(Publications, KeepTheLatestReadings) {
    play(take_readings);
}

Task<> publish_what_matters(TestFleet& fleet) {
    const TestAccount account(fleet);
    Publications publications(account.context, {});
    const Timestamp start = async::utc_now();
    EXPECT_TRUE(co_await publications.publish(reading(50, start), start));
    EXPECT_EQ(commits(fleet), 2) << "the reading and its first point of history";
    // The same level a second later is no news. The log was emptied by the count above, so this
    // shows that not even a read was made.
    EXPECT_TRUE(co_await publications.publish(reading(50, start + 1s), start + 1s));
    EXPECT_THAT(fleet.cloud().take_names(), IsEmpty());

    // One percent less is worth writing, but five seconds after the first point no new point of
    // history is due, so there is one commit and not two.
    EXPECT_TRUE(co_await publications.publish(reading(49, start + 5s), start + 5s));
    EXPECT_EQ(commits(fleet), 1);
    // Five minutes after the first point another one is due. The 49 in between was stored as a
    // reading only and is missing from the history.
    EXPECT_TRUE(co_await publications.publish(reading(48, start + 5min), start + 5min));
    EXPECT_THAT(co_await history(fleet), ElementsAre(50, 48));

    // It has slept: the reading from before would only keep the first new one waiting.
    const Timestamp awake = start + 2h;
    // Discards the commits of the 48 percent reading, which nobody has counted yet.
    fleet.cloud().take_log();
    EXPECT_TRUE(co_await publications.publish(reading(48, start + 6min), awake));
    EXPECT_EQ(commits(fleet), 0);
    // The level is still 48, as stored, so it is the time gone by that makes this reading worth a
    // commit.
    EXPECT_TRUE(co_await publications.publish(reading(48, awake), awake + 1s));
    EXPECT_EQ(commits(fleet), 1);

    // The next session takes over from the store.
    Publications next(account.context, {});
    // Only the reading is handed over here. The newest point of history has to be fetched from the
    // store before it can be told whether another is due.
    next.batteries = {reading(48, awake)};
    fleet.cloud().take_log();
    EXPECT_TRUE(co_await next.publish(reading(48, awake), awake + 1min));
    EXPECT_TRUE(co_await next.publish(reading(47, awake - 1min), awake + 1min))
        << "older than the stored one";
    // One query and no commit for two calls: what was fetched for the first is remembered for the
    // second. The older reading of 47 percent is dropped and still counts as a success.
    EXPECT_THAT(fleet.cloud().take_names(), ElementsAre(::testing::HasSubstr(":runQuery")));
}

TEST(Publications, WriteReadingsAndTheirHistoryWhenTheyMatter) {
    play(publish_what_matters);
}

Task<> fail_to_publish(TestFleet& fleet) {
    const TestAccount account(fleet);
    Publications publications(account.context, {});
    const Timestamp now = async::utc_now();
    EXPECT_TRUE(co_await publications.publish(reading(50, now), now));
    const model::BatterySource later = reading(40, now + 5min);

    // Refuses the next commit, which is that of the reading itself, so nothing of it gets stored.
    fleet.cloud().refuse(kCommit, 503, "UNAVAILABLE");
    EXPECT_FALSE(co_await publications.publish(later, now + 5min));
    // Publishing makes two commits, and this time the second is to fail. The first is held on
    // arrival, the refusal is set up meanwhile and so meets the one that follows. Without waiting
    // for the arrival, it would hit the reading again.
    auto held = std::make_optional(fleet.cloud().hold(kCommit));
    auto publishing = async::start(publications.publish(later, now + 5min));
    co_await held->arrived;
    fleet.cloud().refuse(kCommit, 503, "UNAVAILABLE");
    held.reset();
    EXPECT_FALSE(co_await publishing) << "its point of history";
    EXPECT_THAT(co_await history(fleet), ElementsAre(50));
    fleet.cloud().take_log();
    // The reading was stored the last time, so only the missing point of history is written: one
    // commit, and 40 joins the 50.
    EXPECT_TRUE(co_await publications.publish(later, now + 5min + 1s));
    EXPECT_EQ(commits(fleet), 1);
    EXPECT_THAT(co_await history(fleet), ElementsAre(50, 40));

    // Another run of this device has written a later one.
    co_await async::sleep(1h);
    fleet.put("batteries/" + std::string(kOwn.text()), reading(30, now + 1h).fields);
    EXPECT_TRUE(publications.self_reading(battery(39), now + 6min));
    EXPECT_TRUE(co_await publications.publish(publications.pending().at(kOwn), now + 6min));
    // The store has 30 percent from a later time, so the 39 percent are dropped, and from the
    // pending readings too. Otherwise they would be offered again at each turn.
    EXPECT_THAT(publications.pending(), IsEmpty());
}

TEST(Publications, MakeUpForWhatFailed) {
    play(fail_to_publish);
}

// ---- Alerts ----

// What a device does at the end of a turn.
struct Session {
    Session(const TestFleet& its_fleet, const engine::AccountContext& account)
        : fleet(its_fleet),
          publications(account, {}) {}

    // Gives the identifiers' kinds of all alerts that are open after it.
    Task<std::string> see(int level, ChargeState state = ChargeState::Discharging) {
        // Gives each turn a later time than the one before, so that its reading isn't dropped as
        // old. It also lets waits after failed writes run out.
        co_await async::sleep(1min);
        const Timestamp now = async::utc_now();
        EXPECT_TRUE(publications.self_reading(battery(level, state), now));
        EXPECT_TRUE(co_await publications.publish(publications.pending().at(kOwn), now));
        co_await publications.reconcile(writes, now);
        co_return co_await open_alerts();
    }

    // Puts the stored alerts into the publications too, as their owner has to: reconcile() judges
    // by them what is open already. An identifier begins with the source, so cutting that off
    // leaves for instance "__LOW". Cleared alerts stay in the list and are passed over.
    Task<std::string> open_alerts() {
        std::string kinds;
        publications.alerts = (co_await cloud::list_alerts(fleet.device())).value();
        for (const BatteryAlert& alert : publications.alerts) {
            if (!alert.cleared_at) kinds += alert.id().substr(kOwn.text().size()) + " ";
        }
        co_return kinds;
    }

    const TestFleet& fleet;
    Publications publications;
    WriteBackoff writes;
};

Task<> drain_a_laptop(TestFleet& fleet) {
    const TestAccount account(fleet);
    Session session(fleet, account.context);
    session.publications.seed_alert_baseline();
    EXPECT_EQ(co_await session.see(23), "") << "in between from the start";
    EXPECT_EQ(co_await session.see(20), "__LOW ");
    // Critical comes on top of low and doesn't replace it: at 10 percent both are open.
    EXPECT_EQ(co_await session.see(10), "__CRITICAL __LOW ");
    fleet.cloud().take_log();
    EXPECT_EQ(co_await session.see(9), "__CRITICAL __LOW ");
    EXPECT_EQ(commits(fleet), 1) << "the reading alone";

    // The next session finds them open; later ones find the battery low, which is no news.
    Session next(fleet, account.context);
    next.publications.batteries = (co_await cloud::list_batteries(fleet.device())).value();
    co_await next.open_alerts();
    next.publications.seed_alert_baseline();
    EXPECT_EQ(co_await next.see(9), "__CRITICAL __LOW ");
    // At 11 percent the battery is still below the 20 at which the low alert was raised, but
    // charging is enough to clear both.
    EXPECT_EQ(co_await next.see(11, ChargeState::Charging), "");
    EXPECT_EQ(co_await next.see(100, ChargeState::Full), "__FULL ");

    // The batteries aren't loaded here, so the baseline has only the open alert for a full
    // battery. The first 5 percent then clear that one but raise nothing, as no better level was
    // known before. After 60 percent the same level is a change, and raises both.
    Session last(fleet, account.context);
    co_await last.open_alerts();
    last.publications.seed_alert_baseline();
    EXPECT_EQ(co_await last.see(5), "") << "first seen low";
    EXPECT_EQ(co_await last.see(60), "");
    EXPECT_EQ(co_await last.see(5), "__CRITICAL __LOW ");
    EXPECT_EQ(co_await last.see(60), "");

    // Used elsewhere meanwhile, or without Pelisto.
    Session late(fleet, account.context);
    late.publications.batteries = (co_await cloud::list_batteries(fleet.device())).value();
    co_await late.open_alerts();
    late.publications.seed_alert_baseline();
    EXPECT_EQ(co_await late.see(5), "__CRITICAL __LOW ") << "the store has 60 percent";
}

TEST(Publications, RaiseAnAlertWhenABatteryBecomesLow) {
    play(drain_a_laptop);
}

Task<> raise_without_network(TestFleet& fleet) {
    const TestAccount account(fleet);
    Session session(fleet, account.context);
    EXPECT_EQ(co_await session.see(50), "");
    // A second later than the pending reading of 50 percent, so that the 10 percent from the store
    // are the latest of this source and decide.
    const Timestamp observed = async::utc_now() + 1s;
    session.publications.batteries = {reading(10, observed)};
    fleet.cloud().refuse(kCommit, 503, "UNAVAILABLE");
    // One commit is refused, which is the first of two alerts. Any further one would succeed, so
    // the empty result shows that neither the other alert nor the second round has tried.
    for (int i = 0; i < 2; ++i) co_await session.publications.reconcile(session.writes, observed);
    EXPECT_EQ(co_await session.open_alerts(), "") << "nor does it ask for the second one";
    co_await async::sleep(5s);
    // The wait is over now, but the reading is 901 seconds old. At exactly 900 it still counts,
    // and the alerts are raised then: the round that passed them over has not forgotten them.
    co_await session.publications.reconcile(session.writes, observed + 901s);
    EXPECT_EQ(co_await session.open_alerts(), "") << "too old to count";
    co_await session.publications.reconcile(session.writes, observed + 900s);
    EXPECT_EQ(co_await session.open_alerts(), "__CRITICAL __LOW ");

    session.publications.remove(kOwn);
    EXPECT_THAT(session.publications.pending(), IsEmpty());
    EXPECT_THAT(session.publications.batteries, IsEmpty());
    EXPECT_THAT(session.publications.alerts, IsEmpty());
    fleet.cloud().take_log();
    // With the source gone there is nothing left to decide on, so its alerts aren't even cleared
    // in the store.
    co_await session.publications.reconcile(session.writes, async::utc_now());
    EXPECT_THAT(fleet.cloud().take_names(), IsEmpty());
}

TEST(Publications, RaiseAnAlertLaterIfItFails) {
    play(raise_without_network);
}

Task<> raise_beside_an_unreadable_alert(TestFleet& fleet) {
    const TestAccount account(fleet);
    Session session(fleet, account.context);
    EXPECT_EQ(co_await session.see(50), "");
    // A document without fields can't be read as an alert, so raising the low one fails turn after
    // turn.
    fleet.put_fields("alerts/" + BatteryAlert::id_for(kOwn, model::AlertKind::Low), {});
    for (int i = 0; i < 10; ++i) EXPECT_EQ(co_await session.see(20), "");
    // Ten failures of the low alert have made only that one wait. A cloud that is unavailable, by
    // contrast, holds back the others as well.
    EXPECT_EQ(co_await session.see(10), "__CRITICAL ") << "at once";
    fleet.remove("alerts/" + BatteryAlert::id_for(kOwn, model::AlertKind::Low));
    // The low alert may still be waiting after its last failure. These turns let that run out, and
    // their results are left open since the exact turn doesn't matter.
    for (int i = 0; i < 5; ++i) co_await session.see(10);
    EXPECT_EQ(co_await session.see(10), "__CRITICAL __LOW ");
}

TEST(Publications, RaiseAnAlertBesideOneThatCannotBeRead) {
    play(raise_beside_an_unreadable_alert);
}

// Notes the alert before it may fail, so the list counts attempts and not successes.
Task<EngineResult<void>> present(std::vector<std::string>& shown, BatteryAlert alert, bool works) {
    shown.push_back(alert.id().substr(kOwn.text().size()));
    if (!works) co_return std::unexpected(EngineError::Temporary("no screen"));
    co_return EngineResult<void>();
}

// The first device has a low battery; the second is to show it.
Task<> show_alerts(TestFleet& fleet) {
    TestAccount account(fleet, 2);
    Publications publications(account.context, {});
    const Timestamp now = async::utc_now();
    // This goes to the store alone. The publications have no batteries yet, and show() goes by
    // those, so at first it finds nobody who reports the source.
    fleet.put("batteries/" + std::string(kOwn.text()), reading(9, now).fields);
    for (const auto kind : {model::AlertKind::Low, model::AlertKind::Critical}) {
        const BatteryAlert alert{.source_id = kOwn,
                                 .kind = kind,
                                 .raised_at = now,
                                 .raised_by = device_id(1),
                                 .expire_at = now + 1h};
        fleet.put("alerts/" + alert.id(), alert);
        publications.alerts.push_back(alert);
    }
    std::vector<std::string> shown;
    bool works = false;
    // Holds `works` by reference and reads it at each call, so that setting it later changes how
    // the next alert fares.
    const AlertPresenter presenter = [&](BatteryAlert alert) {
        return present(shown, std::move(alert), works);
    };

    EXPECT_TRUE(co_await publications.show(presenter, now));
    EXPECT_THAT(shown, IsEmpty()) << "nobody reports the source";
    publications.batteries = {reading(9, now)};
    // Works on a copy, and set() makes the change known to the publications, which exist already.
    auto devices = account.devices.get();
    devices[0].fields.revoked = true;
    account.devices.set(devices);
    EXPECT_TRUE(co_await publications.show(presenter, now));
    EXPECT_THAT(shown, IsEmpty()) << "raised by a revoked device";
    devices[0].fields.revoked = false;
    account.devices.set(devices);

    // The failure ends the round before the critical alert has its turn, and leaves the low one
    // claimed.
    EXPECT_FALSE(co_await publications.show(presenter, now));
    EXPECT_THAT(shown, ElementsAre("__LOW"));
    works = true;
    EXPECT_TRUE(co_await publications.show(presenter, now + 1min));
    EXPECT_THAT(shown, ElementsAre("__LOW", "__CRITICAL")) << "the first is still claimed";
    // The claim from the failed attempt still held after one minute and has lapsed after three, so
    // the low alert gets its second chance. Six minutes later neither is shown again.
    EXPECT_TRUE(co_await publications.show(presenter, now + 3min));
    EXPECT_THAT(shown, ElementsAre("__LOW", "__CRITICAL", "__LOW"));
    EXPECT_TRUE(co_await publications.show(presenter, now + 9min));
    EXPECT_THAT(shown, SizeIs(3));
}

TEST(Publications, ShowEachAlertOnce) {
    play(show_alerts);
}

}  // namespace
}  // namespace pelisto::fleet
