#pragma once

#include "base/digest.h"
#include "base/time.h"
#include "quic/neighbourhood.h"

#include <memory>

namespace pelisto::quic::testing {

// The key of the device with this number.
Ed25519Seed seed(int device);

// Devices on one network, in memory, each known by its number. With it the real endpoint runs in virtual
// time, so that a link of hours is tested in milliseconds and each run is the same.
//
//     MemoryNetwork network({.delay = 5ms});
//     Endpoint one(seed(1), network.join(1), "pelisto/1");
//     Endpoint other(seed(2), network.join(2), "pelisto/1");
//     const auto [dialled, accepted] =
//         co_await async::join(one.dial(other.key(), {MemoryNetwork::address(2)}), other.accept());
class MemoryNetwork {
public:
    struct Line {
        Duration delay{};
        int drop_every = 0;                               // the n-th datagram is lost
        std::uint64_t bytes_a_second = 0;                 // of all devices together; 0: no limit
        Duration buffer = std::chrono::milliseconds(50);  // what waits longer for the line is lost
        bool marks_early = false;                         // tells of a full line before anything is lost
    };
    MemoryNetwork();  // as quick as nothing is
    explicit MemoryNetwork(const Line& line);

    // A device that joins again has lost all that was under way to it.
    Network join(int device);

    // From this number on, devices have IPv6 addresses of one customer.
    static constexpr int kFirstWithV6 = 1'000;
    static Address address(int device);

    // From now on nothing reaches it or comes from it, as if it had crashed or lost its network.
    void unplug(int device);

    // The same, but its machine is there and tells whoever sends there that nobody has the port any more.
    void crash(int device);
    void plug_in(int device);

    // From now on it hears, as behind most routers, nobody on its own network and only those elsewhere whom
    // it has spoken to within 30 seconds.
    void put_behind_router(int device);

    // Goes on with the address of another number. Where somebody is already, it only claims to be there, and
    // hears nothing more.
    void move(int device, int to);

    // From now on larger datagrams are lost.
    void narrow(std::size_t largest);

    std::size_t sent() const;  // datagrams, of all devices
    std::size_t lost() const;
    std::size_t marked() const;

    struct State;

private:
    std::shared_ptr<State> state_;
};

}  // namespace pelisto::quic::testing
