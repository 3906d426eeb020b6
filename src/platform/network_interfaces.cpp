/*
 * Lists the network interfaces that are up, with their addresses, and waits for the kernel to tell
 * of changes. The two parts share no state: NetworkChanges::next says only that something has
 * changed, and network_interfaces has to be asked again to see what.
 */
#include "platform/network_interfaces.h"

#include "async/loop.h"
#include "platform/descriptor.h"

#include <array>
#include <cstring>
#include <map>
#include <memory>

#include <ifaddrs.h>
#include <linux/rtnetlink.h>
#include <net/if.h>
#include <sys/socket.h>

namespace pelisto::platform {
namespace {

SocketAddress address_of(const sockaddr& name) {
    sockaddr_in6 system{};
    if (name.sa_family == AF_INET6) {
        std::memcpy(&system, &name, sizeof system);
    } else {
        system.sin6_addr.s6_addr[10] = system.sin6_addr.s6_addr[11] = 0xff;
        const auto& plain = reinterpret_cast<const sockaddr_in&>(name);
        std::memcpy(&system.sin6_addr.s6_addr[12], &plain.sin_addr, sizeof plain.sin_addr);
    }
    return SocketAddress::from_system(system);
}

}  // namespace

std::vector<NetworkInterface> network_interfaces() {
    ifaddrs* first = nullptr;
    if (::getifaddrs(&first) != 0) return {};
    const std::unique_ptr<ifaddrs, decltype(&::freeifaddrs)> list(first, ::freeifaddrs);

    // The system gives one entry for each address, so an interface with two of them comes twice.
    // The map joins them by number, and so orders the result.
    std::map<unsigned, NetworkInterface> interfaces;
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        if (!entry->ifa_addr || (entry->ifa_flags & IFF_UP) == 0) continue;
        const auto family = entry->ifa_addr->sa_family;
        if (family != AF_INET && family != AF_INET6) continue;
        const unsigned number = ::if_nametoindex(entry->ifa_name);
        if (number == 0) continue;  // gone meanwhile
        interfaces[number].number = number;
        interfaces[number].is_connected = (entry->ifa_flags & IFF_RUNNING) != 0;
        interfaces[number].addresses.push_back(address_of(*entry->ifa_addr));
    }
    std::vector<NetworkInterface> result;
    for (auto& [number, interface] : interfaces) result.push_back(std::move(interface));
    return result;
}

NetworkChanges::NetworkChanges() {
    // It must not block, since next() reads until nothing is left.
    Descriptor socket(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE));
    sockaddr_nl name{};
    name.nl_family = AF_NETLINK;
    name.nl_groups =
        RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV4_ROUTE | RTMGRP_IPV6_IFADDR | RTMGRP_IPV6_ROUTE;
    if (socket && ::bind(socket.number(), reinterpret_cast<sockaddr*>(&name), sizeof name) == 0)
        socket_.emplace(socket.release());
}

async::Task<> NetworkChanges::next() {
    // Without a socket there is nothing to wait for, so this sleeps instead of returning at once,
    // which would keep a caller's loop spinning.
    if (!socket_) co_await async::sleep_until(async::Instant::max());
    co_await socket_->readable();
    // What has changed is seen by looking. A queue that has run over is a change, too.
    std::array<std::uint8_t, 4'096> news;
    // Emptying the queue makes one change out of many messages. One that is cut off at the
    // buffer's end does no harm, as the content isn't used.
    while (::recv(socket_->descriptor(), news.data(), news.size(), 0) > 0) {
    }
}

}  // namespace pelisto::platform
