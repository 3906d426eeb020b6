#include "cloud/repository_reads.h"

#include "base/testing.h"
#include "cloud/repository_testing.h"
#include "cloud/repository_writes.h"
#include "model/ids_testing.h"

#include <gmock/gmock.h>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;
using async::Task;
using model::accessory_id;
using model::BatterySample;
using model::device_id;
using model::DeviceRecord;
using pelisto::testing::LogCapture;
using ::testing::AllOf;
using ::testing::ElementsAre;
using testing::failure_of;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using testing::play;
using testing::TestFleet;

const std::string kDevices = "GET documents/apps/pelisto/users/ada/devices";

// How many records an item tells of, or its failure.
template <class T>
std::string told(const std::optional<CloudResult<std::vector<T>>>& item) {
    if (!item) return "end";
    return *item ? std::to_string((*item)->size()) : failure_of(*item);
}

// ---- Once ----

Task<> skip_malformed_documents(TestFleet& fleet) {
    fleet.put("alerts/" + std::string(accessory_id(1).text()) + "__LOW",
              model::BatteryAlert{.source_id = accessory_id(1), .expire_at = Timestamp() + 1h});
    fleet.put_fields("devices/" + model::digits(3), {});
    fleet.put_fields("devices/session", {});
    const FirestoreFleetRepository repository = fleet.device();
    const LogCapture log;
    EXPECT_EQ((co_await list_devices(repository))->size(), 2);
    const auto invalid =
        HasSubstr(R"(Skipped invalid Firestore document collection="devices" error="InvalidData")");
    EXPECT_THAT(log.lines(), ElementsAre(AllOf(invalid, HasSubstr(model::digits(3))),
                                         AllOf(invalid, HasSubstr(R"(document="session")"))));
    co_await list_devices(repository);
    EXPECT_EQ(log.lines().size(), 2) << "once for each";
    EXPECT_EQ((co_await list_alerts(repository))->size(), 1);
    EXPECT_THAT((co_await list_batteries(repository)).value(), IsEmpty());

    const std::string devices = repository.firestore().resource("apps/pelisto/users/ada/devices");
    fleet.cloud().respond(
        kDevices, {.body = R"({"documents":[5,{"fields":{}},{"name":"elsewhere/)" + model::digits(1) +
                           R"("},{"name":")" + devices + R"(/a/b"},{"name":")" + devices + R"(/"}]})"});
    const LogCapture more;
    EXPECT_THAT((co_await list_devices(fleet.device())).value(), IsEmpty());
    const auto malformed = HasSubstr(R"(Skipped malformed Firestore document envelope collection="devices")");
    EXPECT_THAT(more.lines(), ElementsAre(malformed, malformed, invalid, invalid, invalid));
}

TEST(RepositoryReads, SkipWhatTheyCannotRead) {
    play(skip_malformed_documents);
}

Task<> read_history(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device();
    const Timestamp now = async::utc_now();
    const auto put = [&](const std::string& id, Timestamp at) {
        const auto sample =
            BatterySample::make(accessory_id(1), at, {{model::ComponentRole::Main, 50}}, false).value();
        fleet.put("batteries/" + std::string(accessory_id(1).text()) + "/history/" + id, sample.fields);
    };
    put("old", now - 31 * 24h);
    EXPECT_EQ((co_await latest_battery_sample(repository, accessory_id(1))).value(), std::nullopt);
    put("c", now - 1h);
    put("a", now - 2h);
    put("b", now - 3h);
    EXPECT_EQ((co_await latest_battery_sample(repository, accessory_id(1))).value()->fields.observed_at,
              now - 1h);
    const auto history = (co_await read_battery_history(repository, accessory_id(1), now - 2h)).value();
    std::vector<Duration> ages;
    for (const BatterySample& sample : history) ages.push_back(now - sample.fields.observed_at);
    EXPECT_THAT(ages, ElementsAre(2h, 1h));
    EXPECT_THAT((co_await read_battery_history(repository, accessory_id(1), now)).value(), IsEmpty());
}

TEST(RepositoryReads, FindTheHistoryOfABattery) {
    play(read_history);
}

Task<> read_one_command(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device();
    const Timestamp now = async::utc_now();
    fleet.put("commands/x",
              model::CommandFields{
                  .from = device_id(2), .to = device_id(1), .created_at = now, .expire_at = now + 1min});
    EXPECT_EQ((co_await read_command(repository, "x")).value()->fields.from, device_id(2));
    EXPECT_EQ((co_await read_command(repository, "y")).value(), std::nullopt);
    EXPECT_EQ(failure_of(co_await read_command(repository, "x/y")),
              R"(InvalidInput("Firestore document ID"))");
    co_await async::sleep(1min);
    EXPECT_EQ((co_await read_command(repository, "x")).value(), std::nullopt);
}

