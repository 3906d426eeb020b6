/*
 * Checks how a host snapshot is read from JSON and what is written back for it. The first argument
 * of `json::text` is the input, the second the text or the error expected from it.
 */
#include "ui-core/host_snapshot.h"

#include "base/json_testing.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

TEST(HostSnapshot, IsReadWithWhateverItHolds) {
    // The tail that both short inputs share, with each of these fields at its initial value.
    const std::string rest =
        R"("routes":[],"pages":[],"setup":null,"pending_consents":[],"battery_history":{},"peer_trust":{},)"
        R"("edge_runtime":{},"edge_enabled":null,"hello_capabilities":{},"edge_pairs":{},"cursor_on":null})";
    // An unknown name is skipped, and the measures that are not zero by default show up.
    json::text<HostSnapshot>(
        R"({"later":1})",
        R"({"width_dp":0,"height_dp":0,"graph_width_px":0,"graph_node_px":56,"graph_gap_px":16,)" + rest);
    // An array fills the fields in the order of the table and may end early.
    json::text<HostSnapshot>(
        "[800,600]",
        R"({"width_dp":800,"height_dp":600,"graph_width_px":0,"graph_node_px":56,"graph_gap_px":16,)" + rest);

    const std::string id = "00000000000000000000000000000001";
    const std::string full =
        R"({"width_dp":1,"height_dp":2,"graph_width_px":3,"graph_node_px":4,"graph_gap_px":5,)"
        R"("routes":["watch_screen","ring"],"pages":["terminal"],"setup":{"location":true},)"
        R"("pending_consents":[{"id":"7","peer":")" +
        id +
        R"(","peer_name":"Masa","module":"terminal","subject":"kabuk","can_remember":true}],)"
        R"("battery_history":{"acc_)" +
        id + R"(":{"kind":"ready","samples":[]}},"peer_trust":{")" + id +
        R"(":{"trusted":true,"editable":false}},"edge_runtime":{"TOP":{"state":"waiting","retry_at_ms":42}},)"
        R"("edge_enabled":false,"hello_capabilities":{")" +
        id + R"(":["input.edge.v1"]},"edge_pairs":{")" + id +
        R"(":{"resistance_px":30,"dwell_ms":null,"timeout_ms":null,"back_px":null,"pointer_speed_pct":null,)"
        R"("return_tap_ms":null,"push_back_return":null,"forward_gestures":null,"invert_scroll":true}},)"
        R"("cursor_on":")" +
        id + R"("})";
    // With a value in each field, the text must come back unchanged, order included.
    json::text<HostSnapshot>(full, full);

    // A repeated name is an error even if both values agree.
    json::text<HostSnapshot>(R"({"width_dp":1,"width_dp":1})", "duplicate field `width_dp`");
    // An empty string counts as given; only the absent field is refused.
    json::text<PendingConsent>(
        R"({"id":"7","peer":")" + id + R"(","peer_name":"","module":"audio","subject":""})",
        "missing field `can_remember`");
}

}  // namespace
}  // namespace pelisto::ui_core
