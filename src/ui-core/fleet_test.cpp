/*
 * Checks which devices and batteries of a snapshot a Fleet lets through, and what it makes of them
 * in views, trees, graphs and the map. The helpers build records with small numbers as identifiers
 * and kNow as their time, so each test spells out just what differs. A Fleet points into its
 * snapshot, so the tests finish changing the snapshot before they construct one.
 */
#include "ui-core/fleet.h"

#include "model/ids_testing.h"
#include "ui-core/device_map.h"
#include "ui-core/fleet_snapshot.h"
#include "ui-core/preferences.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

using model::accessory_id;
using model::BatterySource;
using model::device_id;
using model::DeviceRecord;
using model::SourceId;
using model::SyncFeatureModule;
using model::ValidationError;

constexpr model::KnownCapability kScreenSource = "screen.source.v1";
constexpr model::KnownCapability kHeadsetSwitch = "audio.headset.switch.v1";
constexpr Timestamp kNow = *Timestamp::from_unix(1'000'000);

// Has the capability to report a battery unless a test takes it away, since a Fleet drops the own
// battery of a device without it.
DeviceRecord device(int number, std::string name, bool revoked = false) {
    return {device_id(number),
            {.name = std::move(name),
             .capabilities = {model::kBatteryReport},
             .last_seen_at = kNow,
             .revoked = revoked}};
}

BatterySource own_battery(int number, std::string name = "Battery", Timestamp observed_at = kNow) {
    return {SourceId::for_device(device_id(number)),
            {.reporter = device_id(number), .name = std::move(name), .observed_at = observed_at}};
}

// The number and the reporter are separate, so that a test can hang an accessory on a revoked or
// unknown device.
BatterySource accessory(int number, int reporter, std::string name, Timestamp observed_at = kNow) {
    return {accessory_id(number),
            {.reporter = device_id(reporter),
             .kind = model::SourceKind::Accessory,
             .name = std::move(name),
             .observed_at = observed_at}};
}

std::vector<std::string> names(const auto& views) {
    std::vector<std::string> names;
    names.reserve(views.size());
    for (const auto& view : views) names.push_back(view.name);
    return names;
}

using Names = std::vector<std::string>;

// Device 2 appears three times. The revoked record comes first but does not claim the identifier,
// and of the other two the first one stays. Accessory 5 hangs on revoked device 3 and accessory 6
// on device 9, which is not in the snapshot, so just accessory 7 is left.
TEST(Fleet, LeavesOutWhatIsRevokedOrRepeated) {
    FleetSnapshot snapshot{
        .devices = {device(2, "revoked", true), device(2, "first"), device(2, "second"), device(1, "silent"),
                    device(3, "gone", true)},
        .batteries = {own_battery(2, "older", kNow - Duration(1)), own_battery(2, "newest"),
                      own_battery(2, "as new"), own_battery(1), own_battery(3), accessory(5, 3, "lost"),
                      accessory(6, 9, "of nobody"), accessory(7, 1, "kept")}};
    // Index 3 is "silent", device 1. Without the capability its own battery is dropped, while
    // accessory 7, which it reports, stays.
    snapshot.devices[3].fields.capabilities = {};
    const Fleet fleet(snapshot);

    // Views come by identifier, so device 1 precedes device 2 although the snapshot lists it
    // later.
    EXPECT_EQ(names(fleet.device_views(device_id(1), kNow)), (Names{"silent", "first"}));
    EXPECT_EQ(names(fleet.accessory_views(kNow)), Names{"kept"});
    // "newest" is one unit later than "older" and replaces it. "as new" has the same time as
    // "newest" and does not.
    EXPECT_EQ(fleet.source(SourceId::for_device(device_id(2)))->fields.name, "newest");
    EXPECT_EQ(fleet.battery(*fleet.device(device_id(1))), nullptr);

    EXPECT_TRUE(fleet.contains(device_id(2)));
    EXPECT_TRUE(fleet.contains(accessory_id(7)));
    EXPECT_FALSE(fleet.contains(device_id(3)));
    EXPECT_FALSE(fleet.contains(accessory_id(5)));
    // The battery can be found by source() above, yet it does not count as a node.
    EXPECT_FALSE(fleet.contains(SourceId::for_device(device_id(2))));
}

TEST(Fleet, SortsAccessoriesByTheBytesOfTheNameShown) {
    FleetSnapshot snapshot{
        .devices = {device(1, "PC")},
        .batteries = {accessory(1, 1, "Çanta"), accessory(2, 1, "mouse"), accessory(4, 1, "Mouse"),
                      accessory(3, 1, "Mouse"), accessory(5, 1, "Zebra")}};
    // The last accessory is "Zebra". Its custom name is the one shown, so it must sort first and
    // not after "Mouse".
    snapshot.batteries.back().fields.custom_name = "Anna";
    const auto views = Fleet(snapshot).accessory_views(kNow);
    // In bytes, capitals precede small letters, and "Ç" starts with a UTF-8 byte above all of
    // ASCII, so "Çanta" comes last.
    EXPECT_EQ(names(views), (Names{"Anna", "Mouse", "Mouse", "mouse", "Çanta"}));
    // The snapshot lists accessory 4 before 3, so this order can come just from comparing the
    // identifiers of the two equal names.
    EXPECT_EQ(views[1].id, accessory_id(3));
}