TEST(RepositoryReads, GiveACommandUntilItExpires) {
    play(read_one_command);
}

// ---- Again and again ----

Task<std::string> next_told(ListStream<DeviceRecord>& stream) {
    co_return told(co_await stream.next());
}

Task<> follow_devices(TestFleet& fleet) {
    auto stream = devices(fleet.device());
    EXPECT_THAT(fleet.cloud().take_names(), IsEmpty()) << "nobody has asked yet";
    EXPECT_EQ(told(co_await stream.next()), "2");

    // Equal answers wake nobody, an outage in between changes nothing.
    const async::Instant start = async::MonoClock::now();
    EXPECT_FALSE(co_await async::with_timeout(21s, stream.next()));
    EXPECT_EQ(fleet.cloud().take_names().size(), 1 + 4);
    fleet.cloud().refuse(kDevices, 503, "UNAVAILABLE");
    EXPECT_EQ(told(co_await stream.next()), "NetworkUnavailable");
    EXPECT_EQ(async::MonoClock::now() - start, 25s) << "the pause went on when the waiter had left";
    fleet.cloud().refuse(kDevices, 409, "ABORTED");
    EXPECT_EQ(told(co_await stream.next()), "Conflict");
    EXPECT_FALSE(co_await async::with_timeout(12s, stream.next()));

    // Whoever asked is gone when there is something to tell.
    {
        const auto gone = async::start(next_told(stream));
        co_await async::sleep(1s);
    }
    co_await async::sleep(10s);
    fleet.cloud().documents.remove("apps/pelisto/users/ada/devices/" + model::digits(2));
    EXPECT_EQ(told(co_await stream.next()), "1");

    // The pause begins when somebody asks again.
    co_await async::sleep(20s);
    fleet.put("devices/" + model::digits(1), model::DeviceFields{.name = "Masa", .app_version = "1"});
    const async::Instant asked = async::MonoClock::now();
    EXPECT_EQ(told(co_await stream.next()), "1");
    EXPECT_EQ(async::MonoClock::now() - asked, 5s);

    co_await fleet.session().sign_out();
    EXPECT_EQ(told(co_await stream.next()), "end");
    EXPECT_EQ(told(co_await stream.next()), "end");
}

TEST(RepositoryStreams, TellOnlyOfChanges) {
    play(follow_devices);
}

Task<> meet_nonsense(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device();
    auto stream = devices(repository);
    co_await stream.next();
    const LogCapture log;
    for (const small_cloud::Response& nonsense : {small_cloud::Response{.status = 400, .body = "{}"},
                                                  {.status = 404, .body = "{}"},
                                                  {.status = 499, .body = "{}"},
                                                  {.body = "{\"documents\":[{"},
                                                  {.body = "{}"}}) {
        auto back = fleet.session().comeback().subscribe();
        const async::Instant start = async::MonoClock::now();
        fleet.cloud().between = [&](const small_cloud::Request&) { return std::optional(nonsense); };
        for (int i = 0; i < 100; ++i) {
            EXPECT_EQ(told(co_await stream.next()), "NetworkUnavailable") << nonsense.status << nonsense.body;
            co_await repository.firestore().get(repository.epoch(), repository.arrangement_path());
        }
        EXPECT_EQ(repository.firestore().away_since(), start + 5s) << nonsense.status << nonsense.body;
        EXPECT_THAT(log.lines().back(), HasSubstr("The document store makes no sense"));
        EXPECT_FALSE(back.has_changed());
        EXPECT_NE(failure_of(co_await revoke_device(repository, device_id(2))), "NotFound")
            << "a lost device is still there";
        fleet.cloud().between = nullptr;
        EXPECT_TRUE(co_await list_devices(repository));
        EXPECT_TRUE(back.has_changed()) << "whoever waits needn't any more";
    }
    EXPECT_EQ(log.lines().size(), 5) << "once for each outage";
}

TEST(RepositoryStreams, TakeNonsenseForAnOutage) {
    play(meet_nonsense);
}

