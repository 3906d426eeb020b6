#pragma once

#include "async/watch.h"
#include "communication/jobs.h"
#include "engine/account_context.h"
#include "link/link_reach.h"
#include "model/device.h"

#include <chrono>
#include <initializer_list>
#include <map>
#include <memory>
#include <optional>
#include <vector>

namespace pelisto::communication {

using Link = std::shared_ptr<link::PeerLink>;

// The devices of the account, as a session sees them: what each may say and hear, the link on which it has
// greeted us, and how to tell it something. A device that comes back has a new link. What still comes from
// the old one, or was meant for it, no longer counts.
class Peers {
public:
    // A link takes less to see that its peer is gone. What was sent on it meanwhile is lost.
    static constexpr Duration kUnnoticed = std::chrono::minutes(1);

    using Capabilities = std::initializer_list<model::KnownCapability>;

    Peers(engine::AccountContext account, async::Watch<std::optional<engine::EngineError>>& failure,
          Jobs& jobs);

    const model::DeviceRecord& self() const { return account_.local; }
    const std::vector<model::DeviceRecord>& devices() const { return account_.devices.get(); }
    Timestamp now() const { return account_.repository.now(); }  // by which these were seen
    bool trusted(const model::DeviceId& device) const;
    bool has(const model::DeviceId& device, model::KnownCapability capability) const;

    // All devices but this one that have any of the capabilities.
    std::vector<model::DeviceId> others_with(Capabilities any) const;

    bool is_current(const Link& link) const;
    bool has_greeted(const Link& link) const;           // and is current
    Link open_link(const model::DeviceId& peer) const;  // on which it has greeted us, or null
    const std::map<model::DeviceId, Link>& greeted() const { return greeted_; }
    void greet(const Link& link) { greeted_[link->peer()] = link; }
    bool forget(const Link& link);  // false if there is a newer one, or none

    // In order, and never waits: whoever is slow holds up nobody else.
    void send(const Link& link, proto::Body message);

    // What the peer has asked for on this link, if it still speaks there. Ready once it is on its way.
    Jobs::Job answer(Link link, proto::Body message) const;

    // To all others that have any of the capabilities. Those that are away, as may turn out only later, are
    // woken if there is a time in which it would still be worth while.
    void broadcast(const proto::Body& message, Capabilities any, std::optional<Duration> wake = std::nullopt);

    // Has a device come, so that it greets us.
    void reach(const model::DeviceId& peer, Duration within);

    // For what ends nothing.
    void record_failure(engine::EngineError error);

private:
    static Jobs::Job deliver(Link link, proto::Body message);
    Jobs::Job connect(model::DeviceId peer);

    const engine::AccountContext account_;
    async::Watch<std::optional<engine::EngineError>>& failure_;
    Jobs& jobs_;
    std::map<model::DeviceId, Link> greeted_;
    std::map<model::DeviceId, async::Instant> awaited_;  // who is to come, and until when

    // What is worth a wake and was sent last on a link.
    struct Urgent {
        async::Instant sent;
        async::Instant until;
    };
    std::map<model::DeviceId, Urgent> urgent_;
    link::LinkReach reach_;
};

}  // namespace pelisto::communication
