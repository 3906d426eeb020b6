#pragma once

#include "quic/port.h"

#include <array>
#include <memory>
#include <optional>

namespace pelisto::quic {

// What a relay calls a device.
using RelayName = std::array<std::uint8_t, 8>;

// Stands in front of each packet that goes through a relay: a first byte that tells it from all others, whom
// it is for and whom it is from. It is the same on both halves of the way, so the relay passes datagrams on
// as they are. It is short enough for the smallest way that connections work on.
struct RelayHeader {
    static constexpr std::size_t kSize = 17;

    // No packet of the transport begins so: a long header has the highest bit, and in a short one the library
    // never sets this one, the spin bit (RFC 9000, section 17). The one between them tells nothing, since
    // both ends may clear it at random (RFC 9287).
    static constexpr std::uint8_t kFirstByte = 0x20;

    RelayName to{};
    RelayName from{};

    // Nothing where the datagram is the relay's own business, or that of no relay.
    static std::optional<RelayHeader> read(ByteView datagram);
    void write(Bytes& to_end_of) const;
};

// What a port receives, in bursts with one header each: the system joins whatever comes in a row from one
// address.
class EvenBursts {
public:
    explicit EvenBursts(std::shared_ptr<Port> port) : port_(std::move(port)) {}
    std::optional<Burst> next();  // good until the next call

private:
    std::shared_ptr<Port> port_;
    std::optional<Burst> rest_;
};

// A device that is reached through the relay has an address in 100::/64, where nothing on any network is (RFC
// 6666).
Address relayed_address(const RelayName& name);
bool is_relayed(const Address& address);

// Whether one customer of a network may have both: in IPv6 a whole /64 is his, but for those behind a relay.
bool is_same_place(const Address& one, const Address& other);

// A port with one more way out: what goes to such an address travels in datagrams to the relay.
class RelayedPort final : public Port {
public:
    explicit RelayedPort(std::shared_ptr<Port> port) : port_(std::move(port)), bursts_(port_) {}

    // From now on through the relay at this address, which calls this device so. Until then, what has to go
    // through one is lost.
    void use_relay(const Address& relay, const RelayName& own_name);

    bool send(const Burst& burst) override;
    std::optional<Burst> receive() override;
    async::Task<> readable() override { return port_->readable(); }
    async::Task<> writable() override { return port_->writable(); }
    async::Task<> network_changed() override { return port_->network_changed(); }
    std::vector<Address> addresses() const override { return port_->addresses(); }

private:
    const std::shared_ptr<Port> port_;
    EvenBursts bursts_;
    std::optional<Address> relay_;
    RelayName own_name_{};
    Bytes packed_;
    Bytes unpacked_;
};

}  // namespace pelisto::quic
