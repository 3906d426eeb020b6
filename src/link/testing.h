/*
 * Plays the link layer in memory, so that a test can decide when a device connects, stalls,
 * refuses or goes away, and can then look at what was asked of it. A link gets into the map in one
 * of two ways: come() stands for a device that connects by itself, and on_wake() for one that was
 * asked. Both hand out the very object that the map holds, so a test can go on changing its flags
 * while the code under test uses it. Closed links stay in the map, but connected() passes over
 * them.
 */
#pragma once

#include "async/loop.h"
#include "link/feature_subscription.h"
#include "link/link_session.h"

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include <pelisto/v1/session.pb.h>

// Links for tests, played without a network.
namespace pelisto::link::testing {

struct PlayedLink final : PeerLink {
    explicit PlayedLink(const model::DeviceId& its_peer = {}) : device(its_peer) {}

    const model::DeviceId& peer() const override { return device; }
    bool is_open() const override { return open; }
    LinkLease lease() override { return leased; }
    std::optional<model::LinkPath> path() const override { return std::nullopt; }
    async::Task<LinkResult<void>> send(proto::Body message) override {
        // A stalled send waits here until close(). By then the link is no longer open, so the
        // message isn't recorded and the caller gets Closed.
        if (stalls) co_await ended.cancelled();
        if (open) sent.push_back(std::move(message));
        co_return open ? LinkResult<void>() : std::unexpected(LinkError(LinkError::Closed));
    }
    async::Task<LinkResult<DataStream>> open_stream(std::string) override {
        co_return std::unexpected(LinkError(LinkError::Closed));
    }
    LinkResult<LinkRoute> claim(LinkFeature feature, bool streams) override {
        return router.claim(feature, streams);
    }
    async::Task<LinkError> closed() override {
        co_await ended.cancelled();
        co_return LinkError(LinkError::Closed);
    }
    void close() override {
        // This goes before the cancellation, so that a stalled send which resumes already finds
        // the link closed.
        open = false;
        router.close();
        ended.cancel();
    }

    // The link's own pointer is one of the uses, so it is taken off: with two leases out the use
    // count is 3, and this gives 2.
    long leases() const { return leased.use_count() - 1; }

    model::DeviceId device;
    bool open = true;
    bool stalls = false;  // the peer is gone, and nobody has noticed yet
    LinkLease leased = std::make_shared<int>();
    std::vector<proto::Body> sent;
    LinkRouter router{{.body = v1::Hello()}, {}};  // of what the peer sends
    async::CancelToken ended;
};

struct PlayedLinks final : LinkSession {
    std::string endpoint_key() const override { return "key"; }
    std::shared_ptr<PeerLink> connected(const model::DeviceId& peer) const override {
        const auto link = links.find(peer);
        return link != links.end() && link->second->open ? link->second : nullptr;
    }
    async::Task<LinkResult<std::shared_ptr<PeerLink>>> ensure_connected(model::DeviceId peer, bool) override {
        // An open link is reused and doesn't count as a wake.
        if (auto link = connected(peer)) co_return link;
        co_return co_await on_wake(peer);
    }
    async::Task<LinkResult<std::shared_ptr<PeerLink>>> wait_for(model::DeviceId peer) override {
        co_return co_await async::Until(
            came, [&] { return connected(peer) != nullptr; }, [&] { return connected(peer); });
    }
    void want(const model::DeviceId& peer) override { wanted.push_back(peer); }
    LinkResult<FeatureSubscription> claim_feature(LinkFeature feature, bool) override {
        auto [sender, receiver] = async::queue<FeatureLink>(FeatureSubscription::kMostUnread);
        // A second claim of the same feature takes the place of the first, whose sender is
        // dropped.
        claims.insert_or_assign(feature, std::move(sender));
        return FeatureSubscription(std::move(receiver), {});
    }
    // A device comes by itself. What its link brings goes to those who have claimed it.
    std::shared_ptr<PlayedLink> come(const model::DeviceId& peer) {
        const auto link = links[peer] = std::make_shared<PlayedLink>(peer);
        for (auto& [feature, claim] : claims) {
            // The router of a new link has no claims yet, and the map has one sender for each
            // feature, so no feature is claimed twice here.
            FeatureLink opened{link, *link->claim(feature, false)};
            claim.try_send(opened);
        }
        // The link is in the map by now, so whoever waits in wait_for() finds it when it looks
        // again.
        came.wake_all();
        return link;
    }
    async::Task<LinkResult<std::shared_ptr<PeerLink>>> on_wake(model::DeviceId peer) override {
        ++wakes;
        co_await async::sleep(takes);
        // A refused wake has been counted and has taken its time as well, and it leaves the map as
        // it was.
        if (refusal) co_return std::unexpected(*refusal);
        co_return links[peer] = std::make_shared<PlayedLink>(peer);
    }
    async::Task<LinkResult<void>> replace_fleet(std::vector<model::DeviceRecord> devices) override {
        fleet = std::move(devices);
        co_return LinkResult<void>();
    }
    std::shared_ptr<const void> refuse(const model::DeviceId& peer) override {
        // Only an open link is closed. The token is the same for all devices, so its use count
        // tells how many refusals are held, not whose they are.
        if (const auto link = connected(peer)) link->close();
        return refused;
    }
    async::Task<> shutdown() override {
        for (const auto& [peer, link] : links) link->open = false;
        is_shut_down = true;
        co_return;
    }

    std::map<model::DeviceId, std::shared_ptr<PlayedLink>> links;
    async::WaitList came;
    std::map<LinkFeature, async::Sender<FeatureLink>> claims;
    std::vector<model::DeviceRecord> fleet;
    std::vector<model::DeviceId> wanted;
    int wakes = 0;                     // how often a device asked for a link
    Duration takes{};                  // to make one
    std::optional<LinkError> refusal;  // in its place
    bool is_shut_down = false;
    std::shared_ptr<const void> refused = std::make_shared<int>();  // held by who refuses a device
};

}  // namespace pelisto::link::testing
