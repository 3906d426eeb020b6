#pragma once

#include "quic/connection.h"
#include "quic/discovery.h"
#include "quic/neighbourhood.h"
#include "quic/relay_access.h"
#include "quic/relayed_port.h"

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace pelisto::quic {

// A device's one place on the encrypted network. Peers are known by their keys, which both ends of each
// connection prove; where they are matters only for finding them.
//
//     Endpoint endpoint(seed, *open_network(), "pelisto/1");
//     const auto connection = co_await endpoint.dial(key, known_addresses);
//
// One task of its own serves all connections. It needs the loop, and ends with the endpoint.
class Endpoint {
public:
    // Whoever keeps a connection speaks more often than that. The transport itself keeps none alive: it would
    // have to wake a phone's radio many times in an hour.
    static constexpr Duration kSilenceLimit = std::chrono::seconds(60);

    // Both ends of a connection must name the same protocol. The more impatient one decides after how long a
    // silence it ends.
    Endpoint(const Ed25519Seed& seed, Network network, std::string protocol,
             Duration silence_limit = kSilenceLimit);
    Endpoint(const Endpoint&) = delete;
    Endpoint& operator=(const Endpoint&) = delete;
    ~Endpoint();  // closes what is still open, with code 0

    const Key& key() const { return switchboard_->identity.key(); }
    std::vector<Address> addresses() const { return port_->addresses(); }

    // Tries all known addresses side by side, and those at which the device is found meanwhile: on the local
    // network, and a moment later at the relay. The first one where it proves its key wins. Fails when all
    // have failed and nobody has answered for a good second, or three with a relay; a silent address takes
    // ten.
    async::Task<Result<std::shared_ptr<Connection>, End>> dial(Key key, std::vector<Address> known);

    // The next peer that has dialled and proved its key, whoever it is: it may do little until it is
    // admitted. None when the endpoint is shut down.
    auto accept() {
        return async::Until(
            changed_, [this] { return !arrived_.empty() || shut_down_; }, [this] { return take_arrived(); });
    }

    // Looks at the machine's networks, and lets all peers know where it is now. It does so by itself when the
    // system tells of a change.
    void look_again(bool has_moved = false);

    // Ends all connections and waits until late packets have had their answer, a second at most.
    async::Task<> shut_down(std::uint64_t code, std::string reason);

    std::size_t connections() const { return connections_.size(); }

private:
    async::Task<> run();
    async::Task<> follow_network();
    void close_all(std::uint64_t code, std::string_view reason);
    bool receive();  // whether there may be more
    void serve_all();
    void serve(Connection& connection);
    void drop_ended();
    void take(const Burst& datagram);
    std::vector<Connection*> connections_to(const Address& address) const;
    void refused(const Burst& datagram);
    void begin(const Burst& datagram);
    struct Handshakes {  // of one place, or of all
        std::size_t count = 0;
        Connection* oldest = nullptr;
    };
    Handshakes unfinished_handshakes(const std::optional<Address>& place = {}) const;
    bool make_room(const Handshakes& full);
    void send_retry(const Burst& datagram, const ngtcp2_pkt_hd& header);
    void take_unknown(const Burst& datagram, ByteView id);
    std::shared_ptr<Connection> take_arrived();
    class Attempt;
    static async::Task<Attempt> finish_handshake(Attempt attempt);

    const std::shared_ptr<RelayedPort> port_;
    const std::shared_ptr<Switchboard> switchboard_;
    std::vector<std::shared_ptr<Connection>> connections_;
    std::set<std::pair<async::Instant, Connection*>> schedule_;  // when each is due
    std::set<std::pair<Address, Connection*>> places_;  // strangers ask for them: no look at thousands
    std::set<Connection*> arriving_;                    // accepted, and not handed out yet
    std::deque<std::shared_ptr<Connection>> arrived_;
    bool shut_down_ = false;
    async::WaitList changed_;
    std::unique_ptr<Discovery> discovery_;
    std::unique_ptr<RelayAccess> relay_;
    async::Running<void> run_;
    async::Running<void> follow_network_;
};

}  // namespace pelisto::quic
