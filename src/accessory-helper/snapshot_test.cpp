/*
 * Checks the JSON form of a snapshot and the order of its accessories. The first test compares
 * whole texts, the second sorts a reversed list back.
 */
#include "accessory-helper/snapshot.h"

#include "base/json_testing.h"

#include <algorithm>

#include <gtest/gtest.h>

namespace pelisto::accessory_helper {
namespace {

TEST(Snapshot, IsWrittenAsTheDaemonReadsIt) {
    // One text is both input and expected output, so the order of keys and the spacing count too.
    const auto same = [](std::string_view text) { json::text<Snapshot>(text, text); };
    same(R"({"v":1,"observedAtMs":-5,"accessories":[]})");
    same(R"({"v":1,"observedAtMs":1798725250232,"accessories":[{"usbVendorId":"1532","usbProductId":"0083",)"
         R"("serial":null,"name":"Fare Ç \"\u001f","accessoryType":"MOUSE","components":[)"
         R"({"role":"MAIN","levelPercent":null,"chargeState":"UNKNOWN"},)"
         R"({"role":"CASE","levelPercent":100,"chargeState":"NOT_CHARGING"}]}]})");
    // Has the three keys that may be left out; the accessory above lacks them but writes its
    // absent serial as null.
    same(R"({"v":1,"observedAtMs":0,"accessories":[{"usbVendorId":"1038","usbProductId":"2232","serial":"A",)"
         R"("name":"n","accessoryType":"OTHER","components":[],"unreachable":true,"observedAtMs":7,)"
         R"("pathSuffix":"00000000000000ff"}]})");
}

TEST(Snapshot, PutsAccessoriesInOneOrder) {
    const auto reading = [](std::string vendor, std::string product, std::optional<std::string> serial,
                            std::optional<std::string> suffix) {
        return AccessoryReading{.usb_vendor_id = std::move(vendor),
                                .usb_product_id = std::move(product),
                                .serial = std::move(serial),
                                .path_suffix = std::move(suffix)};
    };
    // Neighbours differ in what decides: absent stands before "B", and "B" before "a" and "Ç",
    // since bytes are compared and not letters of an alphabet.
    const std::vector<AccessoryReading> sorted{
        reading("1038", "2", "z", "z"), reading("1532", "1", {}, {}),  reading("1532", "1", {}, "a"),
        reading("1532", "1", {}, "b"),  reading("1532", "1", "B", {}), reading("1532", "1", "a", {}),
        reading("1532", "1", "Ç", {}),  reading("1532", "10", {}, {}),
    };
    auto readings = sorted;
    // Sorting must move the readings: an order that found all equal would leave them reversed and
    // fail.
    std::ranges::reverse(readings);
    std::ranges::stable_sort(readings, stands_before);
    EXPECT_EQ(readings, sorted);
}

}  // namespace
}  // namespace pelisto::accessory_helper
