#pragma once

#include "async/async.h"
#include "link/control_stream.h"
#include "link/link_router.h"
#include "link/link_session.h"

#include <functional>
#include <memory>
#include <optional>

namespace pelisto::link {

// When a link was last used.
struct Activity {
    std::uint64_t leases = 0;
    async::Instant last_traffic = async::MonoClock::now();   // any message
    async::Instant last_activity = async::MonoClock::now();  // what somebody wanted to send
};

// The link that stands on a connection, once both ends have greeted each other.
class ActiveLink final : public PeerLink, public std::enable_shared_from_this<ActiveLink> {
public:
    ActiveLink(const model::DeviceId& peer, std::shared_ptr<quic::Connection> connection,
               ControlWriter writer, LinkRouter router, async::CancelToken token);

    const model::DeviceId& peer() const override { return peer_; }
    bool is_open() const override { return !token_.is_cancelled() && connection_->is_open(); }
    LinkLease lease() override;
    std::optional<model::LinkPath> path() const override;
    async::Task<LinkResult<void>> send(proto::Body message) override;
    async::Task<LinkResult<DataStream>> open_stream(std::string name) override;
    LinkResult<LinkRoute> claim(LinkFeature feature, bool streams) override;
    async::Task<LinkError> closed() override;
    void close() override { request_close(GoodbyeReason::Shutdown); }

    // The first reason stays, but Revoked goes over any.
    void request_close(GoodbyeReason reason);

    const std::shared_ptr<quic::Connection>& connection() const { return connection_; }

    // Serves the link until it has ended, and tells those who wait for that. Now and then `observe` is told
    // an address of the local network where the peer is.
    using AddressObserver = std::function<async::Task<LinkResult<void>>(platform::SocketAddress address)>;
    static async::Task<> run(std::shared_ptr<ActiveLink> self, ControlReader reader, AddressObserver observe,
                             std::function<void()> ended);

private:
    struct Probe {  // a Ping
        std::uint64_t nonce = 0;
        async::Instant sent;
    };
    class EndGuard;

    static async::Task<LinkResult<void>> send_message(std::shared_ptr<ActiveLink> self, proto::Body message);
    static async::Task<LinkResult<void>> write(std::shared_ptr<ActiveLink> self, proto::Body body,
                                               bool is_activity);
    static async::Task<LinkResult<DataStream>> open(std::shared_ptr<ActiveLink> self, std::string name);
    static async::Task<LinkError> wait_for_end(std::shared_ptr<ActiveLink> self);
    void record_traffic(bool is_activity);
    async::Instant last_traffic() const;

    async::Task<LinkError> read_messages(ControlReader& reader);
    async::Task<LinkResult<void>> take(proto::Envelope envelope);
    async::Task<LinkError> keep_alive();
    async::Task<LinkResult<void>> probe();
    async::Task<LinkError> take_streams();
    async::Task<> observe_addresses(const AddressObserver& observe);
    async::Task<> say_goodbye(GoodbyeReason reason);

    const model::DeviceId peer_;
    const std::shared_ptr<quic::Connection> connection_;
    async::Mutex writing_;
    ControlWriter writer_;
    LinkRouter router_;
    const async::CancelToken token_;
    Activity activity_;
    std::optional<Probe> probe_;  // that waits for its answer
    std::uint64_t last_nonce_ = 0;
    std::optional<GoodbyeReason> close_reason_;
    std::optional<LinkError> end_;
    async::WaitList waiting_for_end_;
};

}  // namespace pelisto::link
