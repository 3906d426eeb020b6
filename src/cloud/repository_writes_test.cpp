/*
 * Runs the repository's writes against a small cloud in memory and checks what a call returns,
 * what the store holds afterwards and whether a commit went out. The scenarios are coroutines that
 * take a fleet, and a TEST hands them to play. They stand apart from their TESTs so that some can
 * run again with the answers to their commits blanked. Taking the cloud's log also empties it, so
 * a scenario takes it just before a step to see that step's requests alone.
 */
#include "cloud/repository_writes.h"

#include "base/testing.h"
#include "cloud/repository_commands.h"
#include "cloud/repository_reads.h"
#include "cloud/repository_testing.h"
#include "model/ids_testing.h"

#include <gmock/gmock.h>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;
using async::Task;
using model::accessory_id;
using model::BatteryFields;
using model::BatterySample;
using model::device_id;
using model::DeviceFields;
using model::DeviceRecord;
using pelisto::testing::LogCapture;
using ::testing::AllOf;
using ::testing::Contains;
using ::testing::ElementsAre;
using testing::failure_of;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;
using testing::play;
using testing::TestFleet;

// The name under which the cloud logs a commit, and by which a test refuses or answers one. Writes
// go through it, so a log without it shows that nothing was changed.
const std::string kCommit = "POST documents:commit";

// Relative to the user's own root, as the fleet's put and stored expect it. Request names need the
// whole path, with apps/pelisto/users/ada/ in front.
const std::string kMouse = "batteries/" + std::string(accessory_id(1).text());

// The source is the same whoever reports it, so readings from two devices or of two moments meet
// in one document. The tests of order and of takeover rest on that.
model::BatterySource mouse(int reporter, Timestamp observed_at) {
    return {accessory_id(1), BatteryFields{.reporter = device_id(reporter),
                                           .kind = model::SourceKind::Accessory,
                                           .accessory_type = model::AccessoryType::Mouse,
                                           .name = "Mouse",
                                           .components = {{.level_percent = 50}},
                                           .observed_at = observed_at}};
}

// ---- Devices ----

Task<DeviceFields> last_device(const FirestoreFleetRepository& repository) {
    // Device 3 comes after the fleet's devices 1 and 2, so the last entry is the one just
    // registered. The list must have succeeded and hold something.
    auto devices = co_await list_devices(repository);
    co_return devices->back().fields;
}

Task<> register_a_device(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device(3);
    const Timestamp now = async::utc_now();
    // The record claims to be revoked and to have a custom name, neither of which a device may say
    // of itself. Both must be missing from what is stored.
    const DeviceRecord first{device_id(3),
                             {.name = "Desk",
                              .app_version = "1",
                              .node_id = "key",
                              .push_token = "token",
                              .created_at = now,
                              .last_seen_at = now,
                              .last_interaction_at = now,
                              .revoked = true,
                              .custom_name = "Not mine to give",
                              .last_location = model::DeviceLocation{.at = now}}};
    EXPECT_TRUE(co_await upsert_device(repository, first));
    // The expectation follows the record through the whole scenario and is compared as a whole, so
    // a field that changes unasked fails the test too.
    DeviceFields expected = first.fields;
    expected.revoked = false;
    expected.custom_name.reset();
    EXPECT_EQ(co_await last_device(repository), expected);

    // What others have changed stays, and so does what is no news.
    EXPECT_TRUE(co_await rename_device(repository, device_id(3), " Mine "));
    // Another device revokes this one, and the second record says that it isn't revoked.
    // Registering again must not bring it back.
    EXPECT_TRUE(co_await revoke_device(fleet.device(1), device_id(3)));
    // Each change tries one rule. The name, the service's id and a location one second later are
    // news. A creation one hour later, a last sight one second earlier, a missing interaction and
    // a missing token must all leave what is stored.
    DeviceRecord second = first;
    second.fields.name = "New desk";
    second.fields.service_node_id = "service";
    second.fields.push_token.reset();
    second.fields.created_at = now + 1h;
    second.fields.last_seen_at = now - 1s;
    second.fields.last_interaction_at.reset();
    second.fields.revoked = false;
    second.fields.last_location->at = now + 1s;
    EXPECT_TRUE(co_await upsert_device(repository, second));
    // Only the name, the service's id and the location come from the second record. The revocation
    // and the custom name come from the calls in between, the name without the spaces around it.
    expected.name = "New desk";
    expected.service_node_id = "service";
    expected.revoked = true;
    expected.custom_name = "Mine";
    expected.last_location->at = now + 1s;
    EXPECT_EQ(co_await last_device(repository), expected);

    fleet.cloud().take_log();
    // Of the two ids only this one is the key that binds a device: a new service_node_id was
    // accepted above.
    second.fields.node_id = "another key";
    EXPECT_EQ(failure_of(co_await upsert_device(repository, second)), "RuleDenied");
    EXPECT_THAT(fleet.cloud().take_names(), Not(Contains(kCommit)));
}

