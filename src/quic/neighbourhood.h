#pragma once

#include "quic/port.h"
#include "quic/relay_place.h"

namespace pelisto::quic {

// Everybody on the local network at once, by multicast: one datagram to all, and theirs. This machine is
// among them, for two programs on it may look for each other.
class Neighbourhood {
public:
    virtual ~Neighbourhood() = default;

    struct Heard {
        Address from;
        ByteView bytes;
    };

    virtual void send(ByteView datagram) = 0;
    virtual std::optional<Heard> receive() = 0;  // good until the next call
    virtual async::Task<> readable() = 0;

    // The machine's interfaces have changed.
    virtual void look_again() = 0;
};

// What an endpoint stands on.
struct Network {
    std::shared_ptr<Port> port;
    std::shared_ptr<Neighbourhood> neighbourhood{};  // none: then only known addresses can be reached
    std::optional<RelayPlace> relay{};               // none: then only those that one can send to
};

// The machine's own; the address as for open_port.
platform::SystemResult<Network> open_network(const Address& local = {});

}  // namespace pelisto::quic
