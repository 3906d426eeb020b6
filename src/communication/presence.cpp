/*
 * Keeps the latest report of use for this device and for peers that have sent one, in one map by
 * device id, and holds elections over it. This device's own state enters through update, which
 * stores it and broadcasts it; receive stores what a peer says, and greet gives a newly greeted
 * peer the stored report of this device. is_winner and is_active ask the election about that same
 * map, so a stored report counts from the next question on.
 */
#include "communication/presence.h"

#include <chrono>

namespace pelisto::communication {

using engine::EngineResult;
using model::PresenceReport;

namespace {

constexpr Duration kPause = std::chrono::seconds(10);

bool is_date(std::uint64_t unix_ms) {
    return unix_ms <= static_cast<std::uint64_t>(Timestamp::latest().unix_milliseconds());
}

v1::Presence message_of(const PresenceReport& report) {
    v1::Presence message;
    message.set_last_interaction_ms(report.last_interaction_ms);
    message.set_screen_on(report.screen_on);
    message.set_do_not_disturb(report.do_not_disturb);
    return message;
}

}  // namespace

std::optional<async::Instant> Presence::update(const std::optional<PresenceReport>& report) {
    const model::DeviceRecord& self = peers_.self();
    if (!self.has("presence.live")) return std::nullopt;
    if (!report) {
        // Peers aren't told of this, and told_at_ stays, so a report that comes back within the
        // pause still has to wait.
        reports_.erase(self.id);
        return std::nullopt;
    }
    const auto known = reports_.find(self.id);
    if (known != reports_.end() && known->second == *report) return std::nullopt;
    const async::Instant now = async::MonoClock::now();
    // Comes after the comparison, so that an unchanged report asks for no second try. Told at 100
    // s, a change at 104 s gives back 110 s and is neither stored nor sent until update is called
    // again.
    if (told_at_ && now < *told_at_ + kPause) return *told_at_ + kPause;
    if (!is_date(report->last_interaction_ms)) {
        peers_.record_failure(kInvalid);
        return std::nullopt;
    }
    // The pause starts after the tests, so a refused report delays nothing.
    told_at_ = now;
    reports_[self.id] = *report;
    peers_.broadcast(message_of(*report), {"presence.live"});
    return std::nullopt;
}

EngineResult<void> Presence::receive(const Link& link, const v1::Presence& presence) {
    if (!is_date(presence.last_interaction_ms())) return refuse(kInvalid);
    reports_[link->peer()] = {.last_interaction_ms = presence.last_interaction_ms(),
                              .do_not_disturb = presence.do_not_disturb(),
                              .screen_on = presence.screen_on()};
    return {};
}

void Presence::greet(const Link& link) const {
    const auto own = reports_.find(peers_.self().id);
    if (own != reports_.end() && peers_.has(link->peer(), "presence.live"))
        peers_.send(link, message_of(own->second));
}

bool Presence::is_winner(model::KnownCapability capability, const model::DeviceId& origin) const {
    return model::LiveAlertElection(reports_).winner(peers_.devices(), peers_.now(), capability, origin) ==
           peers_.self().id;
}

bool Presence::is_active(const model::DeviceId& origin) const {
    return model::LiveAlertElection(reports_).active_device(peers_.devices(), peers_.now(), origin) ==
           peers_.self().id;
}

}  // namespace pelisto::communication
