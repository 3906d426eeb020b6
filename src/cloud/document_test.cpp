/*
 * Checks that records survive being stored and read back, and that the readers refuse what breaks
 * a rule. The tests encode a record with stored() or parse a document from JSON, then read it as
 * it is or with one part spoiled. Writing and reading are tested together, so an error made alike
 * in both would not show. Arrangements are read more leniently, so their test looks at what
 * remains around the broken parts.
 */
#include "cloud/document.h"

#include "cloud/repository_testing.h"
#include "model/ids_testing.h"

#include <gmock/gmock.h>

namespace pelisto::cloud {
namespace {

using model::accessory_id;
using model::device_id;
using ::testing::ElementsAre;
using testing::failure_of;
using ::testing::Key;

// The fraction has six digits, so a time that was cut to seconds or milliseconds on its way would
// fail the comparisons below.
const Timestamp kNow = Timestamp::parse("2026-01-01T10:00:00.123456Z").value();

template <class Record>
Document stored(const Record& record) {
    return {.fields = documents::encode(record).value()};
}

TEST(Document, GivesBackTheRecordThatWasStored) {
    const model::DeviceFields device{
        .name = "Desk",
        .app_version = "1",
        .capabilities = {model::Capability::parse("battery.report").value()},
        .created_at = kNow,
        .last_seen_at = kNow,
        .last_location = model::DeviceLocation{.latitude = 41, .longitude = 28.9, .at = kNow}};
    EXPECT_EQ(stored(device).device(device_id(1).text())->fields, device);

    // The digits after "dev_" have to be those of the reporter. RefusesWhatBreaksARule reads such
    // a record under digits(2) and is refused.
    const model::BatteryFields battery{
        .reporter = device_id(1), .name = "Desk", .components = {{.level_percent = 50}}, .observed_at = kNow};
    EXPECT_EQ(stored(battery).battery("dev_" + model::digits(1))->fields, battery);

    // Just the fields are stored, yet whole samples are compared: the source has to come back from
    // the argument of sample().
    const auto sample =
        model::BatterySample::make(accessory_id(1), kNow, {{model::ComponentRole::Main, 50}}, true).value();
    EXPECT_EQ(stored(sample.fields).sample(accessory_id(1)).value(), sample);

    const model::BatteryAlert alert{.source_id = accessory_id(1),
                                    .kind = model::AlertKind::Full,
                                    .raised_at = kNow,
                                    .expire_at = kNow + std::chrono::hours(1)};
    EXPECT_EQ(stored(alert).alert(alert.id()), alert);

    const model::CommandFields command{.from = device_id(1),
                                       .to = device_id(2),
                                       .created_at = kNow,
                                       .expire_at = kNow + std::chrono::minutes(1)};
    EXPECT_EQ(stored(command).command("x")->fields, command);
}

TEST(Document, TidiesTheNamesThatPeopleGave) {
    Document desk = stored(model::DeviceFields{.name = "Desk", .app_version = "1"});
    Document mouse = stored(testing::mouse_of(1));
    using Name = std::optional<std::string>;
    // White space goes from both ends, be it a line break or a no-break space, while the space
    // inside "My desk" stays. A name with nothing left reads as no custom name, not as an error.
    for (const auto& [given, expected] :
         {std::pair("Mine ", Name("Mine")), {"\n My desk\u00a0", "My desk"}, {" ", {}}, {"", {}}}) {
        desk.fields["customName"] = mouse.fields["customName"] = documents::string(given);
        const auto device = desk.device(device_id(1).text());
        const auto battery = mouse.battery(accessory_id(1).text());
        ASSERT_TRUE(device && battery) << '"' << given << '"';
        EXPECT_EQ(device->fields.custom_name, expected);
        EXPECT_EQ(battery->fields.custom_name, expected);
    }
    // Too long a name is refused, not cut, and costs the whole record.
    desk.fields["customName"] = documents::string(std::string(65, 'x'));
    EXPECT_EQ(failure_of(desk.device(device_id(1).text())), "InvalidData");
}

TEST(Document, RefusesWhatBreaksARule) {
    Document device = stored(model::DeviceFields{.name = "Desk", .app_version = "1"});
    EXPECT_EQ(failure_of(device.device(std::string(31, 'a'))), "InvalidData");
    EXPECT_EQ(failure_of(device.device(std::string(32, 'A'))), "InvalidData");
    device.fields["unknown"] = "bare";
    EXPECT_EQ(failure_of(device.device(device_id(1).text())), "InvalidData");

    const model::BatteryFields own{
        .reporter = device_id(1), .name = "Desk", .components = {{.level_percent = 50}}};
    EXPECT_EQ(failure_of(stored(own).battery("dev_" + model::digits(2))), "InvalidData");
    EXPECT_EQ(failure_of(stored(own).battery(accessory_id(1).text())), "InvalidData");

    // This alert serves just for its id(). The stored one has other times and is still accepted
    // under that identifier, so the two refusals that follow come from the one thing changed in
    // each.
    const model::BatteryAlert alert{.source_id = accessory_id(1), .expire_at = kNow};
    Document wrong = {.fields = documents::encode(model::BatteryAlert{.source_id = accessory_id(1),
                                                                      .raised_at = kNow,
                                                                      .expire_at = kNow + Duration(1000)})
                                    .value()};
    EXPECT_EQ(failure_of(wrong.alert(alert.id())), "");
    EXPECT_EQ(failure_of(wrong.alert(std::string(accessory_id(1).text()) + "__low")), "InvalidData");
    wrong.fields["levelPercent"] = json::read_text<json::Value>(R"({"integerValue":"101"})").value();
    EXPECT_EQ(failure_of(wrong.alert(alert.id())), "InvalidData");
}

TEST(Document, ReadsWhatItCanOfAnArrangement) {
    const auto read = [](std::string_view fields) {
        const auto document =
            json::read_text<Document>(R"({"name":"n","fields":)" + std::string(fields) + "}").value();
        return document.arrangement();
    };
    const std::string device = model::digits(1);
    // The object is left open, so that each case can add its fields and close it. Either updatedAt
    // or tiles may be missing.
    const std::string start = R"({"schema":{"integerValue":"1"},"revision":{"integerValue":"7"},"updatedBy":)"
                              R"({"stringValue":")" +
                              device + R"("})";
    const std::string cell = R"({"mapValue":{"fields":{"x":{"integerValue":"2"},"y":{"integerValue":"3"}}}})";
    // Several flaws at once, none of which costs the rest: a bare number under an unknown name, a
    // time that can't be parsed and reads as none, and a tile whose y lacks its type.
    const auto all = read(start + R"(,"more":5,"updatedAt":{"timestampValue":"today"},"tiles":{"mapValue":)" +
                          R"({"fields":{"bad":{"y":2},"good":)" + cell + "}}}}");
    ASSERT_TRUE(all);
    EXPECT_EQ(all->revision, 7);
    EXPECT_EQ(all->updated_at, std::nullopt);
    EXPECT_THAT(all->tiles, ElementsAre(Key("good")));
    EXPECT_TRUE(read(start + R"(,"tiles":{"stringValue":"x"}})")->tiles.empty());
    EXPECT_EQ(read(start + R"(,"updatedAt":{"timestampValue":"2026-01-01T10:00:00.123456Z"}})")->updated_at,
              kNow);
    // The text now has schema twice. The case relies on the later one counting, since the 1 in
    // start would pass.
    EXPECT_EQ(failure_of(read(start + R"(,"schema":{"integerValue":"x"}})")), "InvalidData");
    EXPECT_EQ(failure_of(read("{}")), "InvalidData");
}

TEST(Document, TellsItsVersionInTheWordsOfTheStore) {
    const std::string nine_digits = "2026-01-01T10:00:00.123456789Z";
    Document document{.updated = nine_digits};
    EXPECT_EQ(*document.version()->find("updateTime"), json::Value(nine_digits));
    document.updated = "today";
    EXPECT_EQ(failure_of(document.version()), "InvalidData");
    EXPECT_EQ(failure_of(document.update_time()), "InvalidData");
    document.updated.reset();
    // Without an update time a write has nothing to be tied to, so version() fails, while
    // update_time() reports the absence as an empty value.
    EXPECT_EQ(failure_of(document.version()), "InvalidData");
    EXPECT_EQ(document.update_time().value(), std::nullopt);
}

}  // namespace
}  // namespace pelisto::cloud
