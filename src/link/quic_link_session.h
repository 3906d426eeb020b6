#pragma once

#include "async/blocking.h"
#include "async/keyed_mutex.h"
#include "link/active_link.h"
#include "link/feature_subscription.h"
#include "link/handshake.h"
#include "link/link_session.h"
#include "link/offline_peer_cache.h"
#include "link/wakes.h"
#include "quic/endpoint.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>

namespace pelisto::link {

struct SessionConfig {
    LocalIdentity local;
    quic::Address bind_addr{};                // all interfaces, and any port
    bool offline = false;                     // nobody is woken, and there is no relay
    std::optional<quic::RelayPlace> relay{};  // for devices that can't reach each other
};

// What a session stands on.
struct SessionPorts {
    std::function<async::Task<LinkResult<Ed25519Seed>>()> key;  // by which this device is known to its peers
    std::optional<OfflinePeerCache> cache{};                    // without one, nothing is remembered
    WakeSender wake{};                                          // empty without a cloud
    async::Comeback comeback{};
    std::function<platform::SystemResult<quic::Network>(const quic::Address&)> network = quic::open_network;
};

// Links over the encrypted endpoint. Of two devices the one with the lower identifier dials. The other one
// knocks: it connects as well, says nothing, and is dialled for that. Devices that others have built may dial
// only when they are woken, so one that hears a knock and doesn't dial is woken at once. Each pair has one
// link: the first one that both have greeted each other on.
class QuicLinkSession final : public LinkSession, public std::enable_shared_from_this<QuicLinkSession> {
public:
    // Knows the fleet that the cache remembers. Fails with InvalidCache where the file is not this device's.
    static async::Task<LinkResult<std::shared_ptr<QuicLinkSession>>> bind(SessionConfig config,
                                                                          SessionPorts ports);
    ~QuicLinkSession() override;

    std::string endpoint_key() const override;
    std::shared_ptr<PeerLink> connected(const model::DeviceId& peer) const override;
    async::Task<LinkResult<std::shared_ptr<PeerLink>>> ensure_connected(model::DeviceId peer,
                                                                        bool wake) override;
    async::Task<LinkResult<std::shared_ptr<PeerLink>>> wait_for(model::DeviceId peer) override;
    void want(const model::DeviceId& peer) override;
    async::Task<LinkResult<std::shared_ptr<PeerLink>>> on_wake(model::DeviceId peer) override;
    LinkResult<FeatureSubscription> claim_feature(LinkFeature feature, bool streams) override;
    async::Task<LinkResult<void>> replace_fleet(std::vector<model::DeviceRecord> devices) override;
    std::shared_ptr<const void> refuse(const model::DeviceId& peer) override;
    async::Task<> shutdown() override;

private:
    using Self = std::shared_ptr<QuicLinkSession>;
    using Link = std::shared_ptr<ActiveLink>;
    struct Registration {
        async::Sender<FeatureLink> links;
        async::CancelToken overflow;
        bool streams = false;
    };

    QuicLinkSession(SessionConfig config, SessionPorts ports, const Ed25519Seed& key, Fleet fleet,
                    quic::Network network);

    // Trust
    bool local_trusted(const Fleet& fleet) const;
    LinkResult<OfflinePeer> trusted_peer(const model::DeviceId& peer) const;
    LinkResult<model::DeviceId> authenticate(const quic::Connection& connection,
                                             const std::optional<model::DeviceId>& expected) const;
    void revoke_links();
    async::Task<LinkResult<void>> write_cache();
    async::Task<LinkResult<void>> observe_address(Ed25519PublicKey node, platform::SocketAddress address);

    // Getting a link
    static async::Task<LinkResult<std::shared_ptr<PeerLink>>> in_time(Self self,
                                                                      async::Task<LinkResult<Link>> attempt,
                                                                      Duration limit);
    static async::Task<LinkResult<std::shared_ptr<PeerLink>>> wait(Self self, model::DeviceId peer);
    async::Task<> wanted(model::DeviceId peer);
    async::Task<> pause(model::DeviceId peer, async::WatchReader<async::Unit>& back);
    static async::Task<LinkResult<std::shared_ptr<PeerLink>>> answer_wake(Self self, model::DeviceId peer);
    async::Task<LinkResult<Link>> look(model::DeviceId peer);
    async::Task<LinkResult<Link>> ensure(model::DeviceId peer, bool wake);
    async::Task<LinkResult<Link>> dial_once(model::DeviceId peer);
    async::Task<LinkResult<Link>> dial(model::DeviceId peer);
    async::Task<LinkResult<std::shared_ptr<quic::Connection>>> connect(model::DeviceId peer);
    async::Task<bool> knock(model::DeviceId peer);
    async::Task<> keep_knocking(model::DeviceId peer);
    async::Task<LinkResult<Link>> wait_incoming(model::DeviceId peer);
    async::Task<> wake_then_wait(model::DeviceId peer, bool wake, Duration delay);

    // Making one of a connection
    async::Task<> listen();
    async::Task<> attend(std::shared_ptr<quic::Connection> connection, std::shared_ptr<const void> place);
    async::Task<> dial_back(std::shared_ptr<quic::Connection> connection);
    async::Task<LinkResult<Link>> attach(std::shared_ptr<quic::Connection> connection,
                                         std::optional<model::DeviceId> expected);
    async::Task<LinkResult<Link>> introduce(std::shared_ptr<quic::Connection> connection,
                                            ControlStream& control, std::optional<model::DeviceId> expected);
    async::Task<Link> living_link(model::DeviceId peer);
    async::Task<> make_way(model::DeviceId peer);
    LinkResult<Link> verify_install(const std::shared_ptr<quic::Connection>& connection,
                                    const model::DeviceId& peer, proto::Envelope hello,
                                    const ControlWriter& writer);
    void offer(const Link& link);
    Link open_link(const model::DeviceId& peer) const;
    void forget(const ActiveLink& link);
    async::Task<> reap();

    const SessionConfig config_;
    const Ed25519Seed key_;
    const std::optional<OfflinePeerCache> cache_;
    const WakeSender wake_;
    const async::Comeback comeback_;
    const async::BlockingOrder disk_;
    const async::CancelToken token_;

    Fleet fleet_;
    bool cache_is_behind_ = false;
    std::map<model::DeviceId, Link> links_;
    async::KeyedMutex<model::DeviceId> dialling_;
    Wakes wakes_;
    std::map<LinkFeature, Registration> registrations_;
    async::Watch<async::Unit> changes_;  // of the fleet and of the links

    quic::Endpoint endpoint_;
    async::TaskSet<> serving_;  // one a link
    async::Running<void> reaping_;
    async::Running<void> listening_;
};

}  // namespace pelisto::link
