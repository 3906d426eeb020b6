#pragma once

#include "communication/peers.h"
#include "model/election.h"

#include <optional>

#include <pelisto/v1/phone.pb.h>

namespace pelisto::communication {

// Where the person is: which device they last touched, as the devices tell each other. So each of them knows
// by itself whether it is the one to ring.
class Presence {
public:
    explicit Presence(Peers& peers) : peers_(peers) {}

    // How the person uses this device. Peers hear of it at most every ten seconds: gives the time from which
    // on it should be told again, if it was too early.
    std::optional<async::Instant> update(const std::optional<model::PresenceReport>& report);

    engine::EngineResult<void> receive(const Link& link, const v1::Presence& presence);
    void greet(const Link& link) const;
    void forget(const model::DeviceId& peer) { reports_.erase(peer); }

    // Whether this device draws attention to what has come from another one, and takes the capability.
    bool is_winner(model::KnownCapability capability, const model::DeviceId& origin) const;
    // Whether a code that has come from there is shown here.
    bool is_active(const model::DeviceId& origin) const;

    const model::PresenceReports& reports() const { return reports_; }

private:
    Peers& peers_;
    model::PresenceReports reports_;
    std::optional<async::Instant> told_at_;
};

}  // namespace pelisto::communication
