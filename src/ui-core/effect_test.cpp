/*
 * Reads one sample of each kind of effect and demands the identical text when it is written again.
 * This catches a changed tag, field name or field order, which a mere comparison of values would
 * miss. A last check makes sure that an extra field is an error.
 */
#include "ui-core/effect.h"

#include "base/json_testing.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

// The daemon of another version may be at the other end, so each form stands here as it is sent.
TEST(Effect, HasAFixedFormBetweenThePrograms) {
    const std::string device = R"("device":"00000000000000000000000000000001")";
    const std::string source = R"("source":"acc_00000000000000000000000000000002")";
    // A braced list in a loop needs one type throughout, so the samples without a joined id are
    // wrapped in std::string by hand.
    for (const std::string& text : {
             R"({"kind":"change_arrangement","ops":[{"op":"UNPLACE",)" + device + "}]}",
             std::string(R"({"kind":"set_edge_crossing","enabled":true})"),
             R"({"kind":"rename_device",)" + device + R"(,"custom_name":"Masa"})",
             R"({"kind":"rename_accessory",)" + source + R"(,"custom_name":null})",
             R"({"kind":"revoke_device",)" + device + "}",
             R"({"kind":"delete_accessory",)" + source + "}",
             R"({"kind":"activate",)" + device + R"(,"action":"open_terminal"})",
             std::string(R"({"kind":"start_setup_step","step":"location"})"),
             R"({"kind":"set_peer_trust",)" + device + R"(,"trusted":true})",
             std::string(R"({"kind":"answer_consent","id":"7","allow":true,"remember":true})"),
             std::string(R"({"kind":"capability_preference_changed",)"
                         R"("node":"acc_00000000000000000000000000000002",)"
                         R"("capability":"battery.report","enabled":true})"),
         }) {
        // The same text is both the input and the expected output.
        json::text<Effect>(text, text);
    }
    // The extra field comes after a complete effect, so only its being unknown can cause the
    // error.
    json::text<Effect>(R"({"kind":"revoke_device",)" + device + R"(,"name":"x"})",
                       "unknown field `name`, expected one of `device`");
}

}  // namespace
}  // namespace pelisto::ui_core
