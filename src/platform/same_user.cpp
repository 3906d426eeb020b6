#include "platform/same_user.h"

#include "platform/descriptor.h"

#include <cstdio>
#include <fstream>
#include <sstream>
#include <string>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace pelisto::platform {
namespace {

// One end as the kernel's tables write it: the address in words of the machine's own order, then the port.
struct End {
    in6_addr address{};
    unsigned port = 0;

    bool is_v4() const { return IN6_IS_ADDR_V4MAPPED(&address) != 0; }
    std::string text(bool as_v4) const {
        std::string text;
        char word[16];
        for (std::size_t i = as_v4 ? 3 : 0; i < 4; ++i) {
            std::snprintf(word, sizeof word, "%08X", address.s6_addr32[i]);
            text += word;
        }
        std::snprintf(word, sizeof word, ":%04X", port);
        return text + word;
    }
};

End end_of(const sockaddr_storage& storage) {
    End end;
    if (storage.ss_family == AF_INET6) {
        const auto& address = reinterpret_cast<const sockaddr_in6&>(storage);
        end.address = address.sin6_addr;
        end.port = ntohs(address.sin6_port);
    } else {
        const auto& address = reinterpret_cast<const sockaddr_in&>(storage);
        end.address.s6_addr32[2] = htonl(0xFFFF);
        end.address.s6_addr32[3] = address.sin_addr.s_addr;
        end.port = ntohs(address.sin_port);
    }
    return end;
}

constexpr const char* kEstablished = " 01 ";
constexpr const char* kListening = " 0A ";

// Both ends of a connection within the machine have a row, each with its own address first. One that has been
// closed counts as the system's own, so the state has to be the expected one.
bool is_own_row(const char* table, const std::string& local, const std::string& remote, const char* state) {
    const std::string ends = local + ' ' + remote + state;
    std::ifstream rows(table);
    std::string row;
    while (std::getline(rows, row)) {
        const std::size_t place = row.find(ends);
        if (place == std::string::npos) continue;
        std::istringstream rest(row.substr(place + ends.size()));
        std::string queues, timer, retransmits;
        uid_t user = 0;
        return rest >> queues >> timer >> retransmits >> user && user == ::geteuid();
    }
    return false;
}

}  // namespace

bool is_of_same_user(int connection) {
    sockaddr_storage own{};
    sockaddr_storage other{};
    socklen_t size = sizeof own;
    if (::getsockname(connection, reinterpret_cast<sockaddr*>(&own), &size) != 0) return false;
    if (own.ss_family == AF_UNIX) {
        ucred peer{};
        size = sizeof peer;
        return ::getsockopt(connection, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 &&
               peer.uid == ::geteuid();
    }
    size = sizeof other;
    if (::getpeername(connection, reinterpret_cast<sockaddr*>(&other), &size) != 0) return false;
    const End here = end_of(own);
    const End there = end_of(other);
    // A program may reach an address of IPv4 through a socket of IPv6, too.
    return (there.is_v4() && is_own_row("/proc/net/tcp", there.text(true), here.text(true), kEstablished)) ||
           is_own_row("/proc/net/tcp6", there.text(false), here.text(false), kEstablished);
}

bool is_served_by_same_user(std::uint16_t port) {
    End server{.port = port};
    server.address.s6_addr32[3] = htonl(INADDR_LOOPBACK);
    return is_own_row("/proc/net/tcp", server.text(true), End().text(true), kListening);
}

async::Task<SystemResult<async::Stream>> accept_same_user(async::Stream& listener) {
    for (;;) {
        co_await listener.readable();
        Descriptor client(::accept4(listener.descriptor(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
        if (client) {
            if (is_of_same_user(client.number())) co_return async::Stream(client.release());
        } else if (errno != EAGAIN && errno != ECONNABORTED && errno != EINTR) {
            co_return system_failure();
        }
    }
}

}  // namespace pelisto::platform
