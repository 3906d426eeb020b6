/*
 * Gives tests the writing ends of what the daemon's state document is made from. facts() hands out
 * readers of the watches and services held here, so a value that a test sets later still reaches
 * facts made earlier. show_fleet() fills in an account, a one-device fleet and its health in one
 * go.
 */
#include "daemon/facts_testing.h"

namespace pelisto::daemon::testing {

Facts Sources::facts(ui_core::ReleaseProfile profile) const {
    // Designated initialisers leave out the capabilities and the privacy policy flag, which keep
    // their defaults: none and false.
    return {.profile = profile,
            .has_terminals = profile == ui_core::ReleaseProfile::Full,
            .preferences = preferences.subscribe(),
            .alerts_shown = alerts_shown.subscribe(),
            .features = features.health(),
            .sign_in = sign_in.subscribe(),
            .restoring = restoring.subscribe(),
            .user = user.subscribe(),
            .offline_record = offline_record.subscribe(),
            .questions = questions.subscribe(),
            .communication = communication.subscribe(),
            .terminals = terminals.observe(),
            .health = health.subscribe(),
            .fleet = fleet.subscribe(),
            .fleet_features = fleet_features.health(),
            .account = account.subscribe(),
            .arrangement = arrangement.subscribe(),
            .alerts = alerts.subscribe()};
}

void Sources::show_fleet(int level) {
    // One fixed time serves as last contact, as time of measurement and as the view's present, so
    // the reading has an age of zero whatever the real clock says.
    const Timestamp now = *Timestamp::parse("2026-01-02T03:04:05Z");
    // A reference, so that the edits below are part of the context published to the account.
    model::DeviceRecord& local = test_account.context.local;
    local.fields.name = "Masa";
    local.fields.last_seen_at = now;
    test_account.devices.set({local});
    account.set(test_account.context);
    const std::vector<model::BatterySource> batteries{{model::SourceId::for_device(local.id),
                                                       {.reporter = local.id,
                                                        .name = local.fields.name,
                                                        .components = {{.level_percent = level}},
                                                        .observed_at = now}}};
    fleet.set(fleet::fleet_view(test_account.devices.get(), batteries, now));
    health.set({.state = fleet::FleetHealth::Running});
}

}  // namespace pelisto::daemon::testing
