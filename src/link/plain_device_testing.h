#pragma once

#include "link/active_link.h"
#include "link/feature_subscription.h"
#include "link/handshake.h"
#include "link/link_session.h"
#include "link/trusted_fleet.h"
#include "quic/endpoint.h"

#include <map>
#include <memory>
#include <optional>
#include <vector>

namespace pelisto::link::testing {

// A device that others have built. It does what devices owe each other, and nothing that only ours do
// besides: it connects when it is woken, and takes no knock for a reason to; it ends a link that nobody has
// used for two minutes, and a connection after 30 seconds of silence.
class PlainDevice final : public LinkSession {
public:
    PlainDevice(LocalIdentity local, const Ed25519Seed& key, quic::Network network);
    ~PlainDevice() override { token_.cancel(); }

    std::string endpoint_key() const override { return NodeId(endpoint_.key()).text(); }
    std::shared_ptr<PeerLink> connected(const model::DeviceId& peer) const override;
    async::Task<LinkResult<std::shared_ptr<PeerLink>>> ensure_connected(model::DeviceId peer,
                                                                        bool wake) override;
    async::Task<LinkResult<std::shared_ptr<PeerLink>>> wait_for(model::DeviceId peer) override;
    void want(const model::DeviceId&) override {}
    async::Task<LinkResult<std::shared_ptr<PeerLink>>> on_wake(model::DeviceId peer) override;
    LinkResult<FeatureSubscription> claim_feature(LinkFeature feature, bool streams) override;
    async::Task<LinkResult<void>> replace_fleet(std::vector<model::DeviceRecord> devices) override;
    std::shared_ptr<const void> refuse(const model::DeviceId&) override { return nullptr; }
    async::Task<> shutdown() override { return endpoint_.shut_down(0, ""); }

private:
    using Link = std::shared_ptr<ActiveLink>;
    async::Task<> listen();
    async::Task<> attach(std::shared_ptr<quic::Connection> connection, LinkRole role);
    async::Task<LinkResult<Link>> introduce(std::shared_ptr<quic::Connection> connection,
                                            ControlStream& control, LinkRole role);

    const LocalIdentity local_;
    const async::CancelToken token_;
    Fleet fleet_;
    std::map<model::DeviceId, Link> links_;
    std::map<LinkFeature, async::Sender<FeatureLink>> claims_;
    async::WaitList came_;
    quic::Endpoint endpoint_;
    async::TaskSet<> running_;
    async::Running<void> listening_;
};

}  // namespace pelisto::link::testing
