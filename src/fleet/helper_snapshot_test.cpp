/*
 * Feeds snapshots to json::read_text as JSON text and checks what readings() makes of them. The
 * helper keys wraps the fields of one accessory into a whole snapshot and returns either the
 * readings or the parse error as one string, so a table of plain text covers both outcomes.
 */
#include "fleet/helper_snapshot.h"

#include "base/json.h"
#include "model/ids_testing.h"

#include <gtest/gtest.h>

namespace pelisto::fleet {
namespace {

// The keys of all readings, or what is wrong with the accessory.
std::string keys(const std::string& accessory) {
    // The snapshot's own time is one millisecond before the epoch. A case that shows 23:59:59.999Z
    // therefore took it from here and not from the accessory.
    auto snapshot = json::read_text<HelperSnapshot>(
        R"({"v":1,"observedAtMs":-1,"accessories":[{"usbVendorId":"046d","usbProductId":"C548",)" +
        accessory + "}]}\n");
    if (!snapshot) return snapshot.error().text();
    std::string result;
    for (const AccessoryReading& reading : std::move(*snapshot).readings(model::device_id(7))) {
        result += reading.key + ' ' + reading.observed_at.text();
    }
    return result;
}

TEST(HelperSnapshot, NamesAccessoriesTheSameOnAllDevicesThatCan) {
    const std::string here = "usb:046d:C548@" + model::digits(7);
    const std::string rest = R"("name":"Fare","accessoryType":"MOUSE","components":[])";
    // The serial is trimmed and its ASCII letters lowered, while Ş stays; it wins over a path
    // suffix. A blank serial counts as none. An empty expectation means that no reading came out:
    // unreachable without a time of its own, or a time out of range.
    for (const auto& [accessory, expected] : std::initializer_list<std::pair<std::string, std::string>>{
             {rest + R"(,"serial":" Ab9Ş ","pathSuffix":"x")", "usb:046d:C548:ab9Ş 1969-12-31T23:59:59.999Z"},
             {rest + R"(,"serial":"  ","future":[1])", here + " 1969-12-31T23:59:59.999Z"},
             {rest + R"(,"serial":null,"pathSuffix":"2-1")", here + ":2-1 1969-12-31T23:59:59.999Z"},
             {rest + R"(,"observedAtMs":1000,"unreachable":true)", here + " 1970-01-01T00:00:01Z"},
             {rest + R"(,"unreachable":true)", ""},
             {rest + R"(,"observedAtMs":9223372036854775807)", ""},
             {R"("accessoryType":"MOUSE","components":[])", "missing field `name`"},
         }) {
        EXPECT_EQ(keys(accessory), expected);
    }
}

TEST(HelperSnapshot, CarriesTheBatteries) {
    auto snapshot = json::read_text<HelperSnapshot>(
        R"({"v":255,"observedAtMs":0,"accessories":[{"usbVendorId":"1","usbProductId":"2","name":"Kulaklık",)"
        R"("accessoryType":"EARBUDS","components":[{"role":"LEFT","levelPercent":5,"chargeState":"UNKNOWN"}]}]})");
    ASSERT_TRUE(snapshot);
    EXPECT_EQ(snapshot->version, 255);
    // An UNKNOWN charge state equals one left unset, and time 0 equals the default observed_at, so
    // neither is named here.
    const AccessoryReading expected{.key = "usb:1:2@" + model::digits(7),
                                    .name = "Kulaklık",
                                    .components = {{.role = model::ComponentRole::Left, .level_percent = 5}},
                                    .accessory_type = model::AccessoryType::Earbuds};
    EXPECT_EQ(std::move(*snapshot).readings(model::device_id(7)), std::vector{expected});
}

}  // namespace
}  // namespace pelisto::fleet
