#include "model/capability_tree.h"

#include "base/json_testing.h"
#include "model/battery.h"
#include "model/device.h"
#include "model/ids_testing.h"

#include <gtest/gtest.h>

namespace pelisto::model {
namespace {

constexpr KnownCapability kSmsSink = "sms.sink";
constexpr KnownCapability kSmsSource = "sms.source";
constexpr KnownCapability kFindRing = "find.ring";
constexpr KnownCapability kUnknown = "zz.top";
constexpr KnownCapability kScreenSink = "screen.sink.v1";
constexpr KnownCapability kScreenSource = "screen.source.v1";

using enum CapabilityCategory;

BatterySource source(const SourceId& id, int reporter) {
    return {id, {.reporter = device_id(reporter)}};
}

TEST(CapabilityTree, GroupsWhatADeviceOffers) {
    const DeviceRecord device{device_id(1),
                              {.capabilities = {kScreenSource, kScreenSink, kSmsSink, kUnknown}}};
    const CapabilityToggleState toggles{{{device_id(1), {kSmsSink}}, {device_id(2), {kScreenSink}}}};
    DeviceCapabilityTree expected{device_id(1),
                                  {{Communication, {{kSmsSink, false}}},
                                   {ScreenAndInput, {{kScreenSink, true}, {kScreenSource, true}}}}};
    EXPECT_EQ(DeviceCapabilityTree::for_device(device, nullptr, toggles), expected);

    const BatterySource of_another = source(SourceId::for_device(device_id(1)), 2);
    EXPECT_EQ(DeviceCapabilityTree::for_device(device, &of_another, toggles), expected);
    const BatterySource accessory = source(accessory_id(1), 1);
    EXPECT_EQ(DeviceCapabilityTree::for_device(device, &accessory, toggles), expected);

    const BatterySource own = source(SourceId::for_device(device_id(1)), 1);
    expected.categories[Battery] = {{kBatteryReport, true}};
    EXPECT_EQ(DeviceCapabilityTree::for_device(device, &own, toggles), expected);
}

TEST(CapabilityTree, AccessoriesReportTheirBattery) {
    const BatterySource accessory = source(accessory_id(1), 1);
    const CapabilityToggleState toggles{{{accessory_id(1), {kBatteryReport}}}};
    const auto tree = DeviceCapabilityTree::for_accessory(accessory, {}, toggles);
    EXPECT_EQ(json::write_text(*tree),
              R"({"node":"acc_)" + digits(1) +
                  R"(","categories":{"battery":[{"capability":"battery.report","enabled":false}]}})");

    const BatterySource own = source(SourceId::for_device(device_id(1)), 1);
    EXPECT_EQ(DeviceCapabilityTree::for_accessory(own, {}, toggles),
              std::unexpected(ValidationError("accessory source")));
}

TEST(CapabilityTree, SwitchesWhatItHolds) {
    const DeviceCapabilityTree tree{device_id(1), {{Communication, {{kSmsSink}, {kSmsSource}}}}};
    CapabilityToggleState toggles;
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(toggles.set_enabled(tree, kSmsSink, false));
    EXPECT_EQ(toggles, (CapabilityToggleState{{{device_id(1), {kSmsSink}}}}));
    EXPECT_FALSE(toggles.is_enabled(device_id(1), kSmsSink));
    EXPECT_TRUE(toggles.is_enabled(device_id(1), kSmsSource));
    EXPECT_TRUE(toggles.is_enabled(device_id(2), kSmsSink));

    EXPECT_TRUE(toggles.set_enabled(tree, kSmsSource, true));
    EXPECT_FALSE(toggles.is_enabled(device_id(1), kSmsSink));
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(toggles.set_enabled(tree, kSmsSink, true));
    EXPECT_EQ(toggles, CapabilityToggleState());

    toggles.off[device_id(1)] = {kFindRing};
    const CapabilityToggleState before = toggles;
    for (const bool enabled : {true, false}) {
        EXPECT_EQ(toggles.set_enabled(tree, kFindRing, enabled),
                  std::unexpected(ValidationError("unsupported capability")));
    }
    EXPECT_EQ(toggles, before);
}

TEST(CapabilityTree, TogglesInJson) {
    const std::string one = digits(1);
    json::text<CapabilityToggleState>(R"({"acc_)" + one + R"(":["sms.source","sms.sink","sms.sink"],"dev_)" +
                                          one + R"(":[],")" + one + R"(":["sms.sink"]})",
                                      R"({")" + one + R"(":["sms.sink"],"acc_)" + one +
                                          R"(":["sms.sink","sms.source"],"dev_)" + one + R"(":[]})");
    json::text<CapabilityToggleState>(R"({"DEV_)" + one + R"(":[]})",
                                      "data did not match any variant of untagged enum GraphNodeId");
    json::text<CapabilityToggleState>(R"({")" + one + R"(":["Screen.sink"]})", "invalid capability id");
    json::text<CapabilityToggleState>("[]", "invalid type: sequence, expected a map");
    json::text<GraphNodeId>("5", "data did not match any variant of untagged enum GraphNodeId");
}

}  // namespace
}  // namespace pelisto::model
