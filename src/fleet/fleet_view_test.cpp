#include "fleet/fleet_view.h"

#include "model/ids_testing.h"

#include <gtest/gtest.h>

namespace pelisto::fleet {
namespace {

using namespace std::chrono_literals;
using model::accessory_id;
using model::device_id;

const Timestamp kNow = *Timestamp::parse("2025-03-01T09:30:00Z");

model::DeviceRecord seen(int number, Duration ago) {
    return {device_id(number), {.last_seen_at = kNow - ago}};
}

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
    const std::vector batteries{reading(own, 1, 1min), reading(accessory_id(4), 3, 0s),
                                reading(accessory_id(9), 1, 1h), reading(accessory_id(5), 2, 1min),
                                reading(accessory_id(6), 7, 0s)};

    const FleetView view = fleet_view(devices, batteries, kNow);

    const FleetView expected{
        .devices = {{devices[2], model::DevicePresence::Online}, {phone, model::DevicePresence::Asleep}},
        .batteries = {{batteries[3], false}, {batteries[2], false}, {batteries[0], true}},
        .updated_at = kNow};
    EXPECT_EQ(view, expected);
    EXPECT_EQ(view.device(device_id(2)), &view.devices[1]);
    EXPECT_EQ(view.device(device_id(3)), nullptr);
    EXPECT_EQ(fleet_view({}, batteries, kNow), FleetView{.updated_at = kNow});
}

}  // namespace
}  // namespace pelisto::fleet
