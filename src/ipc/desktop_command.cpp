#include "ipc/desktop_command.h"

#include "base/json.h"
#include "ipc/screen_actions.h"

namespace pelisto::ipc {

using json::field;

constinit const json::Record PreferenceChange::json_table{"PreferenceChange",
                                                          {
                                                              field<&PreferenceChange::previous>("previous"),
                                                              field<&PreferenceChange::next>("next"),
                                                          }};

constinit const json::Record action_scope::Feature::json_table{"Feature", {field<&Feature::page>("page")}};

namespace desktop_command {

constinit const json::Record Apply::json_table{"Apply",
                                               {
                                                   field<&Apply::preferences>("preferences"),
                                                   field<&Apply::effect>("effect"),
                                               }};
constinit const json::Record BatteryHistory::json_table{"BatteryHistory",
                                                        {field<&BatteryHistory::source>("source")}};
constinit const json::Record Setup::json_table{"Setup", {field<&Setup::step>("step")}};
constinit const json::Record Feature::json_table{"Feature",
                                                 {
                                                     field<&Feature::scope>("scope"),
                                                     field<&Feature::action>("action"),
                                                     field<&Feature::fields>("fields"),
                                                 }};

}  // namespace desktop_command

namespace {

using std::chrono::seconds;

constexpr Duration kFleetEditLimit = seconds(75);  // for the cloud

bool is_fleet_edit(const DesktopEffect& effect) {
    return std::holds_alternative<ui_core::effect::RenameDevice>(effect) ||
           std::holds_alternative<ui_core::effect::RenameAccessory>(effect) ||
           std::holds_alternative<ui_core::effect::RevokeDevice>(effect) ||
           std::holds_alternative<ui_core::effect::DeleteAccessory>(effect);
}

}  // namespace

Duration time_limit(const DesktopCommand& command) {
    if (const auto* feature = std::get_if<desktop_command::Feature>(&command)) {
        const bool in_settings = std::holds_alternative<action_scope::Settings>(feature->scope);
        if (in_settings && feature->action == screen_action::kDeleteAccount) return seconds(285);
        if (feature->action.starts_with(screen_action::kRevokePeer)) return kFleetEditLimit;
    } else if (const auto* setup = std::get_if<desktop_command::Setup>(&command)) {
        if (setup->step == DesktopSetupStep::Pam) return seconds(120);  // the person types a password
    } else if (const auto* apply = std::get_if<desktop_command::Apply>(&command)) {
        if (apply->effect && is_fleet_edit(*apply->effect)) return kFleetEditLimit;
    }
    return kUsualTimeLimit;
}

}  // namespace pelisto::ipc
