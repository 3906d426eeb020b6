/*
 * Checks the counts and their JSON on one small graph, with and without a selected node.
 */
#include "ui-core/widget_summary.h"

#include "base/json_testing.h"
#include "model/ids_testing.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

TEST(WidgetSummary, CountsWhatTheGraphHolds) {
    const model::DeviceId one = model::device_id(1);
    const model::DeviceId other = model::device_id(2);
    const model::SourceId mouse = model::accessory_id(1);
    const model::FleetGraph graph{
        .nodes = {{one, "Masa", {{model::kBatteryReport, true}, {model::kPeerLink, false}}},
                  {other, "Telefon", {}},
                  {mouse, "Fare", {}}},
        .edges = {model::AccessoryEdge{one, mouse}, model::FleetLink{one, other, model::LinkPath::Direct}}};
    // Of three nodes two are devices, and of two edges only the link between devices counts. The
    // selected node has two controls, one of them enabled. The text also fixes the names and the
    // order of the fields.
    EXPECT_EQ(*json::write_text(WidgetSummary::build(graph, &graph.nodes[0])),
              R"({"devices":2,"accessories":1,"connected_pairs":1,)"
              R"("selected":{"id":"00000000000000000000000000000001","display_name":"Masa",)"
              R"("enabled_controls":1,"controls":2}})");
    EXPECT_EQ(WidgetSummary::build(graph, nullptr).selected, std::nullopt);
}

}  // namespace
}  // namespace pelisto::ui_core
