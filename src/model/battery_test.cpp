#include "model/battery.h"

#include "base/json_testing.h"
#include "model/device.h"
#include "model/ids_testing.h"

#include <functional>

#include <gtest/gtest.h>

namespace pelisto::model {
namespace {

using namespace std::chrono_literals;

const Timestamp kNow = *Timestamp::parse("2025-03-01T09:30:00Z");

BatterySource earbuds() {
    return {accessory_id(5),
            {.reporter = device_id(1),
             .kind = SourceKind::Accessory,
             .accessory_type = AccessoryType::Earbuds,
             .name = "Buds",
             .components = {{.role = ComponentRole::Left}, {.role = ComponentRole::Right}},
             .observed_at = kNow}};
}

BatterySource own_battery() {
    return {SourceId::for_device(device_id(1)),
            {.reporter = device_id(1), .name = "Battery", .components = {{}}, .observed_at = kNow}};
}

DeviceRecord reporter() {
    DeviceRecord record{device_id(1), {.name = "Desk"}};
    record.fields.last_seen_at = kNow;
    return record;
}

std::string times(int count, std::string_view text) {
    std::string all;
    while (count-- > 0) all += text;
    return all;
}

TEST(Battery, ComponentsInJson) {
    const std::string all =
        R"({"role":"CASE","levelPercent":100,"chargeState":"NOT_CHARGING","chargeRateMilliwatts":-5000,)"
        R"("healthPercent":0,"temperatureDeciCelsius":-400,"timeToFullSeconds":0,)"
        R"("timeToEmptySeconds":9000000000})";
    const std::string least =
        R"({"role":"LEFT","levelPercent":null,"chargeState":"UNKNOWN","chargeRateMilliwatts":null,)"
        R"("healthPercent":null,"temperatureDeciCelsius":null,"timeToFullSeconds":null,)"
        R"("timeToEmptySeconds":null})";
    json::text<BatteryComponent>(all, all);
    json::text<BatteryComponent>(R"({"role":"LEFT"})", least);
    json::text<BatteryComponent>(R"({"role":"LEFT","chargeState":null})", least);
    json::text<BatteryComponent>(least, least);
    json::text<BatteryComponent>(R"(["LEFT",1])",
                                 "invalid length 2, expected struct BatteryComponent with 8 elements");
    json::text<BatteryComponent>(R"({"role":"main"})",
                                 "unknown variant `main`, expected one of `MAIN`, `LEFT`, `RIGHT`, `CASE`");
    json::text<BatteryComponent>(R"({"levelPercent":50})", "missing field `role`");
    json::text<BatteryComponent>(R"({"role":"MAIN","levelPercent":50.0})",
                                 "invalid type: floating point `50.0`, expected an integer");
    json::text<BatteryComponent>(R"({"role":"MAIN","levelPercent":101,"healthPercent":101})",
                                 "invalid levelPercent");
    json::text<BatteryComponent>(R"({"role":"MAIN","levelPercent":-1})", "invalid levelPercent");
    json::text<BatteryComponent>(R"({"role":"MAIN","healthPercent":-1,"timeToFullSeconds":-1})",
                                 "invalid healthPercent");
    json::text<BatteryComponent>(R"({"role":"MAIN","timeToFullSeconds":-1,"timeToEmptySeconds":-1})",
                                 "invalid timeToFullSeconds");
    json::text<BatteryComponent>(R"({"role":"MAIN","timeToEmptySeconds":-1})", "invalid timeToEmptySeconds");
}

TEST(Battery, SourcesInJson) {
    const std::string component = *json::write_text(BatteryComponent{});
    const std::string rest = R"("reporter":")" + digits(1) +
                             R"(","kind":"ACCESSORY","accessoryType":"OTHER","name":"Pen","components":[)" +
                             component + R"(],"observedAt":"2025-03-01T09:30:00.250Z","customName":"Mine"})";
    const std::string text = R"({"id":"acc_)" + digits(5) + "\"," + rest;
    json::text<BatterySource>(text, text);
    json::text<BatterySource>("{" + rest, "missing field `id`");
    json::text<BatterySource>("[]", "invalid type: sequence, expected struct BatterySource");
    json::text<BatterySource>(R"({"id":"acc_)" + digits(5) + R"("})", "missing field `reporter`");
    json::text<BatteryFields>("[]", "invalid length 0, expected struct BatteryFields with 7 elements");

    const std::string own = *json::write_text(own_battery());
    json::text<BatterySource>(own, own);
    EXPECT_TRUE(own.contains(R"("kind":"SELF","accessoryType":null,)")) << own;
    EXPECT_TRUE(own.ends_with(R"("customName":null})")) << own;

    const auto sorted = json::write_text(*json::write_tree(earbuds()));
    EXPECT_TRUE(sorted->starts_with(R"({"accessoryType":"EARBUDS","components":[{"chargeRateMilliwatts":)"))
        << *sorted;
}