TEST(RepositoryWrites, RegisterADeviceWithoutUndoingWhatOthersDid) {
    play(register_a_device);
}

Task<> send_heartbeats(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device();
    const Timestamp now = async::utc_now();
    const std::string path = "devices/" + model::digits(1);
    // The fleet's clock stands at the start of 2026. Times are stored in whole microseconds, so
    // the interaction one nanosecond later is stored as 00:00:00 exactly.
    EXPECT_TRUE(co_await heartbeat(repository, device_id(1), now + 1s, now + 1ns));
    EXPECT_THAT(fleet.stored(path),
                AllOf(HasSubstr(R"("lastInteractionAt":{"timestampValue":"2026-01-01T00:00:00Z"})"),
                      HasSubstr(R"("lastSeenAt":{"timestampValue":"2026-01-01T00:00:01Z"})"),
                      HasSubstr(R"("name":{"stringValue":"Desk"})")));
    fleet.cloud().take_log();
    // Cut to microseconds, 1 s and 999 ns is the 1 s already stored, and the interaction is no
    // later either. With nothing new to say, the heartbeat succeeds without a commit.
    EXPECT_TRUE(co_await heartbeat(repository, device_id(1), now + 1s + 999ns, now));
    // An hour later would be news, so it is the revocation alone that keeps this heartbeat from
    // writing. The caller still gets a success.
    fleet.put(path, DeviceFields{.name = "Desk", .app_version = "1", .revoked = true});
    EXPECT_TRUE(co_await heartbeat(repository, device_id(1), now + 1h, std::nullopt));
    EXPECT_THAT(fleet.cloud().take_names(), Not(Contains(kCommit)));
    EXPECT_EQ(failure_of(co_await heartbeat(fleet.device(3), device_id(3), now, now)), "NotFound");
    // The repository sees its own device in this list before the record is taken away behind its
    // back. A record that was there and is missing now counts as trouble, whereas device 3 above
    // was never registered and gets NotFound.
    co_await list_devices(repository);
    fleet.remove(path);
    EXPECT_EQ(failure_of(co_await heartbeat(repository, device_id(1), now, now)), "NetworkUnavailable")
        << "a cloud without it is in trouble";
}

TEST(RepositoryWrites, HeartbeatsOnlyMoveForward) {
    play(send_heartbeats);
}

Task<DeviceFields> first_device(const FirestoreFleetRepository& repository) {
    // Device 1 leads the list, as device 3 ends it in last_device.
    auto devices = co_await list_devices(repository);
    co_return devices->front().fields;
}

// All that a clock wrote that was three hours ahead.
Task<> overcome_wrong_times(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device();
    const Timestamp now = async::utc_now();
    // Elsewhere an earlier time loses to a later one that is stored. A stored time this far ahead
    // of the clock must not win, or the device would seem unchanged for three hours.
    const Timestamp wrong = now + 3h;
    const std::string path = "devices/" + model::digits(1);
    const DeviceFields device{
        .name = "Desk", .app_version = "1", .last_seen_at = wrong, .last_interaction_at = wrong};
    fleet.put(path, device);
    EXPECT_TRUE(co_await heartbeat(repository, device_id(1), now, now));
    EXPECT_EQ((co_await first_device(repository)).last_seen_at, now);
    EXPECT_EQ((co_await first_device(repository)).last_interaction_at, now);

    // The heartbeat has just put both times right, so the wrong ones are stored again for
    // upsert_device to meet.
    fleet.put(path, device);
    DeviceRecord record{device_id(1), device};
    record.fields.last_seen_at = now;
    EXPECT_TRUE(co_await upsert_device(repository, record));
    EXPECT_EQ((co_await first_device(repository)).last_seen_at, now);

    // By order alone the reading of now would be a StaleReading, being three hours older than the
    // one stored.
    fleet.put(kMouse, mouse(1, wrong).fields);
    EXPECT_TRUE(co_await publish_battery(repository, mouse(1, now)));
    EXPECT_EQ((co_await list_batteries(repository))->front().fields.observed_at, now);
}

