#include "platform/socket_address.h"

#include "base/number.h"

#include <algorithm>

#include <arpa/inet.h>

namespace pelisto::platform {

Result<SocketAddress, InvalidSocketAddress> SocketAddress::parse(std::string_view text) {
    const auto invalid = std::unexpected(InvalidSocketAddress());
    const std::size_t colon = text.rfind(':');
    if (colon == std::string_view::npos) return invalid;

    SocketAddress address;
    const auto port = read_number<std::uint16_t>(text.substr(colon + 1));
    if (!port) return invalid;
    address.port_ = *port;

    std::string host(text.substr(0, colon));
    address.v6_ = host.size() > 2 && host.starts_with('[') && host.ends_with(']');
    if (address.v6_) host = host.substr(1, host.size() - 2);
    const int family = address.v6_ ? AF_INET6 : AF_INET;
    if (host.contains('\0') || ::inet_pton(family, host.c_str(), address.bytes_.data()) != 1) return invalid;
    return address;
}

std::string SocketAddress::text() const {
    char host[INET6_ADDRSTRLEN] = {};
    ::inet_ntop(v6_ ? AF_INET6 : AF_INET, bytes_.data(), host, sizeof host);
    return (v6_ ? '[' + std::string(host) + ']' : std::string(host)) + ':' + std::to_string(port_);
}

bool SocketAddress::is_loopback() const {
    if (!v6_) return bytes_[0] == 127;
    return bytes_.back() == 1 && std::ranges::count(bytes_, 0) == 15;
}

}  // namespace pelisto::platform
