#pragma once

#include "async/task.h"
#include "base/bytes.h"
#include "platform/socket_address.h"
#include "platform/system_error.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <vector>

namespace pelisto::quic {

using Address = platform::SocketAddress;

// Datagrams in a row, to or from one address. All have one size, only the last one may be shorter.
struct Burst {
    Address peer;
    ByteView bytes;
    std::size_t size = 0;
    std::uint8_t congestion = 0;  // the mark that routers set instead of dropping (ECN, RFC 3168)
    bool refused = false;         // an ICMP error in place of bytes: nobody listens there
    bool closed = false;          // and that is so since nobody has the port any more

    ByteView first() const { return bytes.first(std::min(size, bytes.size())); }
};

// Where the datagrams of connections go out and come in: a socket, or in tests a network in memory.
class Port {
public:
    virtual ~Port() = default;

    virtual bool send(const Burst& burst) = 0;   // false: it has no room and took nothing
    virtual std::optional<Burst> receive() = 0;  // good until the next call
    virtual async::Task<> readable() = 0;
    virtual async::Task<> writable() = 0;

    // The machine has come to another network, perhaps.
    virtual async::Task<> network_changed() = 0;

    // Where others reach it at this moment.
    virtual std::vector<Address> addresses() const = 0;
};

// 0.0.0.0 stands for all interfaces, IPv4 and IPv6, and port 0 for any that is free.
platform::SystemResult<std::shared_ptr<Port>> open_port(const Address& local = {});

}  // namespace pelisto::quic
