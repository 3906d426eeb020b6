/*
 * Turns socket addresses from text or from the system's sockaddr_in6 into one value and back, and
 * tells which are loopback or local. All of it rests on one layout: the bytes are in network
 * order, and an IPv4 address fills the first four and leaves the others zero, so that equal
 * addresses compare equal.
 */
#include "platform/socket_address.h"

#include "base/number.h"

#include <algorithm>
#include <span>

#include <arpa/inet.h>

namespace pelisto::platform {

Result<SocketAddress, InvalidSocketAddress> SocketAddress::parse(std::string_view text) {
    const auto invalid = std::unexpected(InvalidSocketAddress());
    // The last colon, as an IPv6 host has its own. "::1:22" gives the host "::1", which has no
    // brackets, is read as IPv4 and fails.
    const std::size_t colon = text.rfind(':');
    if (colon == std::string_view::npos) return invalid;

    SocketAddress address;
    const auto port = read_number<std::uint16_t>(text.substr(colon + 1));
    if (!port) return invalid;
    address.port_ = *port;

    std::string host(text.substr(0, colon));
    address.v6_ = host.size() > 2 && host.starts_with('[') && host.ends_with(']');
    if (address.v6_) {
        host = host.substr(1, host.size() - 2);
        // inet_pton takes no interface number, so "fe80::1%2" is cut to "fe80::1" and 2 is kept
        // apart.
        if (const std::size_t percent = host.find('%'); percent != std::string::npos) {
            const auto scope = read_number<std::uint32_t>(std::string_view(host).substr(percent + 1));
            if (!scope) return invalid;
            address.scope_ = *scope;
            host.resize(percent);
        }
    }
    const int family = address.v6_ ? AF_INET6 : AF_INET;
    // c_str() would end at a null byte inside the host, and what follows it would go unnoticed.
    if (host.contains('\0') || ::inet_pton(family, host.c_str(), address.bytes_.data()) != 1) return invalid;
    return address;
}

SocketAddress SocketAddress::from_system(const sockaddr_in6& address) {
    SocketAddress result;
    result.port_ = ntohs(address.sin6_port);
    const std::span<const std::uint8_t, 16> bytes(address.sin6_addr.s6_addr);
    result.v6_ = !IN6_IS_ADDR_V4MAPPED(&address.sin6_addr);
    if (result.v6_) {
        result.scope_ = address.sin6_scope_id;
        std::ranges::copy(bytes, result.bytes_.begin());
    } else {
        std::ranges::copy(bytes.last<4>(), result.bytes_.begin());
    }
    return result;
}

sockaddr_in6 SocketAddress::for_system() const {
    sockaddr_in6 result{};
    result.sin6_family = AF_INET6;
    result.sin6_port = htons(port_);
    result.sin6_scope_id = scope_;
    const std::span<std::uint8_t, 16> bytes(result.sin6_addr.s6_addr);
    if (v6_) {
        std::ranges::copy(bytes_, bytes.begin());
    } else {
        bytes[10] = bytes[11] = 0xff;
        std::ranges::copy(std::span(bytes_).first<4>(), bytes.last<4>().begin());
    }
    return result;
}

std::string SocketAddress::text() const {
    char host[INET6_ADDRSTRLEN] = {};
    ::inet_ntop(v6_ ? AF_INET6 : AF_INET, bytes_.data(), host, sizeof host);
    const std::string scope = scope_ == 0 ? "" : '%' + std::to_string(scope_);
    return (v6_ ? '[' + std::string(host) + scope + ']' : std::string(host)) + ':' + std::to_string(port_);
}

bool SocketAddress::is_loopback() const {
    if (!v6_) return bytes_[0] == 127;
    // Fifteen zeros and a last byte of 1 can only be ::1.
    return bytes_.back() == 1 && std::ranges::count(bytes_, 0) == 15;
}

bool SocketAddress::is_local_network() const {
    if (port_ == 0) return false;
    const std::uint8_t first = bytes_[0];
    const std::uint8_t second = bytes_[1];
    // The first mask lets fc and fd pass (fc00::/7), the second fe80 to febf (fe80::/10).
    if (v6_) return is_loopback() || (first & 0xfe) == 0xfc || (first == 0xfe && (second & 0xc0) == 0x80);
    // For 172 the second byte may be 16 to 31: 31 & 0xf0 is 16, but 32 & 0xf0 is 32.
    return first == 10 || first == 127 || (first == 172 && (second & 0xf0) == 16) ||
           (first == 192 && second == 168) || (first == 169 && second == 254);
}

}  // namespace pelisto::platform
