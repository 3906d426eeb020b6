/*
 * Checks the JSON form of a snapshot, with json::text() given an input and then the text or the
 * error expected from it.
 */
#include "ui-core/fleet_snapshot.h"

#include "base/json_testing.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

TEST(FleetSnapshot, IsReadWithOrWithoutWhatIsNewInIt) {
    const std::string arrangement = R"("arrangement":{"tiles":{},"revision":0,"readOnly":false},)";
    // The unknown key "later" is ignored and does not come back. The missing keys are written out
    // with their defaults, absent optionals as null.
    json::text<FleetSnapshot>(
        R"({"devices":[],"batteries":[],"later":1})",
        R"({"devices":[],"batteries":[],"alerts":[],"accessory_capabilities":{},"active_links":[],)" +
            arrangement +
            R"("arrangement_state":{"state":"synced"},"arrangement_updated_by":null,)"
            R"("arrangement_updated_at":null})");

    const std::string id = "00000000000000000000000000000001";
    // Gives each defaulted field but alerts a value that differs from its default, so one lost on
    // the way would change the text.
    const std::string full =
        R"({"devices":[],"batteries":[],"alerts":[],"accessory_capabilities":{"acc_)" + id +
        R"(":["find.ring"]},"active_links":[{"first":")" + id + R"(","second":")" + id +
        R"(","path":"RELAY"}],"arrangement":{"tiles":{")" + id +
        R"(":{"x":1,"y":2}},"revision":3,"readOnly":true},"arrangement_state":{"state":"pending","ops":4},)"
        R"("arrangement_updated_by":")" +
        id + R"(","arrangement_updated_at":"2026-01-02T03:04:05Z"})";
    json::text<FleetSnapshot>(full, full);

    json::text<FleetSnapshot>(R"({"batteries":[]})", "missing field `devices`");
    json::text<FleetSnapshot>("1", "invalid type: integer `1`, expected struct FleetSnapshot");
}

}  // namespace
}  // namespace pelisto::ui_core
