#pragma once

#include "async/async.h"
#include "engine/error.h"
#include "engine/supervisor.h"
#include "fleet/commands.h"
#include "fleet/fleet_view.h"
#include "model/battery.h"
#include "model/ids.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace pelisto::fleet {

struct FleetHealth {
    enum State : std::uint8_t {
        Stopped,
        SignedOut,
        Connecting,
        Running,
        Failed  // and will try again
    };
    State state = Stopped;
    std::optional<engine::EngineError> error{};  // of Failed, and of SignedOut where the device was put out

    bool operator==(const FleetHealth&) const = default;
};

// What a person changes of the fleet. Without a name, the one that the device or accessory reports is back.
namespace fleet_edit {
struct RenameDevice {
    model::DeviceId device;
    std::optional<std::string> name;
};
struct RenameAccessory {
    model::SourceId source;
    std::optional<std::string> name;
};
struct RevokeDevice {
    model::DeviceId device;
    bool keeps_batteries = false;  // the records of those that it reports
};
struct DeleteAccessory {
    model::SourceId source;
};
}  // namespace fleet_edit
using FleetEdit = std::variant<fleet_edit::RenameDevice, fleet_edit::RenameAccessory,
                               fleet_edit::RevokeDevice, fleet_edit::DeleteAccessory>;

// What the engine is asked while an account is there. Whoever asks has gone when the reply is unwanted: what
// has not been begun by then is not begun any more.
namespace event {
using Done = async::Reply<engine::EngineResult<void>>;
struct Edit {
    FleetEdit edit;
    Done done;
};
struct SyncNow {
    std::optional<std::vector<model::BatteryComponent>> reading;  // of this device's own battery
    Done done;
};
struct Ring {
    model::DeviceId device;
    bool ringing = true;
    Done done;
};
}  // namespace event
using Event = std::variant<event::Edit, event::SyncNow, event::Ring, CommandRequest>;

// When a person last used this device, and for which account.
struct Interaction {
    std::string account;
    Timestamp at;
};

// What a request gets whose time is over, as when the network swallows everything.
inline constexpr engine::EngineError::Temporary kTimedOut("fleet request timed out");

// How the rest of the daemon follows the fleet engine and asks it for something. Without an account, requests
// wait for one until their time is over.
class FleetHandle {
public:
    using Inbox = async::WatchReader<std::optional<async::Sender<Event>>>;

    async::WatchReader<FleetView> view;
    async::WatchReader<FleetHealth> health;
    async::WatchReader<engine::FeatureSupervisor::Health> features;  // those that it runs for the account
    Inbox inbox;
    std::shared_ptr<async::Watch<std::optional<Interaction>>> last_interaction;  // for whoever notices one

    // Gives the edit a minute.
    async::Task<engine::EngineResult<void>> edit(FleetEdit edit) const;
    async::Task<engine::EngineResult<void>> ring(model::DeviceId device, bool ringing, Duration limit) const;

    // Writes at once what otherwise waits for its time.
    async::Task<engine::EngineResult<void>> sync_now(
        Duration limit, std::optional<std::vector<model::BatteryComponent>> reading = {}) const;

private:
    using MakeEvent = std::function<Event(event::Done)>;
    async::Task<engine::EngineResult<void>> request(Duration limit, MakeEvent make) const;
};

}  // namespace pelisto::fleet
