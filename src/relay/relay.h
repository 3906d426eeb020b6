#pragma once

#include "quic/endpoint.h"
#include "relay/forwarder.h"

#include <cstddef>
#include <cstdint>
#include <memory>

namespace pelisto::relay {

// Against strangers who use the relay for themselves.
struct Limits {
    std::uint64_t bytes_a_second = 2'000'000;  // of one device
    std::size_t devices_an_address = 16;       // in IPv6, of one network of 64 bits
    std::size_t devices = 4'000;               // of 90 KB each
};

// Passes packets on between devices that can't reach each other. It knows each by the key that it has proved,
// and by the address at which its connection to the relay stands. What they say is sealed for one another.
class Relay {
public:
    Relay(const Ed25519Seed& seed, std::shared_ptr<quic::Port> port, const Limits& limits = {});

    const quic::Key& key() const { return endpoint_.key(); }
    async::Task<> run();

    // Lets all devices know, so that they look for it again at once.
    async::Task<> shut_down() { return endpoint_.shut_down(0, "the relay stops"); }

private:
    async::Task<> host(std::shared_ptr<quic::Connection> guest);
    async::Task<> answer(quic::Stream question);
    bool has_room_at(const quic::Address& address) const;

    // A guest that has moved goes on counting where it came from, or whoever has two addresses could always
    // let in one more. But it leaves that place to the next one there, if there is room for it where it is
    // now: who has gone home keeps nobody out of the office.
    bool make_room_at(const quic::Address& address);

    quic::RelayName name_of(const quic::Key& key) const;

    const Limits limits_;
    const Sha256 secret_;
    const std::shared_ptr<Guests> guests_ = std::make_shared<Guests>();
    quic::Endpoint endpoint_;
};

}  // namespace pelisto::relay
