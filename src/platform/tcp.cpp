/*
 * Connects to a server without blocking the thread: the attempt is started on a non-blocking
 * socket, the task sleeps until the socket is writable, and then the outcome is read from it.
 */
#include "platform/tcp.h"

#include "platform/descriptor.h"

#include <algorithm>

#include <netinet/tcp.h>
#include <sys/socket.h>

namespace pelisto::platform {
namespace {

// An IPv4 address goes to a socket of its own kind: some systems have no IPv6.
int begin_to_connect(int socket, const SocketAddress& server) {
    if (server.is_v6()) {
        const sockaddr_in6 name = server.for_system();
        return ::connect(socket, reinterpret_cast<const sockaddr*>(&name), sizeof name);
    }
    // The port has to be in network byte order. The IPv4 address is the first four of the server's
    // bytes, copied as they are.
    sockaddr_in name{.sin_family = AF_INET, .sin_port = htons(server.port())};
    std::copy_n(server.bytes().begin(), sizeof name.sin_addr,
                reinterpret_cast<std::uint8_t*>(&name.sin_addr));
    return ::connect(socket, reinterpret_cast<const sockaddr*>(&name), sizeof name);
}

}  // namespace

async::Task<SystemResult<async::Stream>> connect_tcp(SocketAddress server) {
    Descriptor socket(
        ::socket(server.is_v6() ? AF_INET6 : AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!socket) co_return system_failure();
    const int at_once = 1;
    ::setsockopt(socket.number(), IPPROTO_TCP, TCP_NODELAY, &at_once, sizeof at_once);
    // EINPROGRESS is the usual answer of a non-blocking socket and means that the attempt goes on.
    if (begin_to_connect(socket.number(), server) != 0 && errno != EINPROGRESS) co_return system_failure();

    async::Stream connection(socket.release());
    co_await connection.writable();
    // A socket becomes writable after a failed attempt, too. SO_ERROR tells them apart: 0 for
    // connected, otherwise a code such as ECONNREFUSED, which is not in errno.
    int error = 0;
    socklen_t size = sizeof error;
    if (::getsockopt(connection.descriptor(), SOL_SOCKET, SO_ERROR, &error, &size) != 0) {
        co_return system_failure();
    }
    if (error != 0) co_return system_failure(error);
    co_return connection;
}

}  // namespace pelisto::platform
