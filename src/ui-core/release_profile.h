#pragma once

#include "model/capability.h"
#include "model/modules.h"
#include "ui-core/device_action.h"
#include "ui-core/feature_page.h"
#include "ui-core/page.h"
#include "ui-core/setup.h"

#include <cstdint>

// Which part of the system a build offers. Everything that a screen shows or lets a person do is asked here.
namespace pelisto::ui_core {

struct Preferences;

enum class ReleaseProfile : std::uint8_t {
    Full,
    BatteryV1  // devices, accessories, batteries, alerts and the map; none of the modules
};
constexpr auto json_names(ReleaseProfile) {
    return json::names("full", "battery_v1");
}

const model::ModuleSet& modules(ReleaseProfile profile);

// Whether the engines beyond fleet and batteries run: terminal, communication, folders and so on.
bool runs_sync_engines(ReleaseProfile profile);

bool allows_page(ReleaseProfile profile, const Page& page);
bool allows_route(ReleaseProfile profile, DeviceAction action);
bool allows_feature_page(ReleaseProfile profile, FeaturePage page);
bool allows_setup_step(ReleaseProfile profile, SetupStep step);
bool allows_preset(ReleaseProfile profile, model::SyncModulePreset preset);
bool allows_capability(ReleaseProfile profile, const model::Capability& capability);
bool allows_module_change(ReleaseProfile profile, model::SyncFeatureModule module, bool enable);

// What is allowed of these.
DeviceActions filter_routes(ReleaseProfile profile, DeviceActions routes);
FeaturePages filter_feature_pages(ReleaseProfile profile, FeaturePages pages);
SetupSteps filter_setup(ReleaseProfile profile, SetupSteps steps);
model::CapabilitySet filter_capabilities(ReleaseProfile profile, model::CapabilitySet capabilities);

// Takes out of the preferences what is not allowed, and tells whether there was any.
bool constrain(ReleaseProfile profile, Preferences& preferences);
Preferences default_preferences(ReleaseProfile profile);

}  // namespace pelisto::ui_core
