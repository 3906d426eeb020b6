/*
 * Checks what DeviceDetail::build makes of small hand-made snapshots of a fleet, its host and the
 * preferences. Each test starts from its own Scene and may edit the snapshots between calls.
 * Scene::detail wraps the fleet in a new Fleet on each call, so an edit shows in the next detail
 * and not in one already built. The last test compares written JSON with exact text, so a renamed
 * or reordered field fails there.
 */
#include "ui-core/device_detail.h"

#include "base/json_testing.h"
#include "model/ids_testing.h"
#include "ui-core/fleet.h"
#include "ui-core/fleet_snapshot.h"
#include "ui-core/host_snapshot.h"
#include "ui-core/preferences.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

using model::accessory_id;
using model::BatterySample;
using model::device_id;
using model::SourceId;
using enum model::SyncFeatureModule;

constexpr model::KnownCapability kScreenSource = "screen.source.v1";
constexpr model::KnownCapability kCameraSource = "camera.source.v1";
// 1,000,000 seconds are 11 days, 13 h 46 min 40 s, hence the 1970-01-12T13:46:40Z in the JSON
// test.
constexpr Timestamp kNow = *Timestamp::from_unix(1'000'000);

// A phone, shown by device 2 unless told otherwise, and a mouse at the phone.
struct Scene {
    FleetSnapshot fleet{.devices = {{device_id(1),
                                     {.name = "Telefon",
                                      .capabilities = {model::kBatteryReport, kScreenSource, kCameraSource},
                                      .last_seen_at = kNow}}},
                        .batteries = {{accessory_id(7),
                                       {.reporter = device_id(1),
                                        .kind = model::SourceKind::Accessory,
                                        .accessory_type = model::AccessoryType::Mouse,
                                        .name = "Fare",
                                        .components = {{.level_percent = 50}},
                                        .observed_at = kNow}}}};
    HostSnapshot host{.routes = {DeviceAction::WatchScreen, DeviceAction::UseCamera, DeviceAction::Ring},
                      .peer_trust = {{device_id(1), {.trusted = true, .editable = true}}}};
    // Camera is left out, so the phone's camera turns up under add_modules instead of getting a
    // card. EverydaySharing is on but yields no card for this phone.
    Preferences preferences{.modules = {ScreenControl, EverydaySharing}};

    // Dereferences the result of build, so the node has to be in the fleet. The default local
    // device 2 has no record there, which makes the phone a remote device.
    DeviceDetail detail(const model::GraphNodeId& node, int local = 2) const {
        return *DeviceDetail::build(Fleet(fleet), node, device_id(local), kNow, host, preferences);
    }
};

TEST(DeviceDetail, GroupsActionsByModule) {
    const Scene scene;
    const DeviceDetail detail = scene.detail(device_id(1));
    EXPECT_EQ(detail.modules,
              (std::vector<ModuleCard>{{ScreenControl,
                                        "Ekran & Kontrol",
                                        {{DeviceAction::WatchScreen, "Ekranı izle ve kontrol et",
                                          "Bu cihazın ekranını görün ve uzaktan yönetin", true}}}}));
    EXPECT_EQ(detail.add_modules, std::vector{Camera});
    EXPECT_EQ(detail.peer_trust, (PeerTrust{.trusted = true, .editable = true}));
    // Seen from the phone itself there is no peer to trust, although the host still holds an entry
    // for it.
    EXPECT_EQ(scene.detail(device_id(1), 1).peer_trust, std::nullopt);
}

TEST(DeviceDetail, ShowsTheHistoryOfItsOwnBattery) {
    Scene scene;
    const SourceId battery = SourceId::for_device(device_id(1));
    // The host has no entry for this battery yet, and that reads as Unavailable rather than as no
    // value.
    EXPECT_EQ(scene.detail(device_id(1)).battery_history, BatteryHistory(battery_history::Unavailable()));

    const auto sample = [](const SourceId& source, int hours_ago) {
        return *BatterySample::make(source, kNow - std::chrono::hours(hours_ago),
                                    {{model::ComponentRole::Main, 50}}, false);
    };
    // The input runs from newest to oldest with a sample of the mouse in between. Expected are the
    // phone's two samples alone, oldest first: 3 hours ago, then 1.
    scene.host.battery_history[battery] =
        battery_history::Ready{{sample(battery, 1), sample(accessory_id(7), 2), sample(battery, 3)}};
    EXPECT_EQ(scene.detail(device_id(1)).battery_history,
              BatteryHistory(battery_history::Ready{{sample(battery, 3), sample(battery, 1)}}));

    scene.host.battery_history[accessory_id(7)] = battery_history::Loading();
    EXPECT_EQ(scene.detail(accessory_id(7)).battery_history, BatteryHistory(battery_history::Loading()));

    // Without capabilities the phone has no battery history at all, although the host still holds
    // its samples.
    scene.fleet.devices[0].fields.capabilities = {};
    EXPECT_EQ(scene.detail(device_id(1)).battery_history, std::nullopt);
}

TEST(DeviceDetail, InJson) {
    const Scene scene;
    const std::string phone = model::digits(1);
    const std::string mouse = "acc_" + model::digits(7);
    // The reading counts as fresh for 35 minutes here: observed at 13:46:40, fresh until 14:21:40.
    // Values that are not known are written as null and not left out.
    EXPECT_EQ(
        json::write_text(scene.detail(accessory_id(7))),
        R"({"identity":{"kind":"accessory","id":")" + mouse +
            R"(","name":"Fare","default_name":"Fare","custom_name":null,"icon":"mouse","reporter":")" +
            phone + R"(","accessory_type":"MOUSE","battery":{"source":")" + mouse +
            R"(","observed_at":"1970-01-12T13:46:40Z","fresh_until":"1970-01-12T14:21:40Z","stale":false,)"
            R"("components":[{"role":"MAIN","level_percent":50,"charge_state":null,)"
            R"("charge_rate_milliwatts":null,"health_percent":null,"temperature_deci_celsius":null,)"
            R"("time_to_full_seconds":null,"time_to_empty_seconds":null,)"
            R"("tone":{"container":"surface_container_low","tint":"surface_container_low","tint_alpha":0.0,)"
            R"("content":"on_surface","accent":"primary"}}]}},"coming_soon":[],"tree":{"node":")" +
            mouse + R"(","categories":{"battery":[{"capability":"battery.report","enabled":true}]}},)" +
            R"("modules":[],"add_modules":[],"battery_history":{"kind":"unavailable"},"peer_trust":null})");
    // The phone's battery is null because the one reading in the scene is that of the mouse.
    EXPECT_EQ(json::write_text(scene.detail(device_id(1)).identity),
              R"({"kind":"device","id":")" + phone +
                  R"(","name":"Telefon","default_name":"Telefon","custom_name":null,"icon":"phone",)"
                  R"("platform":"ANDROID","form_factor":"PHONE","local":false,"presence":"ONLINE",)"
                  R"("last_seen":"1970-01-12T13:46:40Z","battery":null})");

    // Samples are dropped from a loading history, while a ready one is refused without them.
    json::text<BatteryHistory>(R"({"kind":"loading","samples":[]})", R"({"kind":"loading"})");
    json::text<BatteryHistory>(R"({"kind":"ready"})", "missing field `samples`");
    json::text<PeerTrust>(R"({"trusted":true})", "missing field `editable`");
}

}  // namespace
}  // namespace pelisto::ui_core
