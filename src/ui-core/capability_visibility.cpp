#include "ui-core/capability_visibility.h"

#include <algorithm>
#include <optional>
#include <string_view>

namespace pelisto::ui_core {

using model::SyncFeatureModule;

namespace {

// The module that hides a capability, by the first word of the latter. This is about what people see, so it
// differs from how capabilities are grouped (Capability::category) and from which module a running feature
// belongs to: battery and connection capabilities are in no module, since they are always on.
struct Family {
    std::string_view word;
    SyncFeatureModule module;
};
constexpr Family kFamilies[] = {
    {"screen", SyncFeatureModule::ScreenControl},
    {"file", SyncFeatureModule::EverydaySharing},
    {"files", SyncFeatureModule::EverydaySharing},
    {"find", SyncFeatureModule::EverydaySharing},
    {"tabs", SyncFeatureModule::EverydaySharing},
    {"media", SyncFeatureModule::EverydaySharing},
    {"continue", SyncFeatureModule::EverydaySharing},
    {"clipboard", SyncFeatureModule::EverydaySharing},
    {"sms", SyncFeatureModule::Communication},
    {"mms", SyncFeatureModule::Communication},
    {"otp", SyncFeatureModule::Communication},
    {"phone", SyncFeatureModule::Communication},
    {"settings", SyncFeatureModule::Communication},
    {"telephony", SyncFeatureModule::Communication},
    {"notifications", SyncFeatureModule::Communication},
    {"folder", SyncFeatureModule::SharedFolder},
    {"camera", SyncFeatureModule::Camera},
    {"audio", SyncFeatureModule::Audio},
    {"terminal", SyncFeatureModule::Terminal},
    {"lock", SyncFeatureModule::ProximityHid},
    {"adb", SyncFeatureModule::AdvancedTools},
    {"drag", SyncFeatureModule::AdvancedTools},
    {"system", SyncFeatureModule::AdvancedTools},
};

// Takes the text up to the next dot away.
std::string_view take_word(std::string_view& text) {
    const std::string_view word = text.substr(0, text.find('.'));
    text.remove_prefix(std::min(word.size() + 1, text.size()));
    return word;
}

std::optional<SyncFeatureModule> hiding_module(std::string_view capability) {
    const std::string_view family = take_word(capability);
    if (family == "input") {
        const std::string_view kind = take_word(capability);
        if (kind == "edge") return SyncFeatureModule::AdvancedTools;
        if (kind == "hid" || kind == "tablet") return SyncFeatureModule::ProximityHid;
        return SyncFeatureModule::ScreenControl;
    }
    const auto found = std::ranges::find(kFamilies, family, &Family::word);
    if (found == std::end(kFamilies)) return std::nullopt;
    return found->module;
}

}  // namespace

bool capability_visible(const model::Capability& capability, const model::ModuleSet& enabled) {
    const auto module = hiding_module(capability.text());
    return !module || enabled.contains(*module);
}

}  // namespace pelisto::ui_core
