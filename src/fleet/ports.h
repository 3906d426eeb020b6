#pragma once

#include "engine/account_feature.h"
#include "fleet/commands.h"
#include "fleet/inventory_cache.h"
#include "fleet/publications.h"
#include "fleet/push_token.h"
#include "fleet/readings.h"
#include "link/link_session.h"

#include <optional>
#include <vector>

namespace pelisto::fleet {

// What the machine and the daemon lend to the fleet engine. Each of the functions may be empty: this device
// then does without.
struct FleetPorts {
    std::vector<engine::AccountFeature> features{};
    link::OpenLinks links{};
    BatteryReader battery{};
    AccessoryReader accessories{};
    AlertPresenter alerts{};
    RingAction ring{};
    PushTokenSource push_token{};
    std::optional<InventoryCache> inventory{};  // where the devices of accounts are remembered
};

}  // namespace pelisto::fleet
