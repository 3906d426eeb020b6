#include "model/modules.h"

#include "base/json_testing.h"

#include <gtest/gtest.h>

namespace pelisto::model {
namespace {

TEST(Modules, AreSetsInJson) {
    json::text<ModuleSet>(R"(["camera",{"screen_control":null},"camera"])", R"(["screen_control","camera"])");
    json::text<ModuleSet>("[]", "[]");
    json::text<ModuleSet>("[6]", "invalid type: integer `6`, expected string or map");
    json::text<ModuleSet>(
        R"(["Camera"])",
        "unknown variant `Camera`, expected one of `screen_control`, `everyday_sharing`, `communication`, "
        "`shared_folder`, `camera`, `audio`, `terminal`, `proximity_hid`, `advanced_tools`");
}

TEST(Modules, ArePickedByPresets) {
    const auto text = [](SyncModulePreset preset) { return *json::write_text(modules(preset)); };
    EXPECT_EQ(text(SyncModulePreset::Minimal), "[]");
    EXPECT_EQ(text(SyncModulePreset::ScreenAndBattery), R"(["screen_control"])");
    EXPECT_EQ(text(SyncModulePreset::Daily), R"(["screen_control","everyday_sharing","communication"])");
    EXPECT_EQ(modules(SyncModulePreset::Full).size(), json_names(SyncFeatureModule()).size());
    EXPECT_EQ(*json::write_text(SyncModulePreset::ScreenAndBattery), R"("screen_and_battery")");
}

}  // namespace
}  // namespace pelisto::model
