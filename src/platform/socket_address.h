#pragma once

#include "base/result.h"

#include <array>
#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include <netinet/in.h>

namespace pelisto::platform {

struct InvalidSocketAddress {
    std::string_view text() const { return "invalid socket address syntax"; }
};

// Where a server or another device listens: "127.0.0.1:22", "[::1]:22", or "[fe80::1%2]:22" with the number
// of the interface that an address of one link is good for. Never a name that would have to be looked up.
// IPv4 comes before IPv6.
class SocketAddress {
public:
    SocketAddress() = default;  // 0.0.0.0:0
    static Result<SocketAddress, InvalidSocketAddress> parse(std::string_view text);

    // As the system's calls have it, where an IPv4 address stands in an IPv6 one (::ffff:a.b.c.d).
    static SocketAddress from_system(const sockaddr_in6& address);
    sockaddr_in6 for_system() const;

    std::string text() const;

    // Whether only programs of this machine get there.
    bool is_loopback() const;

    // Whether it can be reached on the local network, this machine included: a private or link-local address
    // with a port.
    bool is_local_network() const;

    bool is_v6() const { return v6_; }
    const std::array<std::uint8_t, 16>& bytes() const { return bytes_; }  // the first 4 where it isn't v6
    std::uint16_t port() const { return port_; }
    SocketAddress with_port(std::uint16_t port) const {
        SocketAddress other = *this;
        other.port_ = port;
        return other;
    }

    friend auto operator<=>(const SocketAddress&, const SocketAddress&) = default;

private:
    bool v6_ = false;
    std::array<std::uint8_t, 16> bytes_{};
    std::uint16_t port_ = 0;
    std::uint32_t scope_ = 0;
};

}  // namespace pelisto::platform
