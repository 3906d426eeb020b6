/*
 * Lets connections treat a device behind a relay like any other address. On the way out, each
 * packet for such an address gets a header and goes to the relay; on the way in, headers are taken
 * off and the sender's name becomes an address again. Everything else passes unchanged. EvenBursts
 * first cuts what was received into runs with one header, so that one look at the first datagram
 * decides for the whole run.
 */
#include "quic/relayed_port.h"

#include <algorithm>

namespace pelisto::quic {
namespace {

constexpr std::array<std::uint8_t, 8> kNowhere{0x01};  // 100::/64
constexpr std::uint16_t kAnyPort = 1;

// Empty for whatever has no such first byte, so ordinary datagrams compare as equal and stay
// together in one burst.
ByteView header_of(ByteView datagram) {
    if (datagram.empty() || datagram[0] != RelayHeader::kFirstByte) return {};
    return datagram.first(std::min(RelayHeader::kSize, datagram.size()));
}

// Takes the eight bytes after the prefix, so the address has to be a relayed one.
RelayName name_at(const Address& address) {
    RelayName name;
    std::copy_n(address.bytes().begin() + kNowhere.size(), name.size(), name.begin());
    return name;
}

}  // namespace

std::optional<RelayHeader> RelayHeader::read(ByteView datagram) {
    // A header with nothing behind it is no packet either.
    if (datagram.size() <= kSize || datagram[0] != kFirstByte) return std::nullopt;
    RelayHeader header;
    std::ranges::copy(datagram.subspan(1, header.to.size()), header.to.begin());
    std::ranges::copy(datagram.subspan(1 + header.to.size(), header.from.size()), header.from.begin());
    return header;
}

void RelayHeader::write(Bytes& to_end_of) const {
    to_end_of.push_back(kFirstByte);
    to_end_of.insert(to_end_of.end(), to.begin(), to.end());
    to_end_of.insert(to_end_of.end(), from.begin(), from.end());
}

std::optional<Burst> EvenBursts::next() {
    if (!rest_) rest_ = port_->receive();
    if (!rest_) return std::nullopt;
    Burst next = *rest_;
    const ByteView header = header_of(next.first());
    std::size_t end = next.size;
    // Looks for the first datagram with another header. Five of 1217 bytes for A, A, B, B, B stop
    // it at 2434: those bytes are returned, and the other 3651 wait for the next call.
    for (Burst rest = next; end < next.bytes.size(); end += next.size) {
        rest.bytes = next.bytes.subspan(end);
        if (!std::ranges::equal(header_of(rest.first()), header)) break;
    }
    // A shorter last datagram takes the end beyond the bytes, hence not just equality.
    if (end >= next.bytes.size()) {
        rest_.reset();
    } else {
        rest_->bytes = next.bytes.subspan(end);
        next.bytes = next.bytes.first(end);
    }
    return next;
}

Address relayed_address(const RelayName& name) {
    sockaddr_in6 address{};
    address.sin6_family = AF_INET6;
    address.sin6_port = htons(kAnyPort);
    std::ranges::copy(name, std::ranges::copy(kNowhere, address.sin6_addr.s6_addr).out);
    return Address::from_system(address);
}

bool is_relayed(const Address& address) {
    return address.is_v6() && std::ranges::equal(ByteView(address.bytes()).first(kNowhere.size()), kNowhere);
}

bool is_same_place(const Address& one, const Address& other) {
    // Compares 8 bytes for ordinary IPv6, so 2001:db8:1:2::5 and 2001:db8:1:2::9 are one place,
    // and 2001:db8:1:3::5 is another. Ports don't count.
    const std::size_t size = one.is_v6() && !is_relayed(one) ? 8 : one.bytes().size();
    return one.is_v6() == other.is_v6() &&
           std::equal(one.bytes().begin(), one.bytes().begin() + size, other.bytes().begin());
}

void RelayedPort::use_relay(const Address& relay, const RelayName& own_name) {
    relay_ = relay;
    own_name_ = own_name;
}

bool RelayedPort::send(const Burst& burst) {
    if (!is_relayed(burst.peer)) return port_->send(burst);
    // Lost, not held up: false would have the caller wait for room.
    if (!relay_) return true;
    const RelayHeader header{.to = name_at(burst.peer), .from = own_name_};
    packed_.clear();
    // Each datagram needs its own header, and all grow alike: 1200, 1200 and 500 bytes become
    // 1217, 1217 and 517, still a proper burst.
    for (std::size_t at = 0; at < burst.bytes.size(); at += burst.size) {
        header.write(packed_);
        const ByteView packet = burst.bytes.subspan(at, std::min(burst.size, burst.bytes.size() - at));
        packed_.insert(packed_.end(), packet.begin(), packet.end());
    }
    return port_->send({*relay_, packed_, burst.size + RelayHeader::kSize, burst.congestion});
}

std::optional<Burst> RelayedPort::receive() {
    const auto burst = bursts_.next();
    // The relay's own connection comes from the same address, but without the first byte of a
    // header.
    if (!burst || burst->peer != relay_ || header_of(burst->first()).empty()) return burst;
    const auto header = RelayHeader::read(burst->first());
    if (!header || header->to != own_name_) return Burst{};  // not for us, and work all the same
    unpacked_.clear();
    // No datagram here is shorter than the header, since EvenBursts found all 17 bytes equal in
    // each.
    for (std::size_t at = 0; at < burst->bytes.size(); at += burst->size) {
        const ByteView datagram = burst->bytes.subspan(at, std::min(burst->size, burst->bytes.size() - at));
        unpacked_.insert(unpacked_.end(), datagram.begin() + RelayHeader::kSize, datagram.end());
    }
    return Burst{relayed_address(header->from), unpacked_, burst->size - RelayHeader::kSize,
                 burst->congestion};
}

}  // namespace pelisto::quic
