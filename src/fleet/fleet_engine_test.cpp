/*
 * Runs a whole FleetEngine, as a user's desk, against a test cloud whose answers, delays and clock
 * the tests bend. Desk holds the engine with what it reads from and writes to: made-up batteries,
 * a token store, a folder for the inventory, and the handle through which a window would look. A
 * test sets readings, sleeps for as long as the engine may take, and then compares the view and
 * the health with the stored documents. A second device, the phone, acts on the same account
 * through fleet.device(2), to check from outside or to interfere.
 */
#include "fleet/fleet_engine.h"

#include "base/testing.h"
#include "cloud/repository_commands.h"
#include "cloud/repository_reads.h"
#include "cloud/repository_testing.h"
#include "cloud/repository_writes.h"
#include "engine/testing.h"
#include "fleet/registration.h"
#include "model/identity.h"
#include "model/ids_testing.h"

#include <chrono>
#include <memory>
#include <random>
#include <utility>

#include <gmock/gmock.h>

namespace pelisto::fleet {
namespace {

using namespace std::chrono_literals;
using async::Task;
using cloud::testing::TestFleet;
using engine::EngineError;
using engine::EngineResult;
using model::device_id;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

// One item after the other, then silence.
template <class T>
std::function<Readings<T>()> made_up(async::Watch<std::vector<T>>& readings) {
    // Each call of the outer function subscribes anew, so a later session begins with the current
    // readings again.
    return [&readings] {
        // Shared, because the position in the watch and the flag must last from one call of the
        // inner function to the next.
        auto reader = std::make_shared<async::WatchReader<std::vector<T>>>(readings.subscribe());
        auto first = std::make_shared<bool>(true);
        using Item = EngineResult<std::vector<T>>;
        return Readings<T>([reader, first] {
            // The coroutine gets its state as parameters, which are copied into its frame.
            // Captures would live in the lambda object, which is gone before the coroutine
            // resumes.
            return [](auto its_reader, auto is_first) -> Task<std::optional<Item>> {
                // The first call answers at once, even with an empty list; later ones wait for a
                // change.
                if (!std::exchange(*is_first, false)) co_await its_reader->changed();
                co_return Item(its_reader->get_and_mark());
            }(reader, first);
        });
    };
}

// Ada's desk, with a battery of its own and a mouse, and her phone.
struct Desk {
    // With a token in the store, the desk starts signed in. A test that wants nobody signed in
    // resets the token before start().
    explicit Desk(TestFleet& its_fleet) : fleet(its_fleet) { store->token = fleet.tokens().token; }

    Task<> start(std::vector<engine::AccountFeature> features = {}) {
        // Before the engine is made, so that its first look already finds the user.
        co_await services.auth->restore();
        FleetPorts ports{.features = std::move(features),
                         .battery = made_up(battery),
                         .accessories = made_up(accessories),
                         .inventory = InventoryCache(folder.path())};
        const model::DeviceRecord record{device_id(1), {.name = "Masa", .app_version = "1"}};
        engine = FleetEngine::make(services, record, std::move(ports), {}, offline.subscribe()).value();
        // Subscribed before the engine runs, so no state is missed.
        handle.emplace(engine->handle());
        running.emplace(async::start(engine->run(stop)));
    }
    void set_level(int level) {
        battery.set({{.level_percent = level, .charge_state = model::ChargeState::Discharging}});
    }
    FleetHealth::State state() const { return handle->health.get().state; }
    std::string stored(const std::string& path) const { return fleet.stored(path); }

