#pragma once

#include "async/watch.h"
#include "engine/account_feature.h"
#include "model/alert.h"

#include <memory>
#include <optional>
#include <vector>

// What the daemon itself has run for an account: features that publish what they learn, and take it back when
// they end. The watches have to outlive the fleet engine.
namespace pelisto::daemon {

class DesktopConsent;

// Whom the daemon acts for. With the account go the questions that its devices have asked.
engine::AccountFeature publish_account(async::Watch<std::optional<engine::AccountContext>>& account,
                                       std::shared_ptr<DesktopConsent> consent);

engine::AccountFeature publish_battery_alerts(async::Watch<std::vector<model::BatteryAlert>>& alerts);

}  // namespace pelisto::daemon
