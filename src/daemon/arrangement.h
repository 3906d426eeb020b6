#pragma once

#include "async/watch.h"
#include "cloud/arrangement_cache.h"
#include "cloud/arrangement_store.h"
#include "engine/account_feature.h"
#include "model/ids.h"
#include "ui-core/fleet_snapshot.h"

#include <memory>
#include <optional>
#include <string>

namespace pelisto::daemon {

// The arrangement of an account's devices, for as long as the account is there.
struct AccountMap {
    // Of another account, it is as good as none.
    bool belongs_to(const engine::AccountContext& account) const {
        return user_id == account.account && device_id == account.local.id;
    }

    std::string user_id;
    model::DeviceId device_id;
    cloud::ArrangementView view;
    std::shared_ptr<cloud::ArrangementStore> store;  // where it is edited
};

// Puts it into what is shown of the fleet.
void project(const cloud::ArrangementView& view, ui_core::FleetSnapshot& fleet);

// Publishes the arrangement and its changes, and keeps it in step with the cloud. Make one cache for all
// accounts.
engine::AccountFeature publish_arrangement(async::Watch<std::optional<AccountMap>>& map,
                                           cloud::FileCache cache);

}  // namespace pelisto::daemon