TEST(Battery, SourcesKeepTheirRules) {
    struct Case {
        BatterySource source;
        std::function<void(BatteryFields&)> change;
        std::string broken;  // empty if none
    };
    const auto named = [](const std::string& name) {
        return [name](BatteryFields& fields) { fields.name = name; };
    };
    const auto called = [](const std::string& name) {
        return [name](BatteryFields& fields) { fields.custom_name = name; };
    };
    const std::string emoji = "\U0001F50B";
    const std::vector<Case> cases{
        {own_battery(), [](auto&) {}, ""},
        {earbuds(), named(" " + times(63, "x")), ""},
        {earbuds(), named("  "), "name"},
        {earbuds(), named(times(33, emoji)), "name"},
        {earbuds(), called(times(32, emoji)), ""},
        {earbuds(), called("Mine "), "customName"},
        {own_battery(), called("Mine"), "customName"},
        {earbuds(), [](auto& fields) { fields.accessory_type.reset(); }, "accessoryType"},
        {own_battery(), [](auto& fields) { fields.accessory_type = AccessoryType::Other; }, "accessoryType"},
        {earbuds(), [](auto& fields) { fields.components.clear(); }, "components length"},
        {earbuds(), [](auto& fields) { fields.components.resize(5); }, "components length"},
        {earbuds(), [](auto& fields) { fields.components[1].role = ComponentRole::Left; },
         "duplicate component role"},
        {earbuds(), [](auto& fields) { fields.components[1] = {.role = {}, .level_percent = 101}; },
         "levelPercent"},
        {earbuds(), [](auto& fields) { fields = own_battery().fields; }, "source kind"},
        {own_battery(), [](auto& fields) { fields = earbuds().fields; }, "source kind"},
        {own_battery(), [](auto& fields) { fields.reporter = device_id(2); }, "self source reporter"},
    };
    for (std::size_t i = 0; i < cases.size(); ++i) {
        BatteryFields fields = cases[i].source.fields;
        cases[i].change(fields);
        const auto made = BatterySource::make(cases[i].source.id, fields);
        EXPECT_EQ(made ? "" : made.error().what(), cases[i].broken) << "case " << i;
    }
}

TEST(Battery, ReadingsAgeWithTheirReporter) {
    const BatterySource source = earbuds();
    const Timestamp end = kNow + 35min;
    EXPECT_TRUE(source.is_fresh(reporter(), end));
    EXPECT_FALSE(source.is_fresh(reporter(), end + 1ns));

    DeviceRecord away = reporter();
    away.fields.last_seen_at = kNow - 1min;
    EXPECT_EQ(source.fresh_until(away), end - 1min);
    DeviceRecord active = reporter();
    active.fields.last_seen_at = kNow + 1min;
    EXPECT_EQ(source.fresh_until(active), end);

    DeviceRecord revoked = reporter();
    revoked.fields.revoked = true;
    EXPECT_FALSE(source.is_fresh(revoked, kNow));
}

TEST(Battery, SummarisesItsComponents) {
    BatterySource source = earbuds();
    EXPECT_EQ(source.lowest_level(), std::nullopt);
    source.fields.components = {{.role = ComponentRole::Case},
                                {.role = ComponentRole::Left, .level_percent = 80},
                                {.role = ComponentRole::Right, .level_percent = 15}};
    EXPECT_EQ(source.lowest_level(), 15);

    source.fields.components[1].charge_state = ChargeState::Full;
    EXPECT_FALSE(source.is_charging());
    source.fields.components[2].charge_state = ChargeState::Charging;
    EXPECT_TRUE(source.is_charging());
}

TEST(Battery, IsCalledWhatPeopleCallIt) {
    DeviceRecord device = reporter();
    device.fields.custom_name = "My desk";
    EXPECT_EQ(own_battery().display_name(&device), "My desk");
    EXPECT_EQ(own_battery().display_name(nullptr), "Battery");
    device.id = device_id(2);
    EXPECT_EQ(own_battery().display_name(&device), "Battery");

    BatterySource source = earbuds();
    EXPECT_EQ(source.display_name(&device), "Buds");
    source.fields.custom_name = "My buds";
    EXPECT_EQ(source.display_name(nullptr), "My buds");
}

TEST(Battery, SamplesLiveForThirtyDays) {
    const std::string source = R"({"source":"acc_)" + digits(5) + R"(",)";
    const auto observed = [&](std::string_view levels, std::string_view expire_at) {
        return source + R"("observedAt":"2024-02-15T00:00:00.250Z","levels":{)" + std::string(levels) +
               R"(},"charging":true,"expireAt":")" + std::string(expire_at) + R"("})";
    };
    const std::string good = observed(R"("LEFT":0,"RIGHT":100)", "2024-03-16T00:00:00.250Z");
    json::text<BatterySample>(good, good);
    json::text<BatterySample>(observed(R"("MAIN":1)", "2024-03-16T00:00:00.250000001Z"),
                              "invalid sample expireAt");
    json::text<BatterySample>(observed(R"("MAIN":1)", "2024-01-16T00:00:00.250Z"), "invalid sample expireAt");
    json::text<BatterySample>(observed("", ""),
                              "invalid type: string, expected an RFC 3339 formatted date and time string");
    json::text<BatterySample>(observed("", "2024-03-16T00:00:00Z"), "invalid sample levels");
    json::text<BatterySample>(observed(R"("MAIN":-1)", "2024-03-16T00:00:00Z"), "invalid sample level");
    json::text<BatterySample>(observed(R"("main":1)", ""),
                              "unknown variant `main`, expected one of `MAIN`, `LEFT`, `RIGHT`, `CASE`");
    json::text<BatterySample>(source + R"("charging":"true"})", "invalid type: string, expected a boolean");
    json::text<BatterySample>(source + R"("charging":true})", "missing field `observedAt`");

    const auto made = BatterySample::make(accessory_id(5), *Timestamp::parse("2024-02-15T00:00:00.250Z"),
                                          {{ComponentRole::Right, 100}, {ComponentRole::Left, 0}}, true);
    EXPECT_EQ(json::write_text(*made), good);
    EXPECT_EQ(BatterySample::make(accessory_id(5), Timestamp::latest(), {}, true),
              std::unexpected(ValidationError("sample expireAt")));
}

}  // namespace
}  // namespace pelisto::model