TEST(RepositoryWrites, AreNotHeldBackByAClockThatWasWrong) {
    play(overcome_wrong_times);
}

Task<> write_for_others(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device(1);
    const DeviceRecord other{device_id(2), {.name = "Desk", .app_version = "1"}};
    const Timestamp now = async::utc_now();
    EXPECT_EQ(failure_of(co_await upsert_device(repository, other)), "RuleDenied");
    EXPECT_EQ(failure_of(co_await heartbeat(repository, device_id(2), now, now)), "RuleDenied");
    // For a battery the reporter decides, not the source: the same mouse reported by device 1
    // would be accepted.
    EXPECT_EQ(failure_of(co_await publish_battery(repository, mouse(2, now))), "RuleDenied");
    EXPECT_EQ(failure_of(co_await set_push_token(repository, device_id(2), "x")), "RuleDenied");
    // Stricter than a log without a commit: none of the four calls may send even a read.
    EXPECT_THAT(fleet.cloud().take_names(), IsEmpty());
}

TEST(RepositoryWrites, ADeviceSpeaksOnlyForItself) {
    play(write_for_others);
}

Task<> set_single_fields(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device(1);
    EXPECT_TRUE(co_await set_push_token(repository, device_id(1), std::string(4096, 'x')));
    // An emoji is one code point but two UTF-16 units and four bytes of UTF-8. With 4095 letters
    // that makes 4096 code points, which would fit, but 4097 units or 4099 bytes, which don't. So
    // the limit isn't counted in code points.
    EXPECT_EQ(failure_of(co_await set_push_token(repository, device_id(1), std::string(4095, 'x') + "😀")),
              R"(InvalidInput("pushToken"))");
    // A patch must not create what it can't find. An empty string from stored means that there is
    // no such document.
    EXPECT_EQ(failure_of(co_await patch(repository, "devices", "x", "f", documents::boolean(true))),
              "NotFound");
    EXPECT_EQ(fleet.stored("devices/x"), "");

    // Device 2 reports the mouse and device 1 renames it: names may be changed by anybody.
    fleet.put(kMouse, mouse(2, {}).fields);
    EXPECT_TRUE(co_await rename_device(repository, accessory_id(1), "Rat"));
    EXPECT_THAT(fleet.stored(kMouse), HasSubstr(R"("customName":{"stringValue":"Rat"})"));
    // Nothing is left of a blank name once it is trimmed, so it counts as none. The field stays in
    // the document as a null.
    EXPECT_TRUE(co_await rename_device(repository, accessory_id(1), "  "));
    EXPECT_THAT(fleet.stored(kMouse), HasSubstr(R"("customName":{"nullValue":null})"));
    EXPECT_EQ(failure_of(co_await rename_device(repository, device_id(2), std::string(65, 'x'))),
              R"(InvalidInput("customName"))");
    // This is the battery of device 2 itself, not an accessory that it reports, so the device is
    // what has to be renamed.
    EXPECT_EQ(
        failure_of(co_await rename_device(repository, model::SourceId::for_device(device_id(2)), "Rat")),
        R"(InvalidInput("SELF sources use the device name"))");
}

TEST(RepositoryWrites, SetOneFieldOfWhatExists) {
    play(set_single_fields);
}

Task<> change_in_trouble(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device(1);
    // Answers the next commits with a 403, as many as asked for. Two are fewer than the
    // repository's tries and stay unseen by the caller, ten are more and come out as RuleDenied.
    const auto deny = [&fleet](int times) { fleet.cloud().refuse(kCommit, 403, "PERMISSION_DENIED", times); };
    deny(2);
    EXPECT_TRUE(co_await rename_device(repository, device_id(2), "Phone"));
    deny(10);
    EXPECT_EQ(failure_of(co_await rename_device(repository, device_id(2), "Watch")), "RuleDenied");
    // A conflict is passed on to whoever renames, unlike in append_battery_sample, which tries
    // again.
    fleet.cloud().refuse(kCommit, 409, "ABORTED");
    EXPECT_EQ(failure_of(co_await rename_device(repository, device_id(2), "Watch")), "Conflict");
    // Neither of the failed calls may have stored its name.
    EXPECT_THAT(fleet.stored("devices/" + model::digits(2)), HasSubstr(R"({"stringValue":"Phone"})"));

    fleet.put(kMouse, mouse(1, {}).fields);
    // Deleting and revoking must outlast a passing refusal just as renaming does.
    deny(2);
    EXPECT_EQ(co_await delete_battery_at(repository, accessory_id(1), {}, repository.epoch()), true);
    deny(2);
    EXPECT_TRUE(co_await revoke_device(repository, device_id(2)));
}