    TestFleet& fleet;
    pelisto::testing::TestFolder folder;
    pelisto::testing::LogCapture log;
    std::shared_ptr<cloud::testing::MemoryTokenStore> store =
        std::make_shared<cloud::testing::MemoryTokenStore>();
    cloud::CloudServices services{device_id(1), cloud::testing::small_cloud_config(),
                                  std::make_shared<cloud::testing::DirectTransport>(fleet.cloud()), store};
    async::Watch<std::optional<std::string>> offline;
    async::Watch<std::vector<model::BatteryComponent>> battery;
    async::Watch<std::vector<AccessoryReading>> accessories;
    async::CancelToken stop;
    std::unique_ptr<FleetEngine> engine;
    std::optional<FleetHandle> handle;
    // Last, so that the task is destroyed before the engine it runs in and before the watches that
    // its ports read.
    std::optional<async::Running<EngineResult<void>>> running;
};

const std::string kOwnBattery = "batteries/dev_" + model::digits(1);
const std::string kLowAlert = "alerts/dev_" + model::digits(1) + "__LOW";

// A feature that runs for as long as it may.
Task<EngineResult<void>> be_counted(int& running) {
    // Counts down in a destructor, so the number is right even when the feature is dropped in the
    // middle of its sleep. It tells how many run now, not how many were started.
    struct Count {
        explicit Count(int& its_number) : number(its_number) { ++number; }
        ~Count() { --number; }
        int& number;
    } const count(running);
    co_await async::sleep_until(async::Instant::max());
    co_return EngineResult<void>();
}

// Goes from signed out to offline, to signed in, and back to signed out, with a feature that shows
// by its count that two sessions never overlap at the points checked.
Task<> follow_sign_in(TestFleet& fleet) {
    Desk desk(fleet);
    desk.store->token.reset();
    int features = 0;
    co_await desk.start({{.name = "counted", .run = [&features](const engine::AccountContext&) {
                              return be_counted(features);
                          }}});
    co_await async::sleep(1s);
    EXPECT_EQ(desk.state(), FleetHealth::SignedOut);

    desk.offline.set("ada");
    co_await async::sleep(1s);
    EXPECT_EQ(desk.state(), FleetHealth::Running) << "as the one who was signed in last";
    EXPECT_EQ(features, 1);
    // The folder is new, so there is no inventory from which the phone could be known.
    EXPECT_EQ(desk.handle->view.get().devices.size(), 1) << "nothing but itself is known";
    EXPECT_EQ((co_await desk.handle->ring(device_id(2), true, 12s)).error(),
              EngineError::Temporary("fleet request timed out"));

    // The remembered account is still set, but a user who is really signed in goes first.
    desk.store->token = fleet.tokens().token;
    co_await desk.services.auth->restore();
    co_await async::sleep(1s);
    EXPECT_EQ(desk.handle->view.get().devices.size(), 2);
    // The offline session has ended, and its feature with it, before this one was counted.
    EXPECT_EQ(features, 1);

    // Forgotten first: with a remembered account left, the engine would go on offline after the
    // sign-out.
    desk.offline.set(std::nullopt);
    co_await desk.services.auth->sign_out();
    co_await async::sleep(1s);
    EXPECT_EQ(desk.state(), FleetHealth::SignedOut);
    EXPECT_EQ(features, 0);
    EXPECT_THAT(desk.handle->view.get().devices, IsEmpty());

    desk.stop.cancel();
    EXPECT_TRUE(co_await *desk.running);
    EXPECT_EQ(desk.state(), FleetHealth::Stopped);
}
TEST(FleetEngine, WorksForWhoeverIsSignedIn) {
    cloud::testing::play(follow_sign_in);
}

// The phone is known only from a stored inventory, in which it was seen just now. Nothing renews
// that time, so it must go offline as time passes, while the desk stays online.
Task<> stay_offline(TestFleet& fleet) {
    Desk desk(fleet);
    desk.store->token.reset();
    const model::DeviceRecord phone{device_id(2), {.name = "Telefon", .last_seen_at = async::utc_now()}};
    // Stored under the same account that is remembered below; the inventory is kept per account.
    co_await InventoryCache(desk.folder.path()).store("ada", {phone});
    desk.offline.set("ada");
    desk.set_level(80);
    co_await desk.start();
    const auto presence = [&](int device) {
        return desk.handle->view.get().device(device_id(device))->presence;
    };
    co_await async::sleep(1min);
    EXPECT_EQ(presence(2), model::DevicePresence::Online);
    // Together with the minute before, the phone was last seen two minutes longer ago than the
    // window allows.
    co_await async::sleep(model::kOnlineWindow + 1min);
    EXPECT_EQ(presence(2), model::DevicePresence::Offline);
    EXPECT_EQ(presence(1), model::DevicePresence::Online);

    desk.set_level(40);
    desk.accessories.set({{.key = "mouse",
                           .name = "Fare",
                           .components = {{.level_percent = 15}},
                           .observed_at = async::utc_now(),
                           .accessory_type = model::AccessoryType::Mouse}});
    co_await async::sleep(1s);
    // Fresh ones alone, so that an outdated reading can't pass for a current one. The mouse with
    // 15 comes before the desk's own 40.
    std::vector<int> fresh;
    for (const FleetBattery& battery : desk.handle->view.get().batteries) {
        if (battery.fresh) fresh.push_back(battery.source.lowest_level().value());
    }
    EXPECT_THAT(fresh, ::testing::ElementsAre(15, 40));
}
TEST(FleetEngine, KeepsOnlyItselfOnlineWithoutTheCloud) {
    cloud::testing::play(stay_offline);
}

// Its log may lie on the disk for as long as the machine does.
Task<> be_without_cloud(TestFleet& fleet) {
    Desk desk(fleet);
    co_await desk.start();
    co_await async::sleep(1min);
    fleet.cloud().reachable = false;
    co_await async::sleep(1h);
    // Less than one warning in two minutes over the hour, so the engine can't log a warning for
    // each failed attempt.
    EXPECT_LT(std::ranges::count_if(desk.log.lines(), [](auto& line) { return line.starts_with("WARN"); }),
              30);
}
TEST(FleetEngine, KeepsItsLogShortWithoutTheCloud) {
    cloud::testing::play(be_without_cloud);
}

// One that swallows everything holds up each request for half a minute.
Task<> be_on_a_silent_network(TestFleet& fleet) {
    Desk desk(fleet);
    const auto read = [&](int level) {
        // Four accessories mean four batteries to publish. At half a minute for each request, one
        // after the other would take 120 seconds, far more than the 65 allowed below.
        std::vector<AccessoryReading> all(4, {.components = {{.level_percent = level}},
                                              .observed_at = async::utc_now(),
                                              .accessory_type = model::AccessoryType::Mouse});
        // The distance from the first element is the index, which gives the keys "0" to "3". With
        // equal keys, the readings would stand for one accessory.
        for (AccessoryReading& each : all) each.key = each.name = std::to_string(&each - all.data());
        desk.accessories.set(std::move(all));
    };
    read(90);
    co_await desk.start();
    co_await async::sleep(1min);
    // Longer than a request is waited for, so nothing is answered from here on.
    fleet.cloud().delay = [] { return 1h; };
    read(50);
    for (int minute = 0; minute < 10; ++minute) {
        co_await async::sleep(1min);
        // Checked each minute, since a view that stands still for a while and then catches up
        // would pass a single check at the end.
        EXPECT_GE(*desk.handle->view.get().updated_at, async::utc_now() - 65s);
    }
}
TEST(FleetEngine, ShowsWhatIsNewOnASilentNetwork) {
    cloud::testing::play(be_on_a_silent_network);
}

Task<> register_late(TestFleet& fleet) {
    Desk desk(fleet);
    desk.set_level(80);
    co_await desk.start();
    // Cut off before the engine has had a chance to register, since the test hasn't waited since
    // the start.
    fleet.cloud().reachable = false;
    co_await async::sleep(40s);
    // Registration isn't needed for Running: it is tried again within the session, which goes on
    // without it.
    EXPECT_EQ(desk.state(), FleetHealth::Running);
    EXPECT_TRUE(desk.log.contains("Fleet registration will retry"));
    EXPECT_EQ(desk.stored(kOwnBattery), "");

    fleet.cloud().reachable = true;
    co_await async::sleep(40s);
    EXPECT_THAT(desk.stored("devices/" + model::digits(1)), HasSubstr("Masa"));
    EXPECT_THAT(desk.stored(kOwnBattery), HasSubstr(R"("80")"));
    EXPECT_EQ(desk.handle->view.get().batteries.size(), 1);

    const std::string seen = desk.stored("devices/" + model::digits(1));
    // The record was written at some time in the last 40 seconds, so it is at most 240 seconds old
    // after this, short of the five minutes.
    co_await async::sleep(200s);
    EXPECT_EQ(desk.stored("devices/" + model::digits(1)), seen);
    // Now 280 seconds have passed since the copy was taken, and up to 320 since the record was
    // written.
    co_await async::sleep(80s);
    EXPECT_NE(desk.stored("devices/" + model::digits(1)), seen) << "a sign of life every five minutes";

    // The next start knows the fleet without the cloud.
    desk.stop.cancel();
    co_await *desk.running;
    EXPECT_EQ((co_await InventoryCache(desk.folder.path()).load("ada"))->size(), 2);
}
TEST(FleetEngine, RegistersOnceTheCloudCanBeReached) {
    cloud::testing::play(register_late);
}

// A feature that ends with the cloud.
Task<EngineResult<void>> follow_devices(engine::AccountContext account, bool& follows) {
    auto lists = cloud::devices(account.repository);
    for (;;) {
        const auto list = co_await lists.next();
        // Goes false before the feature ends, and true again once a new run of it has read the
        // list. So the test sees whether the feature was started again and not merely whether it
        // exists.
        follows = list && *list;
        if (!follows) co_return std::unexpected(EngineError(list->error()));
    }
}

// Whatever went wrong for however long: the session goes on, and all is soon whole again.
Task<> outlive_an_outage(TestFleet& fleet) {
    Desk desk(fleet);
    desk.set_level(99);
    // `sessions` grows when the feature starts. As that feature doesn't end by itself, a second
    // start would mean a second session.
    int sessions = 0;
    int running = 0;
    bool follows = false;
    co_await desk.start({{.name = "session",
                          .run =
                              [&](const engine::AccountContext&) {
                                  ++sessions;
                                  return be_counted(running);
                              }},
                         {.name = "devices", .run = [&follows](engine::AccountContext account) {
                              return follow_devices(std::move(account), follows);
                          }}});
    co_await async::sleep(1min);
    // Lowered before use in each of the 21 rounds, so from 97 to 77. With a new level each time, a
    // record from an earlier round can't pass.
    int level = 98;
    for (const small_cloud::Response& nonsense : {small_cloud::Response{.status = 503},
                                                  {.status = 401},
                                                  {.status = 403},
                                                  {.status = 302},
                                                  {.status = 407, .body = "<html>"},
                                                  {.status = 404, .body = "no such backend"},
                                                  {.body = "<html>"}}) {
        for (const Duration length : {Duration(10s), Duration(123s), Duration(1h)}) {
            const bool for_all = length != 123s;  // or for the document store alone
            // What this returns is answered in the cloud's place, and an empty value lets the
            // request through. It refers to locals of the loop, so it is taken out before they go.
            fleet.cloud().between = [&](const small_cloud::Request& request) {
                const bool is_hit = for_all || request.name.contains("documents");
                return is_hit ? std::optional(nonsense) : std::nullopt;
            };
            co_await async::sleep(length / 2);
            // Changed in the middle of the outage, so that there is something to make up for
            // afterwards.
            desk.set_level(--level);
            co_await async::sleep(length / 2);
            fleet.cloud().between = nullptr;
            const Timestamp back = async::utc_now();
            EXPECT_TRUE(co_await cloud::heartbeat(fleet.device(2), device_id(2), back, {})) << "the phone's";
            // Without a token, it may have to wait for another.
            co_await async::sleep(length < 1h ? 10s : 1min);
            const std::string what = std::to_string(nonsense.status) + " for " + std::to_string(length / 1s);
            EXPECT_TRUE(follows) << what;
            EXPECT_THAT(desk.stored(kOwnBattery), HasSubstr('"' + std::to_string(level) + '"')) << what;
            const auto devices = co_await cloud::list_devices(fleet.device(2));
            // After 10 seconds, the last sign of life is still recent enough and needn't be
            // renewed. After the longer outages, a new one is due.
            if (length > 1min) EXPECT_GE(devices->at(0).fields.last_seen_at, back) << what;
            EXPECT_EQ(desk.state(), FleetHealth::Running) << what;
        }
    }
    EXPECT_EQ(sessions, 1) << "the same one all the time";
}
TEST(FleetEngine, IsWholeAgainRightAfterAnOutage) {
    cloud::testing::play(outlive_an_outage);
}

// Links, and all that goes through them, end with the session.
Task<> meet_nonsense(TestFleet& fleet) {
    std::optional<small_cloud::Response> nonsense;
    std::string_view place;
    // Reads `nonsense` and `place` at each request, so the rounds below switch it on and off by
    // setting these two.
    fleet.cloud().between = [&](const small_cloud::Request& request) {
        const bool is_hit = request.name.contains("documents") && request.name.ends_with(place);
        return is_hit ? nonsense : std::nullopt;
    };
    for (const small_cloud::Response& each : {small_cloud::Response{.status = 400, .body = "{}"},
                                              {.status = 404, .body = "{}"},
                                              {.status = 499, .body = "{}"},
                                              {.body = "[{"},
                                              {.body = "{}"}}) {
        // The empty ending fits each name, so the first round hits all requests for documents; the
        // others hit one list or the query.
        for (const char* hit : {"", "/devices", "/batteries", "/alerts", ":runQuery"}) {
            SCOPED_TRACE(std::to_string(each.status) + each.body + hit);
            place = hit;
            nonsense = each;
            Desk desk(fleet);
            co_await desk.start();
            // A reader of its own, which the loop below leaves marked at Running. has_changed() at
            // the end then covers the whole time since.
            auto health = desk.handle->health;
            while (health.get_and_mark().state != FleetHealth::Running) co_await health.changed();
            co_await async::sleep(10min);
            // The desk must show itself from its own record, as in some rounds no list has been
            // readable so far.
            EXPECT_TRUE(desk.handle->view.get().device(device_id(1))) << "also where it begins so";
            nonsense.reset();
            co_await async::sleep(1min);
            EXPECT_EQ(desk.handle->view.get().devices.size(), 2);
            // The same answer again, but now with both devices known: a list that can't be read
            // must not empty the view.
            nonsense = each;
            co_await async::sleep(10min);
            EXPECT_EQ(desk.handle->view.get().devices.size(), 2);
            nonsense.reset();
            // 21 minutes with two spells of nonsense, and the health has not been set once, so the
            // session is the one that began.
            EXPECT_FALSE(health.has_changed());
        }
    }
    fleet.cloud().between = nullptr;
}
TEST(FleetEngine, GoesOnWhereTheCloudTalksNonsense) {
    cloud::testing::play(meet_nonsense);
}

// A store in trouble denies now one request, now another.
Task<> be_denied_now_and_then(TestFleet& fleet) {
    Desk desk(fleet);
    co_await desk.start();
    co_await async::sleep(1min);
    // The generator starts from its default seed and lives in the function, so about one request
    // in five is denied, and the run can be repeated.
    fleet.cloud().between = [random = std::minstd_rand()](const small_cloud::Request&) mutable {
        const small_cloud::Response denied{.status = 403, .body = "{}"};
        return random() % 5 == 0 ? std::optional(denied) : std::nullopt;
    };
    auto health = desk.handle->health;
    // Marks the present state as seen, so that only later ones count.
    health.get_and_mark();
    co_await async::sleep(1h);
    EXPECT_FALSE(health.has_changed()) << "the same session all the time";
}
TEST(FleetEngine, GoesOnWhereSomeRequestsAreDenied) {
    cloud::testing::play(be_denied_now_and_then);
}

Task<> miss_one_list(TestFleet& fleet) {
    Desk desk(fleet);
    desk.set_level(80);
    // Devices and batteries can be read; the alerts alone fail.
    fleet.cloud().between = [](const small_cloud::Request& request) {
        const bool is_hit = request.name.ends_with("/alerts");
        return is_hit ? std::optional(small_cloud::Response{.status = 503}) : std::nullopt;
    };
    co_await desk.start();
    // Started and not awaited, since it can't end well before the alerts can be read.
    auto asked = async::start(desk.handle->sync_now(1h));
    co_await async::sleep(20min);
    const auto devices = co_await cloud::list_devices(fleet.device(2));
    // A sign of life is due every five minutes, with one minute to spare.
    EXPECT_GE(devices->front().fields.last_seen_at, async::utc_now() - 6min) << "it is there all the same";
    // The registration and four signs of life in 20 minutes make 5. The limit shows that failed
    // readings of the list don't bring further writes.
    EXPECT_LE(std::ranges::count(fleet.cloud().take_names(), "POST documents:commit"), 6);
    EXPECT_EQ(desk.stored(kOwnBattery), "") << "it might have to raise an alert";
    fleet.cloud().between = nullptr;
    // The request made 20 minutes ago is still waiting and now succeeds, battery included.
    EXPECT_TRUE(co_await asked);
    EXPECT_THAT(desk.stored(kOwnBattery), HasSubstr(R"("80")"));
}
TEST(FleetEngine, ShowsThatItIsThereWhileAListIsMissing) {
    cloud::testing::play(miss_one_list);
}

// With the default policy, 23 percent raises nothing and 20 does. The fall to 18 must leave the
// alert as it is, and the rise to 40 must end it.
Task<> raise_one_alert(TestFleet& fleet) {
    Desk desk(fleet);
    desk.set_level(23);
    co_await desk.start();
    co_await async::sleep(20s);
    EXPECT_EQ(desk.stored(kLowAlert), "");
    desk.set_level(20);
    co_await async::sleep(10s);
    // The whole text is kept, so a second raising would show by its time even if the rest were
    // equal.
    const std::string raised = desk.stored(kLowAlert);
    EXPECT_THAT(raised, HasSubstr("raisedAt"));
    desk.set_level(18);
    co_await async::sleep(10s);
    EXPECT_EQ(desk.stored(kLowAlert), raised);
    desk.set_level(40);
    co_await async::sleep(10s);
    EXPECT_THAT(desk.stored(kLowAlert), Not(HasSubstr(R"("clearedAt":{"nullValue")")));
}
TEST(FleetEngine, RaisesAnAlertOnceAndClearsIt) {
    cloud::testing::play(raise_one_alert);
}

Task<> run_low_while_off(TestFleet& fleet) {
    // What the cloud remembers from yesterday is 80, so the step down to 5 lies between two runs,
    // and no single run saw it.
    fleet.put(kOwnBattery, model::BatteryFields{.reporter = device_id(1),
                                                .name = "Masa",
                                                .components = {{.level_percent = 80}},
                                                .observed_at = async::utc_now() - 24h});
    // The remainder is taken first, so the delays go 100, 200 and 0 milliseconds, then again from
    // 100.
    fleet.cloud().delay = [answer = 0]() mutable { return ++answer % 3 * 100ms; };  // lists come in any order
    Desk desk(fleet);
    desk.set_level(5);
    co_await desk.start();
    co_await async::sleep(10s);
    EXPECT_THAT(desk.stored(kLowAlert), HasSubstr("raisedAt"));
}
TEST(FleetEngine, RaisesAnAlertForABatteryThatRanLowWhileItWasOff) {
    cloud::testing::play(run_low_while_off);
}

// What the cloud and the window have of the desk's battery and its mouse, with times that are right.
Task<> expect_levels(const Desk& desk, int level) {
    // The cloud's clock and not the desk's, since the latter is the one that may be wrong.
    const Timestamp now = desk.fleet.cloud().documents.now();
    const auto batteries = co_await cloud::list_batteries(desk.fleet.device(2));
    EXPECT_EQ(batteries->size(), 2);
    for (const model::BatterySource& battery : *batteries) {
        EXPECT_EQ(battery.lowest_level(), level);
        EXPECT_LE(battery.fields.observed_at, now + 1s);
        // With the limit above, this leaves about a minute: a time that is off by hours fails on
        // one side or the other.
        EXPECT_GE(battery.fields.observed_at, now - 1min);
    }
    for (const FleetBattery& battery : desk.handle->view.get().batteries) {
        EXPECT_EQ(battery.source.lowest_level(), level);
        EXPECT_TRUE(battery.fresh);
    }
    const auto devices = co_await cloud::list_devices(desk.fleet.device(2));
    EXPECT_LE(devices->front().fields.last_seen_at, now + 1s);
    // The sign of life may be five minutes old, so this limit is wider than that for the
    // batteries.
    EXPECT_GE(devices->front().fields.last_seen_at, now - 6min);
}

// With two systems on one machine, each start finds the clock some hours off, and a time server puts it
// right. An earlier run may have told the cloud such times.
Task<> start_with_a_wrong_clock(TestFleet& fleet, Duration wrong) {
    // Three hours in the future. An engine that kept the later of two times would not get its own
    // readings past these records.
    const Timestamp earlier = fleet.cloud().documents.now() + 3h;
    // Derived from the account and the key "mouse", which the readings below use too, so the
    // stored record and the reading are of the same battery.
    const auto mouse_id = model::identity::accessory("ada", "mouse").value();
    fleet.put("devices/" + model::digits(1),
              model::DeviceFields{.name = "Masa", .app_version = "1", .last_seen_at = earlier});
    model::BatteryFields stored = cloud::testing::mouse_of(1);
    stored.observed_at = earlier;
    fleet.put("batteries/" + std::string(mouse_id.text()), stored);

    // Before the desk is built, so that nothing in it has seen the right time.
    fleet.move_clock(wrong);
    Desk desk(fleet);
    const auto set_levels = [&](int level) {
        desk.set_level(level);
        desk.accessories.set({{.key = "mouse",
                               .name = "Fare",
                               .components = {{.level_percent = level}},
                               .observed_at = async::utc_now(),
                               .accessory_type = model::AccessoryType::Mouse}});
    };
    // What it reads before the cloud answers has the wrong time, too.
    set_levels(50);
    co_await desk.start();
    // No answer yet tells the desk how far its clock is off, while it already has readings to
    // publish.
    fleet.cloud().reachable = false;
    co_await async::sleep(10s);
    fleet.cloud().reachable = true;
    co_await async::sleep(20s);
    co_await expect_levels(desk, 50);

    // Puts the clock right under a running engine. A correction learned from the earlier answers
    // would now be wrong by the same three hours.
    fleet.move_clock(-wrong);
    set_levels(15);
    co_await async::sleep(10s);
    co_await expect_levels(desk, 15);
    // 15 percent is low for both batteries, so the alerts work on with the corrected clock.
    EXPECT_THAT(desk.stored(kLowAlert), HasSubstr("raisedAt"));
    EXPECT_THAT(desk.stored("alerts/" + std::string(mouse_id.text()) + "__LOW"), HasSubstr("raisedAt"));
}
TEST(FleetEngine, TellsTheRightTimeWhateverItsClockSays) {
    // Ahead and behind fail differently: one gives times in the future, the other times that look
    // outdated.
    cloud::testing::play([](TestFleet& fleet) { return start_with_a_wrong_clock(fleet, 3h); });
    cloud::testing::play([](TestFleet& fleet) { return start_with_a_wrong_clock(fleet, -3h); });
}

// Allows 10 seconds for the level to arrive, and 15 between its time and the cloud's clock, in
// either direction.
Task<> expect_told(Desk& desk, int level) {
    desk.set_level(level);
    co_await async::sleep(10s);
    const auto batteries = co_await cloud::list_batteries(desk.fleet.device(2));
    EXPECT_EQ(batteries->front().lowest_level(), level);
    EXPECT_LE(abs(batteries->front().fields.observed_at - desk.fleet.cloud().documents.now()), 15s);
}

// All that the fleet does goes by the cloud's clock.
Task<> follow_a_wrong_cloud(TestFleet& fleet, Duration wrong) {
    Desk desk(fleet);
    co_await desk.start();
    co_await expect_told(desk, 50);
    // First the cloud's clock goes wrong, then right again. After an hour ahead, the stored
    // reading lies in the future, and the next level must be told nonetheless. The levels differ,
    // so that each step shows its own write.
    for (const auto& [ahead, level] : {std::pair(wrong, 40), std::pair(Duration(), 30)}) {
        fleet.cloud().documents.ahead = ahead;
        co_await async::sleep(5s);  // until it is heard
        co_await expect_told(desk, level);
    }
}
TEST(FleetEngine, TellsItsLevelSoonAfterTheCloudsClockWasWrong) {
    cloud::testing::play([](TestFleet& fleet) { return follow_a_wrong_cloud(fleet, 1h); });
    cloud::testing::play([](TestFleet& fleet) { return follow_a_wrong_cloud(fleet, -1h); });
}

Task<> lose_the_key(TestFleet& fleet) {
    engine::testing::TestAccount account(fleet);
    account.context.local.fields.node_id = "first";
    EXPECT_TRUE(co_await register_device(account.context));
    account.context.local.fields.node_id.reset();  // in the edition without links
    // Registers without a key and leaves the stored one alone; otherwise "second" below would be
    // taken as a first key and not refused.
    EXPECT_TRUE(co_await register_device(account.context));
    account.context.local.fields.node_id = "second";
    const auto refused = co_await register_device(account.context);
    EXPECT_EQ(std::get<link::LinkError>(refused.error().cause).kind, link::LinkError::ReplacedKey);
}
TEST(FleetEngine, SaysThatItsDeviceHasLostItsKey) {
    cloud::testing::play(lose_the_key);
}

// As a computer has that starts containers all day.
Task<> meet_many_networks(TestFleet& fleet) {
    Desk desk(fleet);
    co_await desk.start();
    co_await async::sleep(1min);
    // Empties the log, so that the writes of the start aren't counted.
    fleet.cloud().take_log();
    for (int i = 0; i < 120; ++i) {
        // Tells the engine that the network is back, 120 times in 600 seconds. At one write a
        // minute, that makes the 10 allowed below.
        desk.services.auth->comeback().tell();
        co_await async::sleep(5s);
    }
    EXPECT_LE(std::ranges::count(fleet.cloud().take_names(), "POST documents:commit"), 10);
}
TEST(FleetEngine, ShowsNoMoreThanASignOfLifeAMinute) {
    cloud::testing::play(meet_many_networks);
}

Task<> edit(TestFleet& fleet) {
    Desk desk(fleet);
    // Replaces the phone's record with one that can ring, which the desk checks before it leaves a
    // command.
    fleet.put("devices/" + model::digits(2),
              model::DeviceFields{.name = "Telefon",
                                  .app_version = "1",
                                  .capabilities = {model::KnownCapability("find.ring")},
                                  .last_seen_at = async::utc_now()});
    co_await desk.start();
    co_await async::sleep(5s);
    const auto renamed = co_await desk.handle->edit(fleet_edit::RenameDevice(device_id(2), "Cep"));
    EXPECT_TRUE(renamed);
    EXPECT_EQ(desk.handle->view.get().device(device_id(2))->record.display_name(), "Cep") << "at once";

    EXPECT_TRUE(co_await desk.handle->ring(device_id(2), true, 12s));
    // The desk's own record doesn't offer to ring, so the request fails before a command is
    // written.
    EXPECT_EQ((co_await desk.handle->ring(device_id(1), true, 12s)).error(),
              EngineError::Temporary("target does not accept ring commands"));
    const auto commands = co_await cloud::commands_for(fleet.device(2), device_id(2)).next();
    EXPECT_EQ(commands->value().size(), 1);

    desk.set_level(50);
    // Enough refusals to outlast the attempts within the 12 seconds, so the request can't end well
    // by trying again.
    fleet.cloud().refuse("POST documents:commit", 403, "PERMISSION_DENIED", 100);
    const auto refused = co_await desk.handle->sync_now(12s);
    EXPECT_FALSE(refused) << "whoever asks hears of it";

    // Somebody who has given up meanwhile gets nothing.
    auto given_up = async::start(desk.handle->edit(fleet_edit::RenameDevice(device_id(2), "Yanlış")));
    given_up.stop();
    co_await async::sleep(10s);
    EXPECT_EQ(desk.handle->view.get().device(device_id(2))->record.display_name(), "Cep");
}
TEST(FleetEngine, DoesWhatItIsAskedFor) {
    cloud::testing::play(edit);
}

// Hits the readings of whole lists. Writes still go through, so an edit succeeds though nothing
// can be read back afterwards.
std::optional<small_cloud::Response> give_no_lists(const small_cloud::Request& request) {
    const bool is_hit = request.name.ends_with("/devices") || request.name.ends_with("/batteries");
    return is_hit ? std::optional(small_cloud::Response{.status = 503}) : std::nullopt;
}

// The method and the path, by which hold() recognises the request.
const std::string kDeviceList = "GET documents/apps/pelisto/users/ada/devices";

Task<> edit_without_lists(TestFleet& fleet) {
    for (const int other : {3, 4}) {
        fleet.put("devices/" + model::digits(other),
                  model::DeviceFields{.name = "Tablet", .app_version = "1"});
    }
    const model::SourceId mouse = model::accessory_id(7);
    fleet.put("batteries/" + std::string(mouse.text()), cloud::testing::mouse_of(2));
    Desk desk(fleet);
    co_await desk.start();
    co_await async::sleep(5s);
    // The return type is spelled out to get a reference; by itself, the lambda would copy the
    // view. Each call looks at the view as it is then.
    const auto shown = [&]() -> const FleetView& { return desk.handle->view.get(); };
    EXPECT_EQ(shown().devices.size(), 4);
    {
        fleet.put("devices/" + model::digits(3), model::DeviceFields{.name = "Yeni", .app_version = "1"});
        // Holds back a reading of the list that was asked for before the revocation. It is let go
        // at the end of the block, and what it brings must not put device 4 back into the view.
        auto earlier = fleet.cloud().hold(kDeviceList);
        co_await earlier.arrived;
        EXPECT_TRUE(co_await desk.handle->edit(fleet_edit::RevokeDevice(device_id(4))));
    }
    co_await async::sleep(1s);
    EXPECT_EQ(shown().devices.size(), 3) << "whatever was read before";

    fleet.cloud().between = give_no_lists;
    // The spaces around the name are cut off. With the lists out of reach, the new name can come
    // into the view from the edit alone.
    EXPECT_TRUE(co_await desk.handle->edit(fleet_edit::RenameDevice(device_id(2), " Cep ")));
    EXPECT_EQ(shown().device(device_id(2))->record.display_name(), "Cep");
    EXPECT_TRUE(co_await desk.handle->edit(fleet_edit::RenameAccessory(mouse, "Minik")));
    EXPECT_EQ(shown().batteries.at(0).source.fields.custom_name, "Minik");
    for (const int lost : {2, 3}) {
        EXPECT_TRUE(co_await desk.handle->edit(fleet_edit::RevokeDevice(device_id(lost))));
        // Three devices are left at this point, so 2 remain after the first round and 1, the desk
        // itself, after the second.
        EXPECT_EQ(shown().devices.size(), 4 - lost);
    }
}
TEST(FleetEngine, ShowsAnEditAtOnceWhereTheListsCannotBeRead) {
    cloud::testing::play(edit_without_lists);
}

// From what it remembers, the person may edit the fleet before the cloud has answered.
Task<> edit_while_it_registers(TestFleet& fleet) {
    fleet.put("devices/" + model::digits(3), model::DeviceFields{.name = "Tablet", .app_version = "1"});
    Desk desk(fleet);
    // Device 3 is in the inventory as well, so it can come back from there or from the list that
    // is held.
    co_await InventoryCache(desk.folder.path()).store("ada", *co_await cloud::list_devices(fleet.device(2)));
    fleet.cloud().hold(kDeviceList);  // the first isn't held back, but the one after its record is written
    auto last = fleet.cloud().hold(kDeviceList);
    co_await desk.start();
    // From here on, the desk waits for a list in the middle of its registration, and the edit
    // comes in meanwhile.
    co_await last.arrived;
    EXPECT_TRUE(co_await desk.handle->edit(fleet_edit::RevokeDevice(device_id(3))));
    // Set before the held list is let go, so that one is the last that the desk gets, and it is
    // older than the revocation.
    fleet.cloud().between = give_no_lists;
    last.release.send({});
    co_await async::sleep(1min);
    EXPECT_FALSE(desk.handle->view.get().device(device_id(3))) << "not even from an older list";

    // Somebody has put the device back. Keeping it out must not outlast the next list that was
    // read after the edit.
    fleet.put("devices/" + model::digits(3), model::DeviceFields{.name = "Tablet", .app_version = "1"});
    fleet.cloud().between = nullptr;
    co_await async::sleep(1min);
    EXPECT_TRUE(desk.handle->view.get().device(device_id(3))) << "let in again";
}
TEST(FleetEngine, KeepsOutWhomItRevokesWhileItRegisters) {
    cloud::testing::play(edit_while_it_registers);
}

Task<> be_revoked(TestFleet& fleet) {
    Desk desk(fleet);
    co_await desk.start();
    co_await async::sleep(5s);
    // The phone puts the desk out; the desk has to find that out by itself from the cloud.
    co_await cloud::revoke_device(fleet.device(2), device_id(1));
    co_await async::sleep(10s);
    EXPECT_EQ(desk.state(), FleetHealth::SignedOut);
    EXPECT_EQ(desk.handle->health.get().error, EngineError::LocalIdentityRevoked());
    // The sign-out reaches the session in memory and the stored token, so a new start doesn't sign
    // in again.
    EXPECT_FALSE(desk.services.auth->user().get());
    EXPECT_FALSE(desk.store->token);

    // The task must end first: start() replaces the engine that it runs in.
    desk.running.reset();
    co_await desk.start();
    co_await async::sleep(1s);
    // Nobody is signed in to ask the cloud, so the reason comes from the inventory in the folder,
    // where the desk is marked as revoked.
    EXPECT_EQ(desk.handle->health.get().error, EngineError::LocalIdentityRevoked()) << "after a start, too";

    // Nor does it work on without the cloud, from what it remembers.
    fleet.cloud().reachable = false;
    // A remembered account would otherwise be enough to work on. The session fails instead and
    // shows none of the devices it remembers.
    desk.offline.set("ada");
    co_await async::sleep(10s);
    EXPECT_EQ(desk.state(), FleetHealth::Failed);
    EXPECT_THAT(desk.handle->view.get().devices, IsEmpty());
}
TEST(FleetEngine, SignsOutWhenTheDeviceIsPutOutOfTheFleet) {
    cloud::testing::play(be_revoked);
}

Task<> be_revoked_behind_a_locked_keyring(TestFleet& fleet) {
    Desk desk(fleet);
    co_await desk.start();
    co_await async::sleep(5s);
    // The token can't be removed from now on. The state must change all the same, and the removal
    // is made up for once the store opens.
    desk.store->lock();
    co_await cloud::revoke_device(fleet.device(2), device_id(1));
    co_await async::sleep(15s);
    EXPECT_EQ(desk.state(), FleetHealth::SignedOut);
    desk.store->open();
    EXPECT_FALSE(desk.store->token) << "removed as soon as that can be";
}
TEST(FleetEngine, SignsOutWithoutWaitingForTheKeyring) {
    cloud::testing::play(be_revoked_behind_a_locked_keyring);
}

Task<> notice_changes(TestFleet& fleet) {
    Desk desk(fleet);
    co_await desk.start();
    co_await async::sleep(10s);
    auto view = desk.handle->view;
    // Marks the present view as seen, so that has_changed() tells of later news alone.
    view.get_and_mark();
    co_await async::sleep(60s);
    EXPECT_FALSE(view.has_changed()) << "time alone is no news";
    // The time of the view moves on without waking its readers, so they can show how recent it is
    // and still sleep through a quiet minute.
    EXPECT_GE(*view.get().updated_at, async::utc_now() - 1s);

    co_await cloud::publish_battery(fleet.device(2),
                                    *model::BatterySource::make(model::SourceId::for_device(device_id(2)),
                                                                {.reporter = device_id(2),
                                                                 .name = "Desk",
                                                                 .components = {{.level_percent = 7}},
                                                                 .observed_at = async::utc_now()}));
    EXPECT_TRUE(co_await async::with_timeout(6s, view.changed())) << "within one reading of the list";
    EXPECT_EQ(view.get().batteries.at(0).source.lowest_level(), 7);
}
TEST(FleetEngine, ShowsWhatIsNewAndNothingElse) {
    cloud::testing::play(notice_changes);
}

// Nothing here waits, so the test makes a loop of its own in place of play(), and the desk isn't
// started: it only lends its services and watches.
TEST(FleetEngine, OffersOnlyWhatItHas) {
    async::Loop loop(async::Loop::Time::Virtual);
    TestFleet fleet;
    const Desk desk(fleet);
    // One capability at a time, so a refusal can be put down to that one or to the ports given
    // with it.
    const auto fits = [&](model::KnownCapability capability, FleetPorts ports) {
        const model::DeviceRecord record{device_id(1), {.name = "Masa", .capabilities = {capability}}};
        return FleetEngine::make(desk.services, record, std::move(ports), {}, desk.offline.subscribe())
            .has_value();
    };
    EXPECT_TRUE(fits("battery.report", {}));
    EXPECT_FALSE(fits("find.ring", {}));
    EXPECT_FALSE(fits("battery.alerts", {}));
    EXPECT_FALSE(fits(model::kPeerLink, {}));
    // This name is reserved by the engine for itself, so a single feature with it is already one
    // too many.
    EXPECT_FALSE(fits("battery.report", {.features = {{.name = "commands"}}}));
    EXPECT_FALSE(fits("battery.report", {.features = {{.name = "a"}, {.name = "a"}}}));
}

}  // namespace
}  // namespace pelisto::fleet
