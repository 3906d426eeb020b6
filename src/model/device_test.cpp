/*
 * Pins down the JSON form of device records, the messages for input that cannot be read, the
 * limits, and the presence, names and reduced copies derived from a record. Most tests start from
 * phone(), a valid record last seen at kNow, and change one thing, so that the result can be put
 * down to that change. broken() runs such a change through DeviceRecord::make and returns the name
 * of the rule it breaks. Nothing here asks the real clock: times are kNow plus or minus an offset.
 */
#include "model/device.h"

#include "base/json_testing.h"

#include <functional>
#include <limits>

#include <gtest/gtest.h>

namespace pelisto::model {
namespace {

using namespace std::chrono_literals;

const DeviceId kId = *DeviceId::parse("0123456789abcdef0123456789abcdef");
const Timestamp kNow = *Timestamp::parse("2025-03-01T09:30:00Z");

// The platform stays at its default, the first enumerator, Android. Together with the token that
// makes the device one that can be woken, which the presence cases depend on.
DeviceRecord phone() {
    DeviceRecord record{kId, {.name = "Phone", .push_token = "token"}};
    record.fields.last_seen_at = kNow;
    return record;
}

// The rule that a change breaks; empty if none.
std::string broken(const std::function<void(DeviceFields&)>& change) {
    DeviceFields fields = phone().fields;
    change(fields);
    const auto made = DeviceRecord::make(DeviceId(), fields);
    return made ? "" : std::string(made.error().what());
}

std::string repeated(std::string_view text, std::size_t times) {
    std::string all;
    while (times-- > 0) all += text;
    return all;
}

TEST(Device, HasItsKeysBesideTheIdentifier) {
    // Has the keys in the order of the tables, with the identifier in front. The write-only keys
    // are null, although the input below gives values for two of them.
    const std::string written =
        R"({"id":"0123456789abcdef0123456789abcdef","name":"Desk","manufacturer":"Maker","model":"M1",)"
        R"("platform":"WEAR_OS","formFactor":"LAPTOP","osVersion":"12","appVersion":"1.0","nodeId":"node",)"
        R"("serviceNodeId":"service","pushToken":"token","capabilities":["find.ring","screen.sink.v1"],)"
        R"("createdAt":"2025-03-01T09:30:00.250Z","lastSeenAt":"2025-03-01T07:30:00Z",)"
        R"("lastInteractionAt":"2025-03-01T09:30:00.000001Z","revoked":true,"customName":"Mine",)"
        R"("macAddress":null,"lanBroadcast":null,"networkId":null,)"
        R"("lastLocation":{"lat":45.0,"lng":-180.0,"accuracyMeters":0.5,"at":"2025-03-01T09:30:00Z"}})";
    // The input strays from the written form in ways that the reader accepts: keys in another
    // order, a variant as an object, a location as a sequence, whole numbers for doubles and an
    // unknown key "Name". The values come out in one form: 09:30 at +02:00 becomes 07:30Z, .25
    // becomes .250, and the capabilities are sorted with the repeated one dropped.
    // "macAddress":[5] is no string, but raises no error because that key is not read.
    json::text<DeviceRecord>(
        R"({"revoked":true,"name":"Desk","manufacturer":"Maker","model":"M1","platform":"WEAR_OS",)"
        R"("formFactor":{"LAPTOP":{}},"osVersion":"12","appVersion":"1.0","nodeId":"node",)"
        R"("serviceNodeId":"service","pushToken":"token","macAddress":[5],"lanBroadcast":"b",)"
        R"("capabilities":["screen.sink.v1","find.ring","find.ring"],"createdAt":"2025-03-01T09:30:00.25Z",)"
        R"("lastSeenAt":"2025-03-01T09:30:00+02:00","lastInteractionAt":"2025-03-01 09:30:00.000001Z ",)"
        R"("lastLocation":[45,-180,0.5,"2025-03-01T09:30:00Z"],"customName":"Mine","Name":1,)"
        R"("id":"0123456789abcdef0123456789abcdef"})",
        written);
    // Reading the written text back shows that its null write-only keys do no harm. The tree then
    // sorts the keys by name, those inside lastLocation included.
    EXPECT_EQ(*json::write_text(*json::write_tree(*json::read_text<DeviceRecord>(written))),
              R"({"appVersion":"1.0","capabilities":["find.ring","screen.sink.v1"],)"
              R"("createdAt":"2025-03-01T09:30:00.250Z","customName":"Mine","formFactor":"LAPTOP",)"
              R"("id":"0123456789abcdef0123456789abcdef","lanBroadcast":null,)"
              R"("lastInteractionAt":"2025-03-01T09:30:00.000001Z","lastLocation":)"
              R"({"accuracyMeters":0.5,"at":"2025-03-01T09:30:00Z","lat":45.0,"lng":-180.0},)"
              R"("lastSeenAt":"2025-03-01T07:30:00Z","macAddress":null,"manufacturer":"Maker","model":"M1",)"
              R"("name":"Desk","networkId":null,"nodeId":"node","osVersion":"12","platform":"WEAR_OS",)"
              R"("pushToken":"token","revoked":true,"serviceNodeId":"service"})");

    // Set in code, the write-only fields do reach the text. The rest stays at its defaults, which
    // shows the difference between serviceNodeId, whose key is missing, and the other absent
    // fields, which are null.
    DeviceFields local;
    local.name = "Desk";
    local.mac_address = "m";
    local.lan_broadcast = "b";
    local.network_id = "n";
    EXPECT_EQ(*json::write_text(local),
              R"({"name":"Desk","manufacturer":null,"model":null,"platform":"ANDROID","formFactor":"PHONE",)"
              R"("osVersion":null,"appVersion":"","nodeId":null,"pushToken":null,"capabilities":[],)"
              R"("createdAt":"1970-01-01T00:00:00Z","lastSeenAt":"1970-01-01T00:00:00Z",)"
              R"("lastInteractionAt":null,"revoked":false,"customName":null,"macAddress":"m",)"
              R"("lanBroadcast":"b","networkId":"n","lastLocation":null})");
}

TEST(Device, SaysWhatCannotBeRead) {
    const std::string capability = R"("a.b")";
    // 64 times the entry with a comma and then one without makes 65, one too many. They are equal,
    // so the set itself would hold a single one: the limit has to count entries.
    const std::string many = repeated(capability + ",", 64) + capability;
    const std::string location = R"("at":"2025-03-01T09:30:00Z"})";
    // The objects are incomplete on purpose. A bad value is reported before a missing field, so
    // the cases need no more than the part in question. With a name alone, `platform` is the first
    // one missed, because manufacturer and model are optional.
    for (const auto& [fields, message] : std::initializer_list<std::pair<std::string, std::string>>{
             {R"("name":"x")", "missing field `platform`"},
             {R"("Name":"x")", "missing field `name`"},
             {R"("name":null)", "invalid type: null, expected a string"},
             {R"("model":"x","model":"x")", "duplicate field `model`"},
             {R"("revoked":"true")", "invalid type: string, expected a boolean"},
             {R"("platform":"android")",
              "unknown variant `android`, expected one of `ANDROID`, `WEAR_OS`, `LINUX`, `WINDOWS`"},
             {R"("capabilities":null)", "invalid type: null, expected a sequence"},
             {R"("capabilities":["a"])", "invalid capability id"},
             {R"("capabilities":[)" + many + "]", "invalid capabilities"},
             {R"("createdAt":"today")",
              "invalid type: string, expected an RFC 3339 formatted date and time string"},
             {R"("lastLocation":{"lat":90.5,"lng":0,"accuracyMeters":0,)" + location, "invalid lat"},
             {R"("lastLocation":{"lng":0,"accuracyMeters":0,)" + location, "missing field `lat`"},
             {R"("lastLocation":[1,2,3])",
              "invalid length 3, expected struct DeviceLocation with 4 elements"},
         }) {
        // The same fields must give the same message whether they stand alone or beside an
        // identifier.
        json::text<DeviceFields>("{" + fields + "}", message);
        json::text<DeviceRecord>(R"({"id":"0123456789abcdef0123456789abcdef",)" + fields + "}", message);
    }
    json::text<DeviceRecord>("{}", "missing field `id`");
    // A record with flattened fields has no sequence form, so even an empty sequence is of the
    // wrong type. DeviceFields has one, and there the length is what is wrong.
    json::text<DeviceRecord>("[]", "invalid type: sequence, expected struct DeviceRecord");
    json::text<DeviceFields>("[]", "invalid length 0, expected struct DeviceFields with 17 elements");
}

TEST(Device, KeepsItsRules) {
    // One character but two UTF-16 units: 32 of them make exactly 64, and one "x" more makes 65.
    const std::string smile = "\U0001F600";
    struct Case {
        std::function<void(DeviceFields&)> change;
        std::string broken;
    };
    // Texts that are too long exceed their limit by one unit, so that a limit moved up by one
    // would show. The no-break space counts as white space, which leaves that name blank. Latitude
    // -90 and an accuracy of 100'000 lie on the edge and pass.
    const auto cases = std::to_array<Case>({
        {[&](auto& fields) { fields.name = repeated(smile, 32); }, ""},
        {[&](auto& fields) { fields.name = repeated(smile, 32) + "x"; }, "name"},
        {[](auto& fields) { fields.name = " \u00A0"; }, "name"},
        {[](auto& fields) { fields.custom_name = ""; }, "customName"},
        {[](auto& fields) { fields.custom_name = "x "; }, "customName"},
        {[](auto& fields) { fields.custom_name = std::string(65, 'x'); }, "customName"},
        {[](auto& fields) { fields.manufacturer = std::string(65, 'x'); }, "manufacturer"},
        {[](auto& fields) { fields.model = std::string(65, 'x'); }, "model"},
        {[](auto& fields) { fields.os_version = std::string(65, 'x'); }, "osVersion"},
        {[](auto& fields) { fields.app_version = std::string(33, 'x'); }, "appVersion"},
        {[](auto& fields) { fields.node_id = std::string(129, 'x'); }, "nodeId"},
        {[](auto& fields) { fields.service_node_id = std::string(129, 'x'); }, "serviceNodeId"},
        {[](auto& fields) { fields.push_token = std::string(4097, 'x'); }, "pushToken"},
        {[](auto& fields) { fields.last_location = {.latitude = -90, .accuracy_meters = 100'000}; }, ""},
        {[](auto& fields) { fields.last_location = {.latitude = std::numeric_limits<double>::quiet_NaN()}; },
         "lat"},
        {[](auto& fields) { fields.last_location = {.longitude = -180.5}; }, "lng"},
        {[](auto& fields) { fields.last_location = {.accuracy_meters = -0.5}; }, "accuracyMeters"},
        {[](auto& fields) {
             // The number at the end makes the capabilities differ; equal ones would merge in the
             // set and stay below the limit.
             for (int i = 0; i < 65; ++i) {
                 fields.capabilities.insert(*Capability::parse("a.b" + std::to_string(i)));
             }
             // A second broken rule: the answer must still be "capabilities", which is checked
             // before the location.
             fields.last_location = {.latitude = 91};
         },
         "capabilities"},
    });
    for (const Case& expected : cases) EXPECT_EQ(broken(expected.change), expected.broken);

    // Bypasses make(), so that it is the writer that has to notice the blank name.
    DeviceRecord blank = phone();
    blank.fields.name = " ";
    EXPECT_EQ(json::write_text(blank).error().text(), "invalid name");
}

TEST(Device, IsOnlineAsleepOrOffline) {
    struct Case {
        Duration unseen;
        std::function<void(DeviceFields&)> change;
        DevicePresence presence;
    };
    const auto nothing = [](DeviceFields&) {};
    using enum DevicePresence;
    // Both windows include their last moment, and one nanosecond later the next state begins. An
    // empty token still counts as one, as in the copy that for_local_channel makes. A revoked
    // device is offline even one second after it was seen, since neither state before Offline
    // admits it.
    const auto cases = std::to_array<Case>({
        {-10min, nothing, Online},
        {35min, nothing, Online},
        {35min + 1ns, nothing, Asleep},
        {48h, nothing, Asleep},
        {48h + 1ns, nothing, Offline},
        {1h, [](auto& fields) { fields.push_token = ""; }, Asleep},
        {1h, [](auto& fields) { fields.push_token.reset(); }, Offline},
        {1h, [](auto& fields) { fields.platform = Platform::WearOs; }, Asleep},
        {1h, [](auto& fields) { fields.platform = Platform::Windows; }, Offline},
        {1s, [](auto& fields) { fields.revoked = true; }, Offline},
        {1h, [](auto& fields) { fields.revoked = true; }, Offline},
    });
    for (const Case& expected : cases) {
        DeviceRecord record = phone();
        expected.change(record.fields);
        // Time moves forward instead of last_seen_at moving back; -10min thus stands for a device
        // whose clock is ahead.
        EXPECT_EQ(record.presence(kNow + expected.unseen), expected.presence) << expected.unseen.count();
    }
}

TEST(Device, IsCalledAsAPersonSays) {
    const auto given = [](std::string_view typed) { return *DeviceRecord::custom_name(typed); };
    EXPECT_EQ(DeviceRecord::custom_name(std::nullopt), std::nullopt);
    EXPECT_EQ(given(" \t"), std::nullopt);
    EXPECT_EQ(given("  My phone "), "My phone");
    // 66 characters were typed, but the limit applies to the 64 left after trimming.
    EXPECT_EQ(given(" " + std::string(64, 'x') + " "), std::string(64, 'x'));
    EXPECT_EQ(DeviceRecord::custom_name(std::string(65, 'x')),
              std::unexpected(ValidationError("customName")));

    DeviceRecord record = phone();
    EXPECT_EQ(record.display_name(), "Phone");
    record.fields.custom_name = "Mine";
    EXPECT_EQ(record.display_name(), "Mine");
}

TEST(Device, KeepsSecretsInTheDaemon) {
    DeviceRecord record = phone();
    record.fields.node_id = "node";
    record.fields.last_location.emplace();

    // The expected copy is a fresh phone() with no node_id or location. Comparing whole records
    // also shows that the other fields are left as they were.
    DeviceRecord channel = phone();
    channel.fields.push_token = "";
    EXPECT_EQ(for_local_channel(record), channel);
    // A missing token must stay missing. Were it turned into an empty one, a phone that cannot be
    // woken would pass for asleep.
    record.fields.push_token.reset();
    EXPECT_EQ(for_local_channel(record).fields.push_token, std::nullopt);

    record.fields.push_token = "token";
    // Here node_id stays, and the token is removed altogether instead of being emptied.
    DeviceRecord file = phone();
    file.fields.node_id = "node";
    file.fields.push_token.reset();
    EXPECT_EQ(for_inventory_file(record), file);
}

}  // namespace
}  // namespace pelisto::model
