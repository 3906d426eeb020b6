#pragma once

#include "async/async.h"
#include "cloud/cloud_services.h"
#include "engine/error.h"
#include "fleet/account_session.h"
#include "fleet/fleet_handle.h"
#include "fleet/ports.h"
#include "model/device.h"

#include <memory>
#include <optional>
#include <string>

namespace pelisto::fleet {

// Works for the account that this device is signed in to, one at a time: registers the device, keeps its
// record and its batteries current in the cloud, follows the other devices, and runs the features of the
// account. Somebody who was signed in and can't be asked, since the network is away, has an account too; it
// shows what was last known.
class FleetEngine {
public:
    // Fails where the device offers what nothing is there for. `offline_account` tells who was signed in,
    // while nobody can be asked.
    static engine::EngineResult<std::unique_ptr<FleetEngine>> make(
        cloud::CloudServices services, model::DeviceRecord device, FleetPorts ports,
        BatteryAlertPolicy policy, const async::WatchReader<std::optional<std::string>>& offline_account);

    FleetHandle handle() const;

    // Ends well when it is told to stop, after the other devices have heard of it, or once nobody can sign in
    // any more.
    async::Task<engine::EngineResult<void>> run(async::CancelToken stop);

private:
    struct Reset;

    FleetEngine(cloud::CloudServices services, model::DeviceRecord device, FleetPorts ports,
                BatteryAlertPolicy policy,
                const async::WatchReader<std::optional<std::string>>& offline_account);

    void set_health(FleetHealth health);
    async::Task<> show_signed_out();

    async::Task<> run_user(std::string account, async::CancelToken stop);
    async::Task<engine::EngineResult<void>> run_offline(std::string account, async::CancelToken stop);
    async::Task<engine::EngineResult<void>> run_session(
        std::string account, cloud::CloudResult<cloud::FirestoreFleetRepository> repository, bool offline,
        async::Task<>& changed);

    const cloud::CloudServices services_;
    async::WatchReader<std::optional<std::string>> offline_account_;
    async::Watch<FleetHealth> health_;
    Workplace workplace_;
};

}  // namespace pelisto::fleet
