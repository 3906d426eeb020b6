#include "ui-core/capability_visibility.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

using enum model::SyncFeatureModule;

TEST(CapabilityVisible, FollowsTheModuleOfItsFamily) {
    struct Case {
        model::KnownCapability capability;
        model::SyncFeatureModule module;
    };
    for (const auto& [capability, module] : {
             Case{"screen.source.v1", ScreenControl},
             Case{"input.capture.v1", ScreenControl},
             Case{"input.edges", ScreenControl},
             Case{"input.edge.v1", AdvancedTools},
             Case{"input.hid", ProximityHid},
             Case{"input.tablet.hid.v1", ProximityHid},
             Case{"files.receive", EverydaySharing},
             Case{"settings.sync.v1", Communication},
             Case{"system.commands.v1", AdvancedTools},
         }) {
        model::ModuleSet others = model::modules(model::SyncModulePreset::Full);
        others.erase(module);
        EXPECT_TRUE(capability_visible(capability, {module})) << capability.text;
        EXPECT_FALSE(capability_visible(capability, others)) << capability.text;
    }
    for (const model::KnownCapability capability : {model::kBatteryReport, model::kPeerLink}) {
        EXPECT_TRUE(capability_visible(capability, {})) << capability.text;
    }
}

}  // namespace
}  // namespace pelisto::ui_core
