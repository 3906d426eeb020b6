/*
 * Keeps the fleet's health in step with two watches: who is signed in, and whose account it was
 * last. run() works out the state anew after each change, and set_health() publishes it.
 */
#include "engine/fleet_engine.h"

#include "base/log.h"

#include <array>
#include <string_view>

namespace pelisto::engine {
namespace {

constexpr std::string_view kTarget = "pelisto_engine::fleet";
// Indexed by FleetHealth::State, so the order must match and a new state needs its label here.
constexpr std::array<std::string_view, 5> kLabels{"stopped", "signed_out", "connecting", "running", "failed"};

}  // namespace

FleetEngine::FleetEngine(std::shared_ptr<const cloud::AuthSession> session,
                         const async::WatchReader<std::optional<std::string>>& offline_account)
    : session_(std::move(session)),
      offline_account_(offline_account) {}

void FleetEngine::set_health(FleetHealth health) {
    const FleetHealth::State state = health.state;
    // Logs only real changes; the loop below often sets the same state again.
    if (health_.set_if_changed(std::move(health))) {
        log::info(kTarget, "Fleet state changed", {{"state", kLabels[state]}});
    }
}

async::Task<EngineResult<void>> FleetEngine::run() {
    // Runs on every way out, also when the task is stopped while it waits.
    struct Reset {
        ~Reset() { engine.set_health({.state = FleetHealth::Stopped}); }
        FleetEngine& engine;
    } const reset{*this};

    auto user = session_->user();
    bool may_go_offline = true;
    for (;;) {
        // Marking the value as seen makes changed() below wait for a later one.
        const bool signed_in = user.get_and_mark().has_value();
        const bool was_signed_in = offline_account_.get_and_mark().has_value();
        set_health({.state = signed_in || was_signed_in ? FleetHealth::Connecting : FleetHealth::SignedOut});
        const auto event = co_await async::select_fair(
            user.changed(), async::when(may_go_offline, offline_account_.changed()));
        if (event.index() == 1) {
            // False once the offline watch is gone. It is then left out of the select, while
            // sign-ins are still followed.
            may_go_offline = std::get<1>(event);
        } else if (!std::get<0>(event)) {
            co_return {};
        }
    }
}

}  // namespace pelisto::engine
