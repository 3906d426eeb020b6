/*
 * Reads the place of a relay from text, writes it back, and finds the socket addresses behind it.
 * A host that is an address already is used directly, while a name goes to the system's resolver,
 * outside the coroutine because that call blocks.
 */
#include "quic/relay_place.h"

#include "async/blocking.h"
#include "base/number.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include <netdb.h>

namespace pelisto::quic {
namespace {

using platform::SocketAddress;

std::vector<SocketAddress> look_up(const std::string& host, std::uint16_t port) {
    addrinfo wanted{};
    wanted.ai_family = AF_INET6;
    wanted.ai_flags = AI_V4MAPPED | AI_ALL;  // those of IPv4 too
    // Without a socket type, each address would come back once for each type.
    wanted.ai_socktype = SOCK_DGRAM;
    addrinfo* found = nullptr;
    if (::getaddrinfo(host.c_str(), nullptr, &wanted, &found) != 0) return {};
    const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> owned(found, &::freeaddrinfo);
    std::vector<SocketAddress> addresses;
    for (const addrinfo* one = found; one; one = one->ai_next) {
        sockaddr_in6 address{};
        std::memcpy(&address, one->ai_addr, std::min<std::size_t>(one->ai_addrlen, sizeof address));
        // No service was asked for, so the port has to be put in here.
        addresses.push_back(SocketAddress::from_system(address).with_port(port));
    }
    return addresses;
}

}  // namespace

std::optional<RelayPlace> RelayPlace::parse(std::string_view text) {
    const std::size_t at = text.find('@');
    // The last colon, since an IPv6 host has some of its own: "KEY@[::1]:443" gives the host
    // "[::1]" and port 443.
    const std::size_t colon = text.rfind(':');
    if (at == std::string_view::npos || colon == std::string_view::npos || colon <= at + 1)
        return std::nullopt;
    const auto key = from_hex(text.substr(0, at));
    const auto port = read_number<std::uint16_t>(text.substr(colon + 1));
    RelayPlace place;
    // The length has to be right before the copy below, which fills a fixed array.
    if (!key || key->size() != place.key.size() || !port || *port == 0) return std::nullopt;
    std::ranges::copy(*key, place.key.begin());
    // Not every string of the right length is a key.
    if (!is_ed25519_public_key(place.key)) return std::nullopt;
    place.host = text.substr(at + 1, colon - at - 1);
    place.port = *port;
    return place;
}

std::string RelayPlace::text() const {
    return to_hex(key) + '@' + host + ':' + std::to_string(port);
}

async::Task<std::vector<SocketAddress>> RelayPlace::addresses() const {
    if (const auto address = SocketAddress::parse(host + ':' + std::to_string(port)))
        co_return std::vector{*address};
    // Host and port are copied, so the lookup needs nothing of this object while it runs.
    co_return co_await async::run_blocking([name = host, number = port] { return look_up(name, number); });
}

}  // namespace pelisto::quic
