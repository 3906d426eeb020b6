/*
 * Gathers what views and intents need to know about one moment from a fleet snapshot and a host
 * snapshot. For a restricted release the constructor makes a reduced copy of the host, and
 * `host()` gives out that copy from then on. The index of the fleet, the reachable devices and the
 * arrangement are computed at the first request and kept, so the snapshots must not change while
 * the object is in use.
 */
#include "ui-core/situation.h"

#include <algorithm>
#include <cstdint>
#include <variant>

namespace pelisto::ui_core {

namespace {

// Inclusive: with 15 waiting changes the arrangement can still be edited, with 16 it cannot.
constexpr std::uint64_t kMostWaitingEdits = 15;

}  // namespace

Situation::Situation(ReleaseProfile profile, const FleetSnapshot& snapshot, const HostSnapshot& host,
                     const model::DeviceId& local, Timestamp now)
    : snapshot_(snapshot),
      host_(host),
      local_(local),
      now_(now) {
    // The full release needs no copy, so `restricted_` stays empty and `host()` returns the
    // borrowed snapshot.
    if (profile == ReleaseProfile::Full) return;
    restricted_ = host;
    restricted_->routes = filter_routes(profile, host.routes);
    restricted_->pages = filter_feature_pages(profile, host.pages);
    if (host.setup) restricted_->setup = filter_setup(profile, *host.setup);
    if (modules(profile).empty()) restricted_->pending_consents.clear();
}

const Fleet& Situation::fleet() {
    if (!fleet_) fleet_.emplace(snapshot_);
    return *fleet_;
}

// The pointer leads into the snapshot and is valid as long as that is. A revoked device gives
// null, just like an unknown one.
const model::DeviceRecord* Situation::device(const model::DeviceId& id) const {
    const auto found = std::ranges::find_if(snapshot_.devices, [&](const model::DeviceRecord& device) {
        return device.id == id && !device.fields.revoked;
    });
    return found == snapshot_.devices.end() ? nullptr : &*found;
}

const std::set<model::DeviceId>& Situation::online() {
    if (online_) return *online_;
    // Filled before the loop so that an empty result also counts as computed.
    online_.emplace();
    for (const model::DeviceRecord& device : snapshot_.devices) {
        const bool linked = host().hello_capabilities.contains(device.id);
        if (device.is_online(now_) || (linked && !device.fields.revoked)) online_->insert(device.id);
    }
    return *online_;
}

const model::DeviceArrangement& Situation::arrangement() {
    if (!arrangement_) arrangement_ = view_arrangement(snapshot_.arrangement, snapshot_.devices);
    return *arrangement_;
}

// May trigger all three deferred computations, which is why it is not const.
EdgeInputs Situation::edges() {
    return {
        .arrangement = arrangement(),
        .devices = fleet().devices(),
        .local = local_,
        .capabilities = host().hello_capabilities,
        .online = online(),
        .runtime = host().edge_runtime,
        .edges_enabled = host().edge_enabled.value_or(false),
    };
}

bool Situation::arrangement_editable() const {
    // A read-only arrangement is refused before the sync state is asked, however few changes are
    // waiting.
    if (snapshot_.arrangement.read_only) return false;
    const ArrangementSyncState& state = snapshot_.arrangement_state;
    if (const auto* pending = std::get_if<arrangement_sync::Pending>(&state)) {
        return pending->ops <= kMostWaitingEdits;
    }
    if (const auto* offline = std::get_if<arrangement_sync::Offline>(&state)) {
        return offline->ops <= kMostWaitingEdits;
    }
    return !std::holds_alternative<arrangement_sync::ReadOnly>(state);
}

}  // namespace pelisto::ui_core
