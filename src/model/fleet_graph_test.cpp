#include "model/fleet_graph.h"

#include "base/json_testing.h"
#include "model/battery.h"
#include "model/device.h"
#include "model/ids_testing.h"

#include <gtest/gtest.h>

namespace pelisto::model {
namespace {

constexpr KnownCapability kSmsSink = "sms.sink";
constexpr KnownCapability kFindRing = "find.ring";
constexpr KnownCapability kUnknown = "zz.top";

DeviceRecord device(int number, CapabilitySet capabilities = {}) {
    return {device_id(number), {.name = std::to_string(number), .capabilities = std::move(capabilities)}};
}

DeviceRecord revoked(DeviceRecord record) {
    record.fields.revoked = true;
    return record;
}

BatterySource own_battery(int number, int reporter) {
    return {SourceId::for_device(device_id(number)), {.reporter = device_id(reporter), .name = "Battery"}};
}

BatterySource accessory(int number, int reporter) {
    return {accessory_id(number),
            {.reporter = device_id(reporter), .kind = SourceKind::Accessory, .name = std::to_string(number)}};
}

struct Fleet {
    std::vector<DeviceRecord> devices;
    std::vector<BatterySource> batteries;
    std::vector<FleetLink> links;
    std::map<SourceId, CapabilitySet> accessory_capabilities;
    CapabilityToggleState toggles;

    Result<FleetGraph, ValidationError> graph() const {
        return FleetGraph::build(devices, batteries, accessory_capabilities, links, toggles);
    }
};

TEST(FleetGraph, OrdersAndNamesItsNodes) {
    Fleet fleet{.devices = {device(2, {kSmsSink, kUnknown, kPeerLink}), device(1), revoked(device(1))},
                .batteries = {accessory(8, 2), accessory(7, 1), own_battery(1, 1), own_battery(2, 1)},
                .links = {{device_id(2), device_id(1), LinkPath::Direct}},
                .accessory_capabilities = {{accessory_id(8), {kFindRing}}},
                .toggles = {{{device_id(2), {kSmsSink}}}}};
    fleet.devices[0].fields.custom_name = "Phone";
    fleet.batteries[0].fields.custom_name = "Buds";

    const auto graph = fleet.graph();
    EXPECT_EQ(graph->nodes, (std::vector<GraphNode>{
                                {device_id(1), "1", {{kBatteryReport, true}}},
                                {device_id(2), "Phone", {{kPeerLink, true}, {kSmsSink, false}}},
                                {accessory_id(7), "7", {{kBatteryReport, true}}},
                                {accessory_id(8), "Buds", {{kBatteryReport, true}, {kFindRing, true}}},
                            }));
    EXPECT_EQ(graph->edges, (std::vector<GraphEdge>{
                                AccessoryEdge{device_id(1), accessory_id(7)},
                                AccessoryEdge{device_id(2), accessory_id(8)},
                                FleetLink{device_id(1), device_id(2), LinkPath::Direct},
                            }));
}

TEST(FleetGraph, JoinsEachPairOnce) {
    const auto link = [](int first, int second, LinkPath path) {
        return FleetLink{device_id(first), device_id(second), path};
    };
    using enum LinkPath;
    const Fleet fleet{
        .devices = {device(1), device(2), device(3), revoked(device(4))},
        .links = {link(3, 1, Relay), link(2, 1, Relay), link(1, 2, Direct), link(2, 1, Relay),
                  link(1, 3, Relay), link(1, 1, Direct), link(1, 4, Direct), link(9, 1, Direct)}};
    EXPECT_EQ(fleet.graph()->edges, (std::vector<GraphEdge>{link(1, 2, Direct), link(1, 3, Relay)}));
}

TEST(FleetGraph, LeavesOutWhatHangsOnNothing) {
    const Fleet fleet{.devices = {revoked(device(1))},
                      .batteries = {accessory(7, 1), accessory(8, 9), own_battery(1, 1)}};
    EXPECT_EQ(fleet.graph(), FleetGraph());
}

TEST(FleetGraph, RefusesRepeatedIdentifiers) {
    Fleet fleet{.batteries = {own_battery(1, 1), own_battery(1, 2)}};
    EXPECT_EQ(fleet.graph(), std::unexpected(ValidationError("duplicate battery source")));
    fleet.devices = {device(1), device(1)};
    EXPECT_EQ(fleet.graph(), std::unexpected(ValidationError("duplicate device")));
}

TEST(FleetGraph, InJson) {
    const std::string one = digits(1);
    const std::string two = digits(2);
    const FleetGraph graph{.nodes = {{accessory_id(2), "Buds", {{kBatteryReport, false}}}},
                           .edges = {AccessoryEdge{device_id(1), accessory_id(2)},
                                     FleetLink{device_id(1), device_id(2), LinkPath::Relay}}};
    EXPECT_EQ(json::write_text(*json::write_tree(graph)),
              R"({"edges":[{"accessory":"acc_)" + two + R"(","kind":"accessory","reporter":")" + one +
                  R"("},{"first":")" + one + R"(","kind":"link","path":"RELAY","second":")" + two +
                  R"("}],"nodes":[{"display_name":"Buds","id":"acc_)" + two +
                  R"(","quick_actions":[{"capability":"battery.report","enabled":false}]}]})");
    EXPECT_EQ(
        json::write_text(quick_nodes(graph)),
        R"([{"id":"acc_)" + two +
            R"(","displayName":"Buds","capabilities":[{"capability":"battery.report","enabled":false}]}])");

    const std::string link = R"({"first":")" + one + R"(","second":")" + one + R"(","path":"DIRECT"})";
    json::text<FleetLink>(link, link);
    json::text<FleetLink>(R"([")" + one + R"(",")" + one + R"(",{"DIRECT":null}])", link);
    json::text<FleetLink>(R"({"path":"relay"})",
                          "unknown variant `relay`, expected one of `DIRECT`, `RELAY`");
    json::text<FleetLink>(R"({"path":1})", "invalid type: integer `1`, expected string or map");
    json::text<FleetLink>(R"({"path":"RELAY"})", "missing field `first`");
    json::text<FleetLink>("1", "invalid type: integer `1`, expected struct FleetLink");
}

}  // namespace
}  // namespace pelisto::model
