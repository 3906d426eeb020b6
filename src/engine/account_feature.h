#pragma once

#include "async/task.h"
#include "base/time.h"
#include "engine/account_context.h"
#include "engine/error.h"
#include "model/device.h"
#include "model/ids.h"

#include <functional>
#include <string>
#include <variant>
#include <vector>

namespace pelisto::engine {

// Who shows battery alerts, as a feature sees it.
struct NoOpinion {
    bool operator==(const NoOpinion&) const = default;
};
struct Nobody {
    bool operator==(const Nobody&) const = default;
};
using AlertWinner = std::variant<NoOpinion, Nobody, model::DeviceId>;

// Something that works for an account for as long as it is there. The fleet engine starts it with the
// account, starts it again after a failure that may pass, and drops it when the account goes.
//
//     AccountFeature{.name = "desktop-battery-alerts",
//                    .run = [alerts](AccountContext account) { return follow_alerts(account, alerts); }}
struct AccountFeature {
    std::string name;  // as its health is shown; no two features share one
    std::function<async::Task<EngineResult<void>>(AccountContext account)> run;

    // In its place while the person has it switched off, for what peers have to know then.
    std::function<async::Task<EngineResult<void>>(AccountContext account)> run_switched_off{};

    // Few features have one. The first that has an opinion decides.
    std::function<AlertWinner(const std::vector<model::DeviceRecord>& devices, Timestamp now)>
        battery_alert_winner{};
};

}  // namespace pelisto::engine