// In trouble the store also denies what its rules allow.
TEST(RepositoryWrites, TakeARefusalForOneOnlyIfItStands) {
    play(change_in_trouble);
}

// ---- Batteries ----

Task<> publish_readings(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device(1);
    const Timestamp now = async::utc_now();
    // Stored as now, since the 999 ns are cut off. That is why a reading of now is accepted next
    // as the same moment, and one a microsecond earlier is stale.
    EXPECT_TRUE(co_await publish_battery(repository, mouse(1, now + 999ns)));
    // The readings carry no custom name, so publishing again after this shows that the stored one
    // is kept.
    EXPECT_TRUE(co_await rename_device(repository, accessory_id(1), "Rat"));
    EXPECT_TRUE(co_await publish_battery(repository, mouse(1, now))) << "the same moment";
    EXPECT_EQ((co_await list_batteries(repository))->front().fields.custom_name, "Rat");
    EXPECT_EQ(failure_of(co_await publish_battery(repository, mouse(1, now - 1us))), "StaleReading");

    const auto sample =
        BatterySample::make(accessory_id(1), now + 123'456'789ns, {{model::ComponentRole::Main, 50}}, false)
            .value();
    // Two conflicts in a row are overcome by trying again, and the caller sees only the success.
    fleet.cloud().refuse(kCommit, 409, "ABORTED", 2);
    EXPECT_TRUE(co_await append_battery_sample(repository, sample));
    // A sample's id is made of its time: 1767225600 are the seconds of the start of 2026, and
    // 123,456,789 ns become 123456 microseconds, written with nine digits as 123456000.
    EXPECT_NE(fleet.stored(kMouse + "/history/1767225600_123456000"), "");
    fleet.cloud().take_log();
    // The same time gives the same id, so the point is found to be there and nothing is sent to
    // store it.
    EXPECT_TRUE(co_await append_battery_sample(repository, sample));
    EXPECT_THAT(fleet.cloud().take_names(), Not(Contains(kCommit)));
    // The sample names its source but no reporter. The stored mouse belongs to device 1, so device
    // 2 may not add to its history.
    EXPECT_EQ(failure_of(co_await append_battery_sample(fleet.device(2), sample)), "RuleDenied");
}

TEST(RepositoryWrites, PublishReadingsInOrder) {
    play(publish_readings);
}

void put_history(TestFleet& fleet, int samples) {
    const auto sample =
        BatterySample::make(accessory_id(1), {}, {{model::ComponentRole::Main, 50}}, false).value();
    // The ids are plain numbers rather than times, which will do because the deletion takes
    // whatever the history lists.
    for (int number = 0; number < samples; ++number) {
        fleet.put(kMouse + "/history/" + std::to_string(number), sample.fields);
    }
}

