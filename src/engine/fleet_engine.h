#pragma once

#include "async/async.h"
#include "cloud/auth_session.h"
#include "engine/error.h"
#include "engine/supervisor.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

namespace pelisto::engine {

struct FleetHealth {
    enum State : std::uint8_t {
        Stopped,
        SignedOut,
        Connecting,
        Running,
        Failed  // and will try again
    };
    State state = Stopped;
    std::optional<EngineError> error;  // of Failed

    bool operator==(const FleetHealth&) const = default;
};

// How others follow the fleet engine.
struct FleetHandle {
    async::WatchReader<FleetHealth> health;
    async::WatchReader<FeatureSupervisor::Health> features;  // those that it runs for the account
};

// Follows who is signed in or, while nobody could be asked, who was. It does not reach the fleet yet, so with
// an account it stays Connecting.
class FleetEngine {
public:
    FleetEngine(std::shared_ptr<const cloud::AuthSession> session,
                const async::WatchReader<std::optional<std::string>>& offline_account);

    FleetHandle handle() const { return {health_.subscribe(), features_.health()}; }

    // Ends well once nobody can sign in any more.
    async::Task<EngineResult<void>> run();

private:
    void set_health(FleetHealth health);

    std::shared_ptr<const cloud::AuthSession> session_;
    async::WatchReader<std::optional<std::string>> offline_account_;
    FeatureSupervisor features_;
    async::Watch<FleetHealth> health_;
};

}  // namespace pelisto::engine