Task<> miss_itself(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device();
    auto stream = devices(repository);
    co_await stream.next();
    std::string list = "{}";
    fleet.cloud().between = [&](const small_cloud::Request& request) {
        const bool is_hit = request.name == kDevices;
        return is_hit ? std::optional(small_cloud::Response{.body = list}) : std::nullopt;
    };
    for (int i = 0; i < 100; ++i) EXPECT_EQ(told(co_await stream.next()), "NetworkUnavailable");

    // Nonsense that changes finds neither now and then, but something else in between.
    const std::string own = kDevices + '/' + model::digits(1);
    for (const bool is_list_odd : {true, false}) {
        for (int i = 0; i < 3; ++i) {
            fleet.cloud().refuse(own, 404, "NOT_FOUND");
            EXPECT_EQ(failure_of(co_await list_devices(repository)), "NetworkUnavailable");
            list = is_list_odd ? "[{" : "{}";
            if (!is_list_odd) fleet.cloud().refuse(own, 503, "UNAVAILABLE");
            EXPECT_EQ(failure_of(co_await list_devices(repository)), "NetworkUnavailable");
            list = "{}";
            co_await async::sleep(1min);
        }
    }

    fleet.remove("devices/" + model::digits(1));  // the account has been deleted
    const async::Instant start = async::MonoClock::now();
    std::string outcome = "NetworkUnavailable";
    while (outcome == "NetworkUnavailable") outcome = told(co_await stream.next());
    EXPECT_EQ(outcome, "0");
    EXPECT_EQ(async::MonoClock::now() - start, 5s + 1min);
}

TEST(RepositoryStreams, MissTheirOwnDeviceOnlyIfItIsGone) {
    play(miss_itself);
}

Task<> leave_while_following(TestFleet& fleet) {
    // Pausing, reading the first list, and not yet begun.
    auto informed = devices(fleet.device());
    co_await informed.next();
    auto reading = devices(fleet.device());
    auto unasked = devices(fleet.device());

    auto held = fleet.cloud().hold(kDevices);
    auto end_of_reading = async::start(next_told(reading));
    auto end_of_informed = async::start(next_told(informed));
    co_await held.arrived;
    const async::Instant start = async::MonoClock::now();
    EXPECT_TRUE(co_await fleet.session().sign_out());
    EXPECT_EQ(co_await end_of_informed, "end");
    EXPECT_EQ(co_await end_of_reading, "Unauthorized");
    EXPECT_EQ(async::MonoClock::now(), start);
    EXPECT_EQ(told(co_await reading.next()), "end");

    fleet.cloud().take_log();
    EXPECT_EQ(told(co_await unasked.next()), "Unauthorized");
    EXPECT_EQ(told(co_await unasked.next()), "end");
    EXPECT_THAT(fleet.cloud().take_names(), IsEmpty());
}

TEST(RepositoryStreams, EndWithTheSignIn) {
    play(leave_while_following);
}

Task<std::string> next_of(ListStream<model::BatteryAlert>& one, ListStream<model::BatteryAlert>& other) {
    const auto [first, second] = co_await async::join(one.next(), other.next());
    co_return told(first) + ' ' + told(second);
}

// Each document that the store hands out is paid for.
Task<> follow_alerts_twice(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device();
    auto one = alerts(repository);
    auto other = alerts(repository);
    EXPECT_EQ(co_await next_of(one, other), "0 0");
    co_await async::sleep(2s);
    fleet.cloud().take_log();
    EXPECT_FALSE(co_await async::with_timeout(61s, next_of(one, other)));
    EXPECT_EQ(fleet.cloud().take_names().size(), 12);
    fleet.cloud().refuse("GET documents/apps/pelisto/users/ada/alerts", 503, "UNAVAILABLE");
    EXPECT_EQ(co_await next_of(one, other), "NetworkUnavailable NetworkUnavailable");

    // A new one begins with what is stored by then, and so does who asks once.
    const model::BatteryAlert alert{.source_id = accessory_id(1), .expire_at = Timestamp() + 1h};
    fleet.put("alerts/" + alert.id(), alert);
    EXPECT_EQ(told(co_await alerts(repository).next()), "1");
    EXPECT_EQ((co_await list_alerts(repository))->size(), 1);
    EXPECT_EQ(co_await next_of(one, other), "1 1");

    // One that nobody asks any more holds up no other.
    fleet.cloud().delay = [] { return 1s; };
    fleet.remove("alerts/" + alert.id());
    EXPECT_FALSE(co_await async::with_timeout(5500ms, one.next()));
    const auto answer = co_await async::with_timeout(10s, other.next());
    EXPECT_TRUE(answer && told(*answer) == "0");
}

TEST(RepositoryStreams, OfAlertsShareTheirAnswers) {
    play(follow_alerts_twice);
}

}  // namespace
}  // namespace pelisto::cloud
