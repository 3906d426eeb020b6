#pragma once

#include "async/async.h"
#include "cloud/repository.h"
#include "engine/account_context.h"
#include "engine/error.h"
#include "engine/supervisor.h"
#include "fleet/alert_policy.h"
#include "fleet/fleet_handle.h"
#include "fleet/ports.h"
#include "model/device.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace pelisto::fleet {

// What stays when accounts come and go: this device, what it has to work with, and where it tells others of
// the account that it works for.
struct Workplace {
    model::DeviceRecord device;
    FleetPorts ports;
    BatteryAlertPolicy policy;

    async::Comeback comeback{};
    engine::FeatureSupervisor supervisor{comeback};
    async::Watch<FleetView> view{};
    async::Watch<std::optional<async::Sender<Event>>> inbox{};
    std::shared_ptr<async::Watch<std::optional<Interaction>>> last_interaction =
        std::make_shared<async::Watch<std::optional<Interaction>>>();

    // Shows the fleet as it stands now. Time alone is no news: then nobody is woken.
    void show_fleet(const std::vector<model::DeviceRecord>& devices,
                    const std::vector<model::BatterySource>& batteries, const OwnState& own, Timestamp now);

    void clear();  // of the last account
};

// Whether the account has put this device out of its fleet.
bool is_revoked(const std::vector<model::DeviceRecord>& devices, const model::DeviceId& id);

struct AccountToServe {
    std::string account;
    cloud::FirestoreFleetRepository repository;
    bool offline = false;  // nobody is signed in: only what is known is shown
};

// Works for one account until `changed` is ready, which is a success, or until it can't go on. `running` is
// called once the account is there.
async::Task<engine::EngineResult<void>> serve_account(Workplace& workplace, AccountToServe account,
                                                      async::Task<>& changed, std::function<void()> running);

// Takes over a device list of the cloud: tells the links, remembers the list and shows it. Does nothing for
// one that is shown already, unless it is forced. Fails with LocalIdentityRevoked where it puts this device
// out.
async::Task<engine::EngineResult<void>> apply_cloud_inventory(
    const Workplace& workplace, const engine::AccountContext& account,
    async::Watch<std::vector<model::DeviceRecord>>& shown, std::vector<model::DeviceRecord> devices,
    bool force);

}  // namespace pelisto::fleet