Task<> delete_a_battery(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device(1);
    const std::uint64_t epoch = repository.epoch();
    // An alert's id begins with that of its source. The second alert belongs to another source and
    // must survive.
    const std::string alert = std::string(accessory_id(1).text()) + "__LOW";
    const std::string others_alert = "alerts/" + std::string(accessory_id(2).text()) + "__LOW";
    fleet.put(kMouse, mouse(2, {}).fields);
    fleet.put("alerts/" + alert,
              model::BatteryAlert{.source_id = accessory_id(1), .expire_at = Timestamp() + 1h});
    fleet.put(others_alert, model::BatteryAlert{.source_id = accessory_id(2), .expire_at = Timestamp() + 1h});
    // More than one commit may carry, so that the deletion has to go in batches.
    put_history(fleet, 1000);

    // The epoch ties a deletion to the session it was decided in. One that isn't the present one
    // is refused.
    EXPECT_EQ(failure_of(co_await delete_battery_at(repository, accessory_id(1), {}, epoch - 1)),
              "Unauthorized");
    // Device 1 is named as the reporter, but the mouse is device 2's by now: no failure, just
    // false, and the source stays.
    EXPECT_EQ(co_await delete_battery_at(repository, accessory_id(1), device_id(1), epoch), false);
    EXPECT_NE(fleet.stored(kMouse), "");

    // The connection breaks after the source itself has gone: the next try does the rest.
    const std::string history = "apps/pelisto/users/ada/" + kMouse + "/history";
    fleet.cloud().refuse("GET documents/" + history, 503, "UNAVAILABLE");
    EXPECT_EQ(failure_of(co_await delete_battery_at(repository, accessory_id(1), device_id(2), epoch)),
              "NetworkUnavailable");
    EXPECT_EQ(fleet.stored(kMouse), "");
    fleet.cloud().take_log();
    // With the source gone there is no reporter left to compare, and the deletion goes on to the
    // history and the alerts instead of stopping at what is missing.
    EXPECT_EQ(co_await delete_battery_at(repository, accessory_id(1), device_id(2), epoch), true);
    EXPECT_EQ(fleet.stored(kMouse + "/history/999"), "");
    EXPECT_EQ(fleet.stored("alerts/" + alert), "");
    EXPECT_NE(fleet.stored(others_alert), "");
    std::vector<std::size_t> writes;
    for (const small_cloud::Request& request : fleet.cloud().take_log()) {
        if (request.name != kCommit) continue;
        const auto body = json::read_text<json::Value>(request.body).value();
        writes.push_back(body.find("writes")->as<json::Value::Array>()->size());
    }
    // The 1000 samples go in commits of at most 400, so 400, 400 and 200, and the single alert
    // follows. The source has no commit here because the first try had already deleted it.
    EXPECT_THAT(writes, ElementsAre(400, 400, 200, 1));

    // Nothing is deleted by a list that names what isn't in it.
    fleet.cloud().respond(
        "GET documents/" + history,
        {.body = R"({"documents":[{"name":")" +
                 repository.firestore().resource(repository.path("devices", "x")) + R"("}]})"});
    // The history now claims to hold a device's record. One foreign name must stop the deletion
    // before a commit, or a wrong list could delete anything.
    fleet.cloud().take_log();
    EXPECT_EQ(failure_of(co_await delete_battery_at(repository, accessory_id(1), {}, epoch)), "InvalidData");
    EXPECT_THAT(fleet.cloud().take_names(), Not(Contains(kCommit)));
}

TEST(RepositoryWrites, DeleteABatteryWithAllThatHangsOffIt) {
    play(delete_a_battery);
}

Task<> revoke(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device(1);
    // The battery of device 1 itself, reported by device 1. Clearing away what device 2 reports
    // must leave it.
    const std::string own = "batteries/dev_" + model::digits(1);
    fleet.put(kMouse, mouse(2, {}).fields);
    fleet.put(own,
              BatteryFields{.reporter = device_id(1), .name = "Desk", .components = {{.level_percent = 50}}});
    EXPECT_EQ(failure_of(co_await revoke_device(repository, device_id(3))), "NotFound");
    // The commit is answered with a 200 but never reaches the store. The call has to notice that
    // the device still isn't revoked, and the next one, which gets through, succeeds.
    fleet.cloud().respond(kCommit, {.body = "{}"});
    EXPECT_EQ(failure_of(co_await revoke_device(repository, device_id(2))), "NetworkUnavailable");
    EXPECT_TRUE(co_await revoke_device(repository, device_id(2)));
    EXPECT_THAT(fleet.stored("devices/" + model::digits(2)), HasSubstr(R"("revoked":{"booleanValue":true})"));

    // delete_batteries_of returns nothing, so its failures show only in the log. The first run
    // fails at the list and the second at a commit, and both must end quietly with one line each.
    const LogCapture log;
    const std::string listing = "GET documents/apps/pelisto/users/ada/batteries";
    fleet.cloud().refuse(listing, 503, "UNAVAILABLE");
    co_await delete_batteries_of(repository, device_id(2));
    fleet.cloud().refuse(kCommit, 503, "UNAVAILABLE");
    co_await delete_batteries_of(repository, device_id(2));
    EXPECT_THAT(
        log.lines(),
        ElementsAre(HasSubstr(R"(Could not list a revoked device's batteries error="NetworkUnavailable")"),
                    HasSubstr(R"(Could not delete a revoked device's battery error="NetworkUnavailable")")));
    // Without trouble a later run finishes what the earlier ones left.
    co_await delete_batteries_of(repository, device_id(2));
    EXPECT_EQ(fleet.stored(kMouse), "");
    EXPECT_NE(fleet.stored(own), "");
}