TEST(Fleet, HidesCapabilitiesOfModulesThatAreOff) {
    FleetSnapshot snapshot{.devices = {device(1, "PC")},
                           .batteries = {accessory(2, 1, "Buds")},
                           .accessory_capabilities = {{accessory_id(2), {kHeadsetSwitch}}}};
    snapshot.devices[0].fields.capabilities.insert(kScreenSource);
    const Fleet fleet(snapshot);
    // With Audio as the one module that is on, the screen capability must go, while the battery
    // report stays visible.
    const Preferences preferences{.modules = {SyncFeatureModule::Audio}};

    using model::CapabilityCategory;
    using Categories = decltype(model::DeviceCapabilityTree::categories);
    // The category of the screen capability is left empty by the removal, so it must be missing
    // altogether and not be there without entries.
    EXPECT_EQ(fleet.tree(device_id(1), preferences)->categories,
              (Categories{{CapabilityCategory::Battery, {{model::kBatteryReport}}}}));
    // The battery entry is not in the accessory's advertised set, which holds just the headset
    // switch.
    EXPECT_EQ(fleet.tree(accessory_id(2), preferences)->categories,
              (Categories{{CapabilityCategory::Battery, {{model::kBatteryReport}}},
                          {CapabilityCategory::MediaAndCamera, {{kHeadsetSwitch}}}}));

    const auto graph = fleet.graph(preferences);
    ASSERT_EQ(graph->nodes.size(), 2);
    // The first node is the PC, left with its battery report. The second is the accessory, with
    // its battery and the headset switch.
    EXPECT_EQ(graph->nodes[0].quick_actions.size(), 1);
    EXPECT_EQ(graph->nodes[1].quick_actions.size(), 2);

    EXPECT_EQ(fleet.tree(device_id(9), preferences), std::unexpected(ValidationError("unknown device")));
    EXPECT_EQ(fleet.tree(accessory_id(9), preferences),
              std::unexpected(ValidationError("unknown accessory")));
}

TEST(Fleet, DescribesTheNodesOfTheMap) {
    // Accessory 3 was read exactly kOnlineWindow ago, which still counts as fresh; accessory 4 is
    // one unit older and stale. Both devices were last seen at kNow, so it must be the online set
    // that makes device 2 offline.
    FleetSnapshot snapshot{
        .devices = {device(1, "linked"), device(2, "not linked")},
        .batteries = {own_battery(1), own_battery(2), accessory(3, 1, "fresh", kNow - model::kOnlineWindow),
                      accessory(4, 1, "stale", kNow - model::kOnlineWindow - Duration(1))}};
    snapshot.devices[1].fields.form_factor = model::FormFactor::Laptop;
    for (BatterySource& source : snapshot.batteries) {
        // The lowest level of the components is the one shown, here 30 and not 80, and one
        // charging component is enough for the whole source to be charging.
        source.fields.components = {{.level_percent = 80},
                                    {.level_percent = 30, .charge_state = model::ChargeState::Charging}};
    }
    snapshot.batteries[2].fields.accessory_type = model::AccessoryType::Headset;

    ManagerView map;
    // Device 9 is not in the snapshot, so its node must keep the defaults of a new node.
    for (const model::GraphNodeId& id : std::initializer_list<model::GraphNodeId>{
             device_id(1), device_id(2), accessory_id(3), accessory_id(4), device_id(9)}) {
        map.nodes.push_back({.id = id});
    }
    Fleet(snapshot).describe_graph(map, kNow, {device_id(1)});

    struct Case {
        DeviceIcon icon;
        std::optional<int> level;
        bool charging;
        bool offline;
    };
    // In the order of the nodes above. The offline ones keep the level 30 but are not charging,
    // although their sources say so.
    const Case expected[] = {{DeviceIcon::Phone, 30, true, false},
                             {DeviceIcon::Laptop, 30, false, true},
                             {DeviceIcon::Headphones, 30, true, false},
                             {DeviceIcon::Other, 30, false, true},
                             {DeviceIcon::Other, {}, false, false}};
    for (std::size_t i = 0; i < map.nodes.size(); ++i) {
        EXPECT_EQ(map.nodes[i].icon, expected[i].icon) << i;
        EXPECT_EQ(map.nodes[i].level, expected[i].level) << i;
        EXPECT_EQ(map.nodes[i].charging, expected[i].charging) << i;
        EXPECT_EQ(map.nodes[i].offline, expected[i].offline) << i;
    }
}

}  // namespace
}  // namespace pelisto::ui_core
