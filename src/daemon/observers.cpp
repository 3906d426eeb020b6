/*
 * Builds the whole state document in a loop and publishes it where it differs from the last one.
 * Each round makes the document first and only then waits for the timer or for one of seven
 * watched sources, so the first document goes out before anything has changed.
 */
#include "daemon/observers.h"

#include "daemon/consent.h"
#include "daemon/state_document.h"

#include <chrono>

namespace pelisto::daemon {
namespace {

// A new value. Nothing more from a source that is gone.
template <class T>
auto change(async::WatchReader<T>& source) {
    return async::when(!source.closed(), source.changed());
}

template <class T>
async::WatchReader<T> closed_source() {
    // The watch dies with this expression, so its reader is closed from the start and change()
    // waits for nothing from it.
    return async::Watch<T>().subscribe();
}

}  // namespace

async::Task<> Observers::run(std::shared_ptr<const Controller> controller,
                             async::Watch<json::Value>& document) {
    const Controller::Parts& parts = controller->parts();
    auto signing_in = sign_in ? *sign_in : closed_source<SignIn::Status>();
    auto refresh = parts.refresh->subscribe();
    auto consent = parts.consent->changes();
    auto account = parts.account;
    auto fleet = parts.fleet ? parts.fleet->health : closed_source<engine::FleetHealth>();
    auto fleet_features =
        parts.fleet ? parts.fleet->features : closed_source<engine::FeatureSupervisor::Health>();
    async::Interval tick(std::chrono::seconds(2));
    for (;;) {
        document.set_if_changed(state_document(*this, *controller));
        co_await async::select_fair(tick.tick(), change(features), change(signing_in), change(refresh),
                                    change(consent), change(account), change(fleet), change(fleet_features));
    }
}

}  // namespace pelisto::daemon