TEST(RepositoryWrites, RevokeADeviceWithTheBatteriesThatItReports) {
    play(revoke);
}

// ---- Whether it was stored ----

template <Task<> (*Test)(TestFleet& fleet)>
Task<> write_without_an_answer(TestFleet& fleet) {
    // The commit has been carried out and only its answer is lost: empty at first, then an empty
    // object, and so on in turn. Refusals keep their own answers, so the scenarios' failures stay
    // as they are.
    fleet.cloud().reword = [is_empty = true](const small_cloud::Request& request,
                                             small_cloud::Response& response) mutable {
        if (request.name != kCommit || response.status != 200) return;
        response.body = std::exchange(is_empty, !is_empty) ? "" : "{}";
    };
    // This is no coroutine, so the hook is in place before the scenario's task is made. It
    // captures nothing but its own flag and can outlive this call.
    return Test(fleet);
}

TEST(RepositoryWrites, NeedNoWordOfTheStore) {
    // The scenarios keep all their expectations, the counts of commits included, so finding out
    // whether a write was stored must not cost a second commit.
    play(write_without_an_answer<register_a_device>);
    play(write_without_an_answer<send_heartbeats>);
    play(write_without_an_answer<set_single_fields>);
    play(write_without_an_answer<publish_readings>);
    play(write_without_an_answer<delete_a_battery>);
}

// A store in trouble, which says something else to whoever looks after the commit.
Task<> write_in_vain(TestFleet& fleet) {
    const FirestoreFleetRepository repository = fleet.device(1);
    const model::CommandFields command{
        .from = device_id(2), .to = device_id(1), .expire_at = Timestamp() + 1min};
    fleet.put("commands/x", command);
    fleet.put(kMouse, mouse(1, {}).fields);
    // Eight rounds: two answers to the commit, each with four to whatever is asked after it.
    for (const char* to_commit : {"", "{}"}) {
        for (const auto& [status, body] : {std::pair(200, ""), {200, "{}"}, {404, ""}, {404, "{}"}}) {
            bool is_committed = false;
            // A response from here takes the cloud's place, and none lets the request through.
            // Reads before the commit are real, so the call finds its document; the commit is
            // swallowed; what follows gets this round's answer. The list of devices never says
            // 404, only 200 with an empty body or object. The hook refers to variables of this
            // round and must be replaced or removed before it is called again.
            fleet.cloud().between = [&](const small_cloud::Request& request) {
                is_committed |= request.name == kCommit;
                if (request.name == kCommit) return std::optional(small_cloud::Response{.body = to_commit});
                if (!is_committed) return std::optional<small_cloud::Response>();
                const bool is_list = request.name.ends_with("/devices");
                return std::optional(small_cloud::Response{is_list ? 200 : status, body});
            };
            const auto renamed = co_await rename_device(repository, accessory_id(1), "Rat");
            // delete_command has to find its command first, so its reads must get through again
            // until it commits.
            is_committed = false;
            const auto deleted = co_await delete_command(repository, "x");
            EXPECT_EQ(failure_of(renamed), "NetworkUnavailable") << to_commit << ' ' << status << body;
            // The harder case: a 404 after a deletion looks like success, yet the command is still
            // there. One missing document is no proof while the store also gives nonsense for the
            // devices.
            EXPECT_EQ(failure_of(deleted), "NetworkUnavailable") << to_commit << ' ' << status << body;
        }
    }
    // From here on the cloud answers for itself, and both writes go through as if never tried.
    fleet.cloud().between = nullptr;
    EXPECT_TRUE(co_await rename_device(repository, accessory_id(1), "Rat"));
    EXPECT_TRUE(co_await delete_command(repository, "x"));
    EXPECT_EQ(fleet.stored("commands/x"), "");
}

TEST(RepositoryWrites, BelieveNoStoreInTrouble) {
    play(write_in_vain);
}

}  // namespace
}  // namespace pelisto::cloud
