/*
 * Checks the view against whole expected values at one fixed moment: first with the cloud's lists
 * alone, then with this device's own state laid over them.
 */
#include "fleet/fleet_view.h"

#include "model/ids_testing.h"

#include <gtest/gtest.h>

namespace pelisto::fleet {
namespace {

using namespace std::chrono_literals;
using model::accessory_id;
using model::device_id;

// On a full five-minute step, which the last check of the second test relies on.
const Timestamp kNow = *Timestamp::parse("2025-03-01T09:30:00Z");

model::DeviceRecord seen(int number, Duration ago) {
    return {device_id(number), {.last_seen_at = kNow - ago}};
}

// A negative `ago` gives a reading from the future.
model::BatterySource reading(const model::SourceId& id, int reporter, Duration ago) {
    return {id, {.reporter = device_id(reporter), .observed_at = kNow - ago}};
}

// A sleeping phone with a fresh and an old reading, a revoked device, a stranger.
TEST(FleetView, LeavesOutWhatIsRevokedAndOrdersTheRest) {
    model::DeviceRecord phone = seen(2, 1h);
    phone.fields.push_token = "token";
    model::DeviceRecord revoked = seen(3, 0s);
    revoked.fields.revoked = true;
    const std::vector devices{revoked, phone, seen(1, 1min)};
    const model::SourceId own = model::SourceId::for_device(device_id(1));
    // Two of these have to go: accessory 4 is reported by the revoked device 3, and accessory 6 by
    // device 7, which isn't listed.
    const std::vector batteries{reading(own, 1, 1min), reading(accessory_id(4), 3, 0s),
                                reading(accessory_id(9), 1, 1h), reading(accessory_id(5), 2, 1min),
                                reading(accessory_id(6), 7, 0s)};

    const FleetView view = fleet_view(devices, batteries, kNow);

    // The phone counts as asleep and not offline because of its push token. Accessory 5 was read a
    // minute ago but isn't fresh, since its reporter was last seen an hour ago; accessory 9 has a
    // reporter that is online but is itself an hour old.
    const FleetView expected{
        .devices = {{devices[2], model::DevicePresence::Online}, {phone, model::DevicePresence::Asleep}},
        .batteries = {{batteries[3], false}, {batteries[2], false}, {batteries[0], true}},
        .updated_at = kNow};
    EXPECT_EQ(view, expected);
    EXPECT_EQ(view.device(device_id(2)), &view.devices[1]);
    EXPECT_EQ(view.device(device_id(3)), nullptr);
    // Without devices no battery has a reporter, so none is left.
    EXPECT_EQ(fleet_view({}, batteries, kNow), FleetView{.updated_at = kNow});
}

// Without a network for an hour.
TEST(FleetView, ShowsWhatThisDeviceKnowsBetter) {
    const std::vector devices{seen(1, 1h), seen(2, 1h)};
    const model::SourceId own = model::SourceId::for_device(device_id(1));
    // Each entry is a case of its own: older than what this device knows, reported by another
    // device, newer by 59 seconds, and three hours ahead.
    std::vector batteries{reading(own, 1, 1h), reading(accessory_id(3), 2, 1h),
                          reading(accessory_id(4), 1, 1s), reading(accessory_id(5), 1, -3h)};
    batteries[1].fields.custom_name = "Fare";
    OwnState known{.device = device_id(1)};
    // Accessory 6 is known here alone, so it has to be added to the list.
    for (const auto& id : {own, accessory_id(3), accessory_id(4), accessory_id(5), accessory_id(6)}) {
        known.readings.emplace(id, reading(id, 1, 1min));
    }

    const FleetView view = fleet_view(devices, batteries, kNow, known);

    // The cloud last saw both an hour ago; just the device that makes the view knows better about
    // itself.
    EXPECT_EQ(view.devices[0].presence, model::DevicePresence::Online);
    EXPECT_EQ(view.devices[1].presence, model::DevicePresence::Offline);
    std::vector<std::pair<model::SourceId, Duration>> ages;
    for (const FleetBattery& battery : view.batteries) {
        EXPECT_TRUE(battery.fresh);
        EXPECT_EQ(battery.source.fields.reporter, device_id(1));
        ages.emplace_back(battery.source.id, kNow - battery.source.fields.observed_at);
    }
    // Accessory 4 keeps the cloud's newer reading. The one from the future loses to the local one,
    // a minute old.
    EXPECT_EQ(ages, (decltype(ages){{accessory_id(3), 1min},
                                    {accessory_id(4), 1s},
                                    {accessory_id(5), 1min},
                                    {accessory_id(6), 1min},
                                    {own, 1min}}));
    EXPECT_EQ(view.batteries[0].source.fields.custom_name, "Fare");
    // At 09:31 the time is cut to 09:30, the same as at 09:30 itself, so the devices come out
    // equal.
    EXPECT_EQ(fleet_view(devices, batteries, kNow + 1min, known).devices, view.devices)
        << "time alone is no news";
}

}  // namespace
}  // namespace pelisto::fleet
