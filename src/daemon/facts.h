#pragma once

#include "async/async.h"
#include "communication/view.h"
#include "daemon/arrangement.h"
#include "daemon/offline_account.h"
#include "daemon/sign_in.h"
#include "engine/account_context.h"
#include "engine/supervisor.h"
#include "fleet/fleet_handle.h"
#include "ipc/pending_question.h"
#include "ipc/state_document.h"
#include "model/alert.h"
#include "model/capability.h"
#include "model/signed_in_user.h"
#include "terminal/terminal_admin.h"
#include "ui-core/preferences.h"
#include "ui-core/release_profile.h"

#include <optional>
#include <string>
#include <tuple>
#include <vector>

namespace pelisto::daemon {

// All that the state document is made of: what stands while the daemon runs, and a reader of each thing that
// changes, from whoever knows it. What this installation doesn't have is a reader of `constant()`.
//
// To show something more, add its reader here and to `readers()`, and use it in state_document().
struct Facts {
    ui_core::ReleaseProfile profile{};
    std::optional<model::CapabilitySet> capabilities;  // of this device; none without a configuration
    bool has_privacy_policy = false;
    bool has_terminals = false;

    async::WatchReader<ui_core::Preferences> preferences;
    async::WatchReader<bool> alerts_shown;
    async::WatchReader<engine::FeatureSupervisor::Health> features;  // of the daemon
    async::WatchReader<SignIn::Status> sign_in;
    async::WatchReader<OfflineAccount::Restoring> restoring;  // whoever was signed in before
    async::WatchReader<std::optional<model::SignedInUser>> user;
    async::WatchReader<bool> offline_record;  // somebody could go on without the cloud
    async::WatchReader<std::vector<ipc::PendingQuestion>> questions;
    async::WatchReader<communication::CommunicationView> communication;

    async::WatchReader<terminal::LocalTerminals> terminals;

    async::WatchReader<fleet::FleetHealth> health;
    async::WatchReader<fleet::FleetView> fleet;
    async::WatchReader<engine::FeatureSupervisor::Health> fleet_features;
    async::WatchReader<std::optional<engine::AccountContext>> account;
    async::WatchReader<std::optional<AccountMap>> arrangement;
    async::WatchReader<std::vector<model::BatteryAlert>> alerts;

    auto readers() {
        return std::tie(preferences, alerts_shown, features, sign_in, restoring, user, offline_record,
                        questions, communication, terminals, health, fleet, fleet_features, account,
                        arrangement, alerts);
    }
};

template <class T>
async::WatchReader<T> constant(T value = T()) {
    return async::Watch<T>(std::move(value)).subscribe();
}

// From the present values of all facts.
ipc::StateDocument state_document(const Facts& facts);

// Publishes the document anew whenever a fact has changed it, and looks every 2 seconds in any case, since
// time changes it too. Never ends by itself.
async::Task<> keep_state_document(Facts facts, async::Watch<ipc::StateDocument>& document);

}  // namespace pelisto::daemon
