#pragma once

#include "async/async.h"
#include "quic/identity.h"
#include "quic/port.h"

#include <deque>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include <ngtcp2/ngtcp2.h>

namespace pelisto::quic {

class Connection;

// What the connections of one endpoint share: who they are, their way out, and which datagram is for whom.
class Switchboard {
public:
    Switchboard(const Ed25519Seed& seed, std::string its_protocol, Duration its_silence_limit,
                std::shared_ptr<Port> port);

    const Identity identity;
    const std::string protocol;
    const Duration silence_limit;

    // Whoever changed something calls it; the endpoint's task does the rest. So guards may, too.
    async::Notify work;

    // Those that have something to do, each once.
    std::vector<Connection*> touched;

    // What the port has no room for waits here. Nobody should write more while something does.
    void send(const Burst& burst);
    void send_rest();

    // For what anybody can ask for without end: lost where there is no room.
    void answer(const Burst& burst) {
        if (!is_full()) port_->send(burst);
    }
    bool is_full() const { return !unsent_.empty(); }

    // Datagrams name their receiver by a connection id (RFC 9000, section 5.1), of which each has several.
    static constexpr std::size_t kIdSize = 16;
    static ngtcp2_cid random_id(std::size_t size = kIdSize);
    void add(const ngtcp2_cid& id, Connection& connection) { connections_[key_of(id)] = &connection; }
    void remove(const ngtcp2_cid& id) { connections_.erase(key_of(id)); }
    Connection* find(ByteView id) const;
    std::size_t ids() const { return connections_.size(); }

    // With this token, an endpoint that has forgotten a connection can tell the peer so (a stateless reset,
    // RFC 9000, section 10.3). It depends on the identity alone, so that it is the same after a restart.
    void write_reset_token(std::uint8_t* token, const ngtcp2_cid& id) const;

    // For whatever else only this endpoint may read again.
    ByteView secret() const { return secret_; }

private:
    static std::string key_of(const ngtcp2_cid& id) { return std::string(text_of({id.data, id.datalen})); }

    const Sha256 secret_;
    const std::shared_ptr<Port> port_;
    std::unordered_map<std::string, Connection*> connections_;

    struct Unsent {
        Burst burst;
        Bytes bytes;
    };
    std::deque<Unsent> unsent_;
};

// The clock of the connections: the one that goes on while the machine sleeps, so that a link that died
// meanwhile is known as dead at once.
ngtcp2_tstamp now();

// Of a path that the library knows.
Address address_of(const ngtcp2_addr& address);

void fill_random(std::span<std::uint8_t> bytes);

}  // namespace pelisto::quic
