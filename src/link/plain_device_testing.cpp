/*
 * Plays the other end of a link with as little as that takes. Connections come in through listen
 * or are dialled by ensure_connected, and both ways lead through attach to introduce, which checks
 * the peer, exchanges greetings and puts the link into links_. There the link is also offered to
 * the claims, and those in wait_for are woken. Until replace_fleet has been called the fleet is
 * empty, and no peer gets in.
 */
#include "link/plain_device_testing.h"

#include "async/async.h"
#include "link/link_policy.h"

namespace pelisto::link::testing {
namespace {

using namespace std::chrono_literals;
using async::Task;

using Answer = LinkResult<std::shared_ptr<PeerLink>>;

constexpr Duration kEnsureLimit = 20s;
constexpr Duration kPatience = 30s;

}  // namespace

// The class declares listening_ last, so that everything listen uses exists when it starts.
PlainDevice::PlainDevice(LocalIdentity local, const Ed25519Seed& key, quic::Network network)
    : local_(std::move(local)),
      endpoint_(key, std::move(network), "pelisto/1", kPatience),
      listening_(async::start(listen())) {}

Task<LinkResult<void>> PlainDevice::replace_fleet(std::vector<model::DeviceRecord> devices) {
    std::vector<OfflinePeer> peers;
    for (const model::DeviceRecord& device : devices) {
        if (auto peer = OfflinePeer::from(device)) peers.push_back(*std::move(peer));
    }
    // Fleet::make fails if a device is listed twice, so the list has to name each one once.
    fleet_ = Fleet::make(std::move(peers)).value();
    co_return LinkResult<void>();
}

// ---- Getting a link ----

std::shared_ptr<PeerLink> PlainDevice::connected(const model::DeviceId& peer) const {
    const auto link = links_.find(peer);
    // An ended link stays in links_ until another one to the same device replaces it, so finding
    // it isn't enough.
    return link != links_.end() && link->second->is_open() ? link->second : nullptr;
}

Task<Answer> PlainDevice::ensure_connected(model::DeviceId peer, bool /*wake*/) {
    const async::Instant end = async::MonoClock::now() + kEnsureLimit;
    for (std::uint32_t failures = 1; async::MonoClock::now() < end && !connected(peer); ++failures) {
        const OfflinePeer* known = fleet_.peer(peer);
        // Of two devices the one with the lower id dials: 1 dials 2, while 2 just looks again
        // after each delay until the link has come in.
        if (known && local_.device_id < peer) {
            // The dial gets what is left of the 20 seconds: 5 if 15 have passed.
            auto dialled = co_await async::with_timeout(end - async::MonoClock::now(),
                                                        endpoint_.dial(known->node_id.key(), {}));
            if (dialled && *dialled) co_await attach(**std::move(dialled), LinkRole::Dialler);
        }
        if (!connected(peer)) co_await async::sleep(LinkPolicy::dial_retry_delay(failures));
    }
    // Asked once more, as a link may have come during the last dial or sleep.
    if (auto link = connected(peer)) co_return link;
    co_return std::unexpected(LinkError(LinkError::TimedOut));
}

Task<Answer> PlainDevice::on_wake(model::DeviceId peer) {
    return ensure_connected(peer, false);
}

Task<Answer> PlainDevice::wait_for(model::DeviceId peer) {
    // Every new link wakes all who wait, whoever its peer is, so each asks again for its own.
    co_return co_await async::Until(
        came_, [this, peer] { return connected(peer) != nullptr; }, [this, peer] { return connected(peer); });
}

// ---- Making one of a connection ----

Task<> PlainDevice::listen() {
    // Each connection gets a task of its own, so that a slow peer doesn't keep the next one
    // waiting. A null connection ends the loop.
    while (auto connection = co_await endpoint_.accept())
        running_.spawn(attach(std::move(connection), LinkRole::Acceptor));
}

Task<> PlainDevice::attach(std::shared_ptr<quic::Connection> connection, LinkRole role) {
    auto control = co_await async::with_timeout(kEnsureLimit, open_control(connection, role));
    if (control && *control) {
        const auto link = co_await introduce(connection, **control, role);
        if (link) co_return;
        // The goodbye has to go out before the connection is closed, or the peer wouldn't learn
        // the reason. Not every error has one.
        if (const auto reason = goodbye_for(link.error())) co_await (*control)->writer.goodbye(*reason);
    }
    connection->close(0, "");
}

Task<LinkResult<PlainDevice::Link>> PlainDevice::introduce(std::shared_ptr<quic::Connection> connection,
                                                           ControlStream& control, LinkRole role) {
    const OfflinePeer* known = fleet_.trusted(connection->peer());
    if (!known) co_return std::unexpected(LinkError(LinkError::Revoked));
    const model::DeviceId peer = known->device_id;
    // The left side says whether we should dial. If we are 1 and the peer is 2, a connection that
    // 2 has dialled is turned away here.
    if ((local_.device_id < peer) != (role == LinkRole::Dialler))
        co_return std::unexpected(LinkError(LinkError::Closed));
    connection->admit();
    auto greeting = co_await greet(control, local_, peer, role);
    if (!greeting) co_return failure(greeting);
    // Another connection to this peer may have become a link while the greetings were under way.
    // The first one stays.
    if (connected(peer)) co_return std::unexpected(LinkError(LinkError::Closed));
    const auto link = links_[peer] = std::make_shared<ActiveLink>(
        peer, connection, control.writer, LinkRouter(std::move(greeting->hello), local_.capabilities),
        token_.child());
    // The routes are claimed before run begins to read, since a router drops messages that nobody
    // has claimed. The router is new and claims_ holds a feature once, so no claim meets another.
    for (auto& [feature, claim] : claims_) {
        FeatureLink offered{link, *link->claim(feature, true)};
        claim.try_send(offered);
    }
    // Both callbacks do nothing: addresses aren't remembered, and an ended link isn't taken out of
    // links_.
    running_.spawn(ActiveLink::run(
        link, std::move(control.reader),
        [](platform::SocketAddress) -> Task<LinkResult<void>> { co_return LinkResult<void>(); }, [] {}));
    came_.wake_all();
    co_return link;
}

LinkResult<FeatureSubscription> PlainDevice::claim_feature(LinkFeature feature, bool /*streams*/) {
    auto [sender, receiver] = async::queue<FeatureLink>(FeatureSubscription::kMostUnread);
    // From here introduce takes the sender for each link it makes. Claiming a feature again
    // replaces the earlier sender.
    claims_.insert_or_assign(feature, std::move(sender));
    return FeatureSubscription(std::move(receiver), {});
}

}  // namespace pelisto::link::testing
