#pragma once

#include "daemon/facts.h"
#include "engine/testing.h"

#include <memory>
#include <optional>
#include <vector>

namespace pelisto::daemon::testing {

// The other ends of all facts, for tests of what is made of them.
struct Sources {
    Facts facts(ui_core::ReleaseProfile profile = ui_core::ReleaseProfile::BatteryV1) const;

    // The account is there, with this device, whose battery has so many percent.
    void show_fleet(int level = 50);

    cloud::testing::TestFleet test_fleet;
    engine::testing::TestAccount test_account{test_fleet};

    async::Watch<ui_core::Preferences> preferences;
    async::Watch<bool> alerts_shown{true};
    engine::FeatureSupervisor features;
    async::Watch<SignIn::Status> sign_in{SignIn::Idle()};
    async::Watch<OfflineAccount::Restoring> restoring;
    async::Watch<std::optional<model::SignedInUser>> user;
    async::Watch<bool> offline_record;
    async::Watch<std::vector<ipc::PendingQuestion>> questions;
    async::Watch<communication::CommunicationView> communication;
    terminal::TerminalAdmin terminals;
    async::Watch<fleet::FleetHealth> health;
    async::Watch<fleet::FleetView> fleet;
    engine::FeatureSupervisor fleet_features;
    async::Watch<std::optional<engine::AccountContext>> account;
    async::Watch<std::optional<AccountMap>> arrangement;
    async::Watch<std::vector<model::BatteryAlert>> alerts;
};

}  // namespace pelisto::daemon::testing
