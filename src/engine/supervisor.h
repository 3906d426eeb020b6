#pragma once

#include "async/pause.h"
#include "async/task.h"
#include "async/watch.h"
#include "base/time.h"
#include "engine/error.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

namespace pelisto::engine {

enum class FeatureState : std::uint8_t { Running, Restarting, Stopped };

struct FeatureHealth {
    FeatureState state = FeatureState::Running;
    std::optional<EngineError> error;  // what the restart or the stop is for
    std::uint64_t restarts = 0;        // since the feature was first started
    std::optional<Duration> retry_in;  // while it waits for the next attempt

    bool operator==(const FeatureHealth&) const = default;
};

// What becomes of a feature that threw: a fault of ours, which may well come again.
enum class AfterFault : std::uint8_t {
    Stop,
    Retry  // for what nobody gets far without
};

// For who needs the person's keyring, and finds it locked. They may open it at any time, for another program.
inline constexpr EngineError::Temporary kKeyringClosed("credential store unavailable");

// Keeps features alive, and tells how they are. A failure that may pass starts a feature again: after a
// second, then after twice as long each time, up to five minutes, or half a minute where the cloud or another
// device is away or the keyring is closed. It starts at once when something has come back. One that won't
// pass ends the feature. Whatever a feature throws is caught here and nowhere else. Copies are the same
// supervisor.
class FeatureSupervisor {
public:
    explicit FeatureSupervisor(async::Comeback comeback = {}) : comeback_(std::move(comeback)) {}

    using Health = std::map<std::string, FeatureHealth>;  // by the features' names

    // Those that run, wait for their next attempt or were stopped; not those that have ended well.
    async::WatchReader<Health> health() const { return health_->subscribe(); }
    void set(const std::string& name, FeatureHealth health);
    void clear();

    // Makes one attempt of a feature; called anew for each, so that it gives away only copies.
    using Factory = std::function<async::Task<EngineResult<void>>()>;

    // Runs until the feature has ended well or for good. Dropping it ends the feature, which then is
    // forgotten.
    async::Task<> supervise(std::string name, Factory factory,
                            AfterFault after_fault = AfterFault::Stop) const;

private:
    async::Comeback comeback_;
    std::shared_ptr<async::Watch<Health>> health_ = std::make_shared<async::Watch<Health>>();
};

}  // namespace pelisto::engine
