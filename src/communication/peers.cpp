#include "communication/peers.h"

#include "base/log.h"

#include <algorithm>
#include <utility>

namespace pelisto::communication {

using engine::EngineError;
using engine::EngineResult;
using model::DeviceId;
using model::DeviceRecord;

Peers::Peers(engine::AccountContext account, async::Watch<std::optional<EngineError>>& failure, Jobs& jobs)
    : account_(std::move(account)),
      failure_(failure),
      jobs_(jobs),
      reach_(account_.link, account_.comeback) {}

// ---- Who is who ----

bool Peers::trusted(const DeviceId& device) const {
    return std::ranges::any_of(
        devices(), [&](const DeviceRecord& each) { return each.id == device && !each.fields.revoked; });
}

bool Peers::has(const DeviceId& device, model::KnownCapability capability) const {
    return std::ranges::any_of(devices(), [&](const DeviceRecord& each) {
        return each.id == device && !each.fields.revoked && each.has(capability);
    });
}

std::vector<DeviceId> Peers::others_with(Capabilities any) const {
    std::vector<DeviceId> found;
    for (const DeviceRecord& device : devices()) {
        if (device.id == self().id || device.fields.revoked) continue;
        if (std::ranges::any_of(any, [&](const auto& each) { return device.has(each); }))
            found.push_back(device.id);
    }
    return found;
}

// ---- Their links ----

bool Peers::is_current(const Link& link) const {
    return account_.link->connected(link->peer()) == link;
}

bool Peers::has_greeted(const Link& link) const {
    const auto greeted = greeted_.find(link->peer());
    return greeted != greeted_.end() && greeted->second == link && is_current(link);
}

Link Peers::open_link(const DeviceId& peer) const {
    const auto greeted = greeted_.find(peer);
    return greeted != greeted_.end() && greeted->second->is_open() ? greeted->second : nullptr;
}

bool Peers::forget(const Link& link) {
    const auto greeted = greeted_.find(link->peer());
    if (greeted == greeted_.end() || greeted->second != link) return false;
    greeted_.erase(greeted);
    const auto urgent = urgent_.extract(link->peer());
    const async::Instant now = async::MonoClock::now();
    if (urgent && now - urgent.mapped().sent < kUnnoticed && trusted(link->peer()))
        reach(link->peer(), urgent.mapped().until - now);
    return true;
}

// ---- Telling them ----

Jobs::Job Peers::deliver(Link link, proto::Body message) {
    const auto sent = co_await link->send(std::move(message));
    if (!sent) co_return std::unexpected(sent.error());
    co_return EngineResult<void>();
}

// Messages wait for their link in the order in which their jobs were added.
void Peers::send(const Link& link, proto::Body message) {
    jobs_.add(deliver(link, std::move(message)));
}

Jobs::Job Peers::answer(Link link, proto::Body message) const {
    if (!is_current(link)) co_return EngineResult<void>();
    co_return co_await deliver(std::move(link), std::move(message));
}

void Peers::broadcast(const proto::Body& message, Capabilities any, std::optional<Duration> wake) {
    const async::Instant now = async::MonoClock::now();
    for (const DeviceId& peer : others_with(any)) {
        if (const Link link = open_link(peer)) {
            send(link, message);
            if (wake) urgent_.insert_or_assign(peer, Urgent{now, async::later(now, *wake)});
        } else if (wake) {
            reach(peer, *wake);
        }
    }
}

// However many things wait for a device, one job has it come.
void Peers::reach(const DeviceId& peer, Duration within) {
    const async::Instant until = async::later(async::MonoClock::now(), within);
    const auto [awaited, is_first] = awaited_.emplace(peer, until);
    if (!is_first) {
        awaited->second = std::max(awaited->second, until);
        return;
    }
    const auto started = jobs_.start(connect(peer));
    if (started) return;
    awaited_.erase(awaited);
    record_failure(started.error());
}

Jobs::Job Peers::connect(DeviceId peer) {
    for (;;) {
        const async::Instant until = awaited_.at(peer);
        const auto link = co_await reach_.request(peer, until - async::MonoClock::now());
        const bool has_more_time = async::MonoClock::now() >= until && awaited_.at(peer) > until;
        if (!link && has_more_time) continue;
        awaited_.erase(peer);
        if (!link) co_return std::unexpected(link.error());
        co_return EngineResult<void>();
    }
}

void Peers::record_failure(EngineError error) {
    log::debug("pelisto_engine::communication::runtime", "Communication operation failed",
               {{"permanent", error.is_permanent()}});
    failure_.set(std::move(error));
}

}  // namespace pelisto::communication
