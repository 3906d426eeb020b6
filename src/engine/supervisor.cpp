/*
 * Runs a feature in a loop of attempts and publishes its state in a map that copies of the
 * supervisor share. supervise() makes the coroutine run(), which sets Running, awaits the
 * factory's task and sorts the outcome: success ends the loop, a permanent error leaves a Stopped
 * entry, and another error sets Restarting and waits out a pause. An exception is first made into
 * an EngineError by fault() and then treated like the others.
 */
#include "engine/supervisor.h"

#include "async/select.h"
#include "base/log.h"

#include <chrono>
#include <limits>
#include <utility>

namespace pelisto::engine {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view kTarget = "pelisto_engine::supervisor";
constexpr Duration kFirstDelay = 1s;
constexpr Duration kLongestDelay = 300s;
constexpr Duration kLongestWhileAway = 30s;  // perhaps nobody else asks whether it is there again
constexpr Duration kGoodRun = 60s;           // after which a failure counts as the first one

using Health = FeatureSupervisor::Health;

// A feature leaves the map with its supervision, however that ends, unless it was stopped.
class RunningFeature {
public:
    RunningFeature(std::shared_ptr<async::Watch<Health>> health, std::string name)
        : health_(std::move(health)),
          name_(std::move(name)) {}
    RunningFeature(const RunningFeature&) = delete;
    RunningFeature& operator=(const RunningFeature&) = delete;
    // Also runs when the suspended coroutine is destroyed. If clear() has emptied the map
    // meanwhile, erase() finds nothing and no new value is set.
    ~RunningFeature() {
        if (!armed_) return;
        Health remaining = health_->get();
        if (remaining.erase(name_) > 0) health_->set(std::move(remaining));
    }

    void keep() { armed_ = false; }

private:
    std::shared_ptr<async::Watch<Health>> health_;
    std::string name_;
    bool armed_ = true;
};

// Temporary lets run() try again; LocalSetup is permanent and ends in Stopped.
EngineError fault(AfterFault after_fault) {
    if (after_fault == AfterFault::Retry) return EngineError::Temporary("feature panicked");
    return EngineError::LocalSetup("feature panicked");
}

// So that a fault in the factory is one of the attempt.
async::Task<EngineResult<void>> attempt(const FeatureSupervisor::Factory& factory) {
    // A factory that is no coroutine can throw before there is a task. Here that happens inside
    // guarded().
    co_return co_await factory();
}

async::Task<> run(FeatureSupervisor supervisor, async::Comeback comeback,
                  std::shared_ptr<async::Watch<Health>> health, std::string name,
                  FeatureSupervisor::Factory factory, AfterFault after_fault) {
    RunningFeature running(std::move(health), name);
    std::uint64_t restarts = 0;
    async::Pauses pauses(std::move(comeback), kFirstDelay, kLongestDelay);
    Duration last_delay{};
    for (;;) {
        supervisor.set(name, {.state = FeatureState::Running, .restarts = restarts});
        const async::Instant start = async::MonoClock::now();
        const auto outcome = co_await async::guarded(attempt(factory));
        if (outcome.value && *outcome.value) co_return;
        if (outcome.error) {
            log::error(kTarget, "Feature panicked", {{"feature", name}, {"error", outcome.error_text()}});
        }
        const EngineError error = outcome.value ? outcome.value->error() : fault(after_fault);

        if (error.is_permanent()) {
            log::warn(kTarget, "Feature stopped", {{"feature", name}, {"restarts", restarts}});
            supervisor.set(name, {.state = FeatureState::Stopped, .error = error, .restarts = restarts});
            running.keep();
            co_return;
        }

        // Comes before begin(), so that the pause after a run of 60 s is 1 s again. The count of
        // restarts goes on.
        if (async::MonoClock::now() - start >= kGoodRun) pauses.reset();
        // Stays at the maximum instead of wrapping round to zero.
        if (restarts < std::numeric_limits<std::uint64_t>::max()) ++restarts;
        const bool is_away = error == EngineError(cloud::CloudFailure::NetworkUnavailable) ||
                             error == EngineError(kKeyringClosed) ||
                             std::holds_alternative<EngineError::Link>(error.cause);
        const Duration delay = pauses.begin(is_away ? kLongestWhileAway : kLongestDelay);
        // A machine can be without its cloud for weeks, and the log is kept.
        const bool is_news = !is_away || delay != std::exchange(last_delay, delay);
        const auto tell = is_news ? log::warn : log::debug;
        tell(kTarget, "Feature retry scheduled",
             {{"feature", name}, {"restarts", restarts}, {"retry_ms", delay / 1ms}});
        supervisor.set(
            name,
            {.state = FeatureState::Restarting, .error = error, .restarts = restarts, .retry_in = delay});
        co_await pauses.over();
    }
}

}  // namespace

void FeatureSupervisor::set(const std::string& name, FeatureHealth health) {
    // The map is copied, changed and set whole with no suspension between, so that tasks on one
    // loop don't undo each other's entries.
    Health next = health_->get();
    next.insert_or_assign(name, std::move(health));
    health_->set(std::move(next));
}

// A feature that still runs comes back into the map with its next set().
void FeatureSupervisor::clear() {
    health_->set({});
}

async::Task<> FeatureSupervisor::supervise(std::string name, Factory factory, AfterFault after_fault) const {
    // run() takes its arguments by value, a copy of this supervisor too, so the task doesn't
    // depend on this object's life.
    return run(*this, comeback_, health_, std::move(name), std::move(factory), after_fault);
}

}  // namespace pelisto::engine
