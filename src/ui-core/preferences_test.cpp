/*
 * Checks the JSON form of the preferences by handing a text to `json::text` with the outcome it
 * must have: the same preferences written out in full, or the message of the error. The first test
 * covers input that is accepted and brought into one form, the second input that is refused.
 */
#include "ui-core/preferences.h"

#include "base/json_testing.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

// The modules of the full preset in the order in which a set is written, which is what a file
// without "modules" must give.
const std::string kModules =
    R"("modules":["screen_control","everyday_sharing","communication","shared_folder","camera","audio",)"
    R"("terminal","proximity_hid","advanced_tools"])";
const std::string kDefaults = "{" + kModules + R"(,"toggles":{},"setup_completed":[],"setup_cursor":null})";

TEST(Preferences, AreReadFromFilesOfAllVersions) {
    json::text<Preferences>("{}", kDefaults);
    // The unknown key is skipped together with its nested value, and the blank after the object
    // does no harm.
    json::text<Preferences>(R"({"theme":{"dark":true},"setup_cursor":null} )", kDefaults);

    // Sorted and without repetition, whatever the file holds. A node without anything switched off stays.
    json::text<Preferences>(
        R"({"setup_cursor":"location","setup_completed":["location","bluetooth","location"],)"
        R"("toggles":{"acc_00000000000000000000000000000001":["battery.report"],)"
        R"("00000000000000000000000000000002":["screen.sink.v1","camera.source.v1"],)"
        R"("00000000000000000000000000000001":[]},"modules":["camera","audio","camera"]})",
        R"({"modules":["camera","audio"],"toggles":{"00000000000000000000000000000001":[],)"
        R"("00000000000000000000000000000002":["camera.source.v1","screen.sink.v1"],)"
        R"("acc_00000000000000000000000000000001":["battery.report"]},)"
        R"("setup_completed":["bluetooth","location"],"setup_cursor":"location"})");
    // An array stands for the fields in order: its single element sets the modules, and the other
    // three fields keep their defaults.
    json::text<Preferences>(
        R"([["camera"]])", R"({"modules":["camera"],"toggles":{},"setup_completed":[],"setup_cursor":null})");
}

TEST(Preferences, AreRefusedWhenDamaged) {
    // A value repeated in a list is merged, but a repeated key is an error, even with equal
    // values.
    json::text<Preferences>(R"({"modules":[],"modules":[]})", "duplicate field `modules`");
    // The outer array is already the record, so the string stands where the list of modules
    // belongs.
    json::text<Preferences>(R"(["camera"])", "invalid type: string, expected a sequence");
    json::text<Preferences>(R"({"toggles":{"mouse":[]}})",
                            "data did not match any variant of untagged enum GraphNodeId");
    // Four elements fill the four fields, and a fifth is refused, although an unknown key in an
    // object is not.
    json::text<Preferences>("[[],{},[],null,1]", "invalid length 5, expected fewer elements in array");
}

}  // namespace
}  // namespace pelisto::ui_core
