/*
 * Decides what a release offers. What belongs to a module is looked up in the module set of the
 * profile, which is either the full preset or empty; set-up steps and capabilities are instead
 * compared with short lists that the battery release keeps. The filters take their container by
 * value, erase what the matching predicate refuses and return the rest. `constrain` does the same
 * in place to stored preferences, and default preferences are new ones passed through it.
 */
#include "ui-core/release_profile.h"

#include "ui-core/preferences.h"

#include <algorithm>

namespace pelisto::ui_core {

using model::Capability;

namespace {

// Consulted for the battery release alone; the full release allows a capability whether it is
// listed here or not.
constexpr model::KnownCapability kBatteryCapabilities[] = {"battery.accessories", "battery.alerts",
                                                           model::kBatteryReport, model::kPeerLink,
                                                           "presence.live",       "wake.push"};

}  // namespace

// Both sets are built once and live until the program ends, so callers may keep the reference.
const model::ModuleSet& modules(ReleaseProfile profile) {
    static const model::ModuleSet all = model::modules(model::SyncModulePreset::Full);
    static const model::ModuleSet none;
    return profile == ReleaseProfile::Full ? all : none;
}

bool runs_sync_engines(ReleaseProfile profile) {
    return profile == ReleaseProfile::Full;
}

bool allows_page(ReleaseProfile profile, const Page& page) {
    if (const auto* feature = std::get_if<page::Feature>(&page)) {
        return allows_feature_page(profile, feature->feature);
    }
    // Home, settings and setup are open in every profile, while the requests page needs a profile
    // with at least one module.
    return !std::holds_alternative<page::Requests>(page) || !modules(profile).empty();
}

bool allows_route(ReleaseProfile profile, DeviceAction action) {
    return modules(profile).contains(module_of(action));
}

bool allows_feature_page(ReleaseProfile profile, FeaturePage page) {
    return modules(profile).contains(module_of(page));
}

bool allows_setup_step(ReleaseProfile profile, SetupStep step) {
    return profile == ReleaseProfile::Full || step == SetupStep::Bluetooth ||
           step == SetupStep::PostNotifications;
}

// The profile is asked first because a preset without modules would be included even in the empty
// set. `includes` relies on both sets being sorted alike.
bool allows_preset(ReleaseProfile profile, model::SyncModulePreset preset) {
    return profile == ReleaseProfile::Full && std::ranges::includes(modules(profile), model::modules(preset));
}

// The full release lets a person switch off even a module outside its set; the battery release
// refuses both directions.
bool allows_module_change(ReleaseProfile profile, model::SyncFeatureModule module, bool enable) {
    return profile == ReleaseProfile::Full && (!enable || modules(profile).contains(module));
}

bool allows_capability(ReleaseProfile profile, const Capability& capability) {
    return profile == ReleaseProfile::Full ||
           std::ranges::any_of(kBatteryCapabilities, [&](auto known) { return capability == known; });
}

DeviceActions filter_routes(ReleaseProfile profile, DeviceActions routes) {
    std::erase_if(routes, [&](DeviceAction action) { return !allows_route(profile, action); });
    return routes;
}

FeaturePages filter_feature_pages(ReleaseProfile profile, FeaturePages pages) {
    std::erase_if(pages, [&](FeaturePage page) { return !allows_feature_page(profile, page); });
    return pages;
}

SetupSteps filter_setup(ReleaseProfile profile, SetupSteps steps) {
    // The entries are pairs of a step and its state; a step that is not allowed goes whether it is
    // done or not.
    std::erase_if(steps, [&](const auto& entry) { return !allows_setup_step(profile, entry.first); });
    return steps;
}

model::CapabilitySet filter_capabilities(ReleaseProfile profile, model::CapabilitySet capabilities) {
    std::erase_if(capabilities, [&](const Capability& each) { return !allows_capability(profile, each); });
    return capabilities;
}

bool constrain(ReleaseProfile profile, Preferences& preferences) {
    // The names bind by position to the fields of `Preferences`, so a field added or moved there
    // has to be followed here. The toggles are bound but left as they are.
    auto& [enabled, toggles, completed, cursor] = preferences;
    const auto forbidden = [&](SetupStep step) { return !allows_setup_step(profile, step); };
    auto removed = std::erase_if(enabled, [&](auto each) { return !modules(profile).contains(each); });
    removed += std::erase_if(completed, forbidden);
    // Tested before the reset, since afterwards the cursor could no longer tell that it was lost.
    // An empty cursor is no loss.
    const bool lost_cursor = cursor && forbidden(*cursor);
    if (lost_cursor) cursor.reset();
    return removed > 0 || lost_cursor;
}

// New preferences switch on the full preset, so for the battery release the modules are emptied
// here.
Preferences default_preferences(ReleaseProfile profile) {
    Preferences preferences;
    constrain(profile, preferences);
    return preferences;
}

}  // namespace pelisto::ui_core
