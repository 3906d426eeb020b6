/*
 * Opens a UDP socket and moves datagrams through it without waiting. Addresses are translated at
 * this edge: the program has one form for both families, with IPv4 mapped into IPv6, while the
 * kernel wants the form of the socket's own family. open settles that family once, v6_ carries it
 * to send, and receive takes it from what the kernel has filled in.
 */
#include "quic/udp_socket.h"

#include "platform/descriptor.h"

#include <cerrno>
#include <cstring>

#include <netinet/in.h>

namespace pelisto::quic {
namespace {

using platform::SocketAddress;

// An address as a socket of either family has it.
struct Name {
    sockaddr_storage storage{};
    socklen_t size = sizeof storage;

    sockaddr* pointer() { return reinterpret_cast<sockaddr*>(&storage); }
};

template <class T>
Name name_of(const T& system_address) {
    Name name;
    name.size = sizeof system_address;
    std::memcpy(&name.storage, &system_address, sizeof system_address);
    return name;
}

// Without v6 only four bytes of the address are taken, so it has to be an IPv4 one. open and send
// turn IPv6 addresses away before they come here.
Name name_of(const SocketAddress& address, bool v6) {
    const sockaddr_in6 mapped = address.for_system();
    if (v6) return name_of(mapped);
    sockaddr_in plain{};
    plain.sin_family = AF_INET;
    plain.sin_port = mapped.sin6_port;
    std::memcpy(&plain.sin_addr, address.bytes().data(), sizeof plain.sin_addr);
    return name_of(plain);
}

Name all_interfaces(bool v6, std::uint16_t port) {
    if (!v6) return name_of(SocketAddress().with_port(port), false);
    return name_of(sockaddr_in6{.sin6_family = AF_INET6, .sin6_port = htons(port)});
}

SocketAddress address_of(const Name& name) {
    sockaddr_in6 mapped{};
    if (name.storage.ss_family == AF_INET6) {
        std::memcpy(&mapped, &name.storage, sizeof mapped);
    } else {
        sockaddr_in plain{};
        std::memcpy(&plain, &name.storage, sizeof plain);
        // Both structures have the port in network order, so it is copied as it is. In the mapped
        // form bytes 0 to 9 are zero, 10 and 11 are 0xff, and 12 to 15 hold the IPv4 address.
        mapped.sin6_port = plain.sin_port;
        mapped.sin6_addr.s6_addr[10] = mapped.sin6_addr.s6_addr[11] = 0xff;
        std::memcpy(&mapped.sin6_addr.s6_addr[12], &plain.sin_addr, sizeof plain.sin_addr);
    }
    return SocketAddress::from_system(mapped);
}

}  // namespace

platform::SystemResult<UdpSocket> UdpSocket::open(const SocketAddress& local, Sharing sharing) {
    constexpr int kType = SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK;
    platform::Descriptor socket(::socket(AF_INET6, kType, 0));
    const bool v6 = static_cast<bool>(socket);
    if (!v6) socket = platform::Descriptor(::socket(AF_INET, kType, 0));
    if (!socket) return platform::system_failure();
    if (local.is_v6() && !v6) return platform::system_failure(std::errc::address_family_not_supported);

    const int off = 0;
    const int on = 1;
    // Has to come before bind. The system's default may be on, which would shut IPv4 out.
    if (v6) ::setsockopt(socket.number(), IPPROTO_IPV6, IPV6_V6ONLY, &off, sizeof off);
    if (sharing == Sharing::Port) ::setsockopt(socket.number(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);

    const bool everywhere = local == SocketAddress().with_port(local.port());
    Name name = everywhere ? all_interfaces(v6, local.port()) : name_of(local, v6);
    if (::bind(socket.number(), name.pointer(), name.size) != 0) return platform::system_failure();
    return UdpSocket(socket.release(), v6);
}

SocketAddress UdpSocket::local() const {
    Name name;
    ::getsockname(stream_.descriptor(), name.pointer(), &name.size);
    return address_of(name);
}

std::ptrdiff_t UdpSocket::send(const SocketAddress& to, msghdr& message) {
    if (to.is_v6() && !v6_) return -EAFNOSUPPORT;
    Name name = name_of(to, v6_);
    // Points into this call's own frame: the caller must not use msg_name afterwards.
    message.msg_name = name.pointer();
    message.msg_namelen = name.size;
    const ssize_t sent = ::sendmsg(stream_.descriptor(), &message, MSG_DONTWAIT);
    return sent < 0 ? -errno : sent;
}

std::ptrdiff_t UdpSocket::receive(SocketAddress& from, msghdr& message, int flags) {
    Name name;
    message.msg_name = name.pointer();
    message.msg_namelen = name.size;
    const ssize_t size = ::recvmsg(stream_.descriptor(), &message, flags | MSG_DONTWAIT);
    if (size < 0) return -errno;
    // Set only on success; after an error `from` is as it was.
    from = address_of(name);
    return size;
}

}  // namespace pelisto::quic
