#pragma once

#include "async/stream.h"
#include "platform/socket_address.h"
#include "platform/system_error.h"

#include <sys/socket.h>

namespace pelisto::quic {

// One socket for IPv4 and IPv6, or for IPv4 alone where the kernel has no IPv6.
class UdpSocket {
public:
    // 0.0.0.0 stands for all interfaces and both families, port 0 for any that is free. A shared port may be
    // that of others too: each of them hears what is sent to a group.
    enum class Sharing : std::uint8_t { None, Port };
    static platform::SystemResult<UdpSocket> open(const platform::SocketAddress& local = {},
                                                  Sharing sharing = Sharing::None);

    bool has_v6() const { return v6_; }
    platform::SocketAddress local() const;
    auto readable() { return stream_.readable(); }
    auto writable() { return stream_.writable(); }

    // An option that the kernel may lack makes it slower, no more; the answer tells.
    template <class T>
    bool set(int level, int name, const T& value) {
        return ::setsockopt(stream_.descriptor(), level, name, &value, sizeof value) == 0;
    }

    // Both without waiting; `message` brings the bytes and what else there is to say. They give what the
    // system gives, or -errno.
    std::ptrdiff_t send(const platform::SocketAddress& to, msghdr& message);
    std::ptrdiff_t receive(platform::SocketAddress& from, msghdr& message, int flags = 0);

private:
    UdpSocket(int descriptor, bool v6) : stream_(descriptor), v6_(v6) {}

    async::Stream stream_;
    bool v6_;
};

}  // namespace pelisto::quic
