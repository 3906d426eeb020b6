#pragma once

#include "async/pause.h"
#include "quic/connection.h"
#include "quic/relay_place.h"
#include "quic/relayed_port.h"

#include <memory>
#include <optional>
#include <string_view>

namespace pelisto::quic {

class Endpoint;

// The protocol that devices speak with a relay. On a stream of its own for each question they send the key of
// a device, and get the relay's name for it, or nothing while that one isn't there.
inline constexpr const char* kRelayProtocol = "pelisto-relay/1";

// Keeps this device known to the relay, so that others reach it there, and finds them. A relay that is away
// holds nobody up: it is looked for again after growing pauses.
class RelayAccess {
public:
    RelayAccess(Endpoint& endpoint, RelayedPort& port, RelayPlace relay);
    RelayAccess(const RelayAccess&) = delete;
    RelayAccess& operator=(const RelayAccess&) = delete;

    const Key& relay() const { return place_.key; }

    // The address of a device, as soon as both are at the relay. It begins a moment later, since whoever is
    // near is better reached without one.
    async::Task<Address> find(Key device);

    // Ends a pause: there may be a way now.
    void look_again() { comeback_.tell(); }

    // Looks for the relay no more. What goes through it still does, while its connection is open.
    void stop() { staying_.stop(); }

private:
    async::Task<> run();
    async::Task<> stay();
    void miss(std::string_view reason);

    Endpoint& endpoint_;
    RelayedPort& port_;
    const RelayPlace place_;
    std::shared_ptr<Connection> connection_;  // none while we are not known there
    bool is_missing_ = false;                 // as people were told
    async::WaitList changed_;
    const async::Comeback comeback_;
    async::Running<void> staying_;
};

}  // namespace pelisto::quic
