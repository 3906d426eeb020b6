#pragma once

#include "base/time.h"
#include "model/ids.h"
#include "ui-core/edge_crossing.h"
#include "ui-core/fleet.h"
#include "ui-core/fleet_snapshot.h"
#include "ui-core/host_snapshot.h"
#include "ui-core/release_profile.h"

#include <optional>
#include <set>

namespace pelisto::ui_core {

// The fleet and the host at one moment, as views are drawn from them and intents judged by them. Borrows all
// that it is made from. What takes a walk over the fleet is made when it is first asked for.
class Situation {
public:
    Situation(ReleaseProfile profile, const FleetSnapshot& snapshot, const HostSnapshot& host,
              const model::DeviceId& local, Timestamp now);
    Situation(const Situation&) = delete;
    Situation& operator=(const Situation&) = delete;

    const FleetSnapshot& snapshot() const { return snapshot_; }
    const HostSnapshot& host() const {
        return restricted_ ? *restricted_ : host_;
    }  // what the release offers
    const model::DeviceId& local() const { return local_; }
    Timestamp now() const { return now_; }

    const Fleet& fleet();

    // One device of the fleet, or null. For that alone no index is made.
    const model::DeviceRecord* device(const model::DeviceId& id) const;

    // The devices that can be reached: those that are linked, and those that were seen lately.
    const std::set<model::DeviceId>& online();

    // Without devices that the fleet has no record of.
    const model::DeviceArrangement& arrangement();

    EdgeInputs edges();

    // Whether a person may change the arrangement. Not while too many changes wait to be stored.
    bool arrangement_editable() const;

private:
    const FleetSnapshot& snapshot_;
    const HostSnapshot& host_;
    const model::DeviceId& local_;
    Timestamp now_;
    std::optional<HostSnapshot> restricted_;
    std::optional<Fleet> fleet_;
    std::optional<std::set<model::DeviceId>> online_;
    std::optional<model::DeviceArrangement> arrangement_;
};

}  // namespace pelisto::ui_core
