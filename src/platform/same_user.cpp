#include "platform/same_user.h"

#include "platform/descriptor.h"

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <optional>
#include <sstream>
#include <string>

#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

namespace pelisto::platform {
namespace {

// An address of IPv4 is a mapped one here: a program may reach it through a socket of IPv6, too.
struct End {
    in6_addr address{};
    std::uint16_t port = 0;

    bool is_v4() const { return IN6_IS_ADDR_V4MAPPED(&address) != 0; }
    // As the kernel's tables write it: the address in words of the machine's own order, then the port.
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

// Whatever stays within the machine goes through this network card, and a program may have bound its end to
// it. The kernel finds that end only if it is told the card.
constexpr unsigned kLoopback = 1;

struct Question {
    nlmsghdr header;
    inet_diag_req_v2 end;
};

Question question_about(const End& local, const End& remote) {
    Question question{.header = {.nlmsg_len = sizeof question,
                                 .nlmsg_type = SOCK_DIAG_BY_FAMILY,
                                 .nlmsg_flags = NLM_F_REQUEST},
                      .end = {.sdiag_family = AF_INET6, .sdiag_protocol = IPPROTO_TCP}};
    inet_diag_sockid& id = question.end.id;
    id.idiag_sport = htons(local.port);
    id.idiag_dport = htons(remote.port);
    std::ranges::copy(local.address.s6_addr32, id.idiag_src);
    std::ranges::copy(remote.address.s6_addr32, id.idiag_dst);
    if (local.is_v4()) {
        question.end.sdiag_family = AF_INET;
        id.idiag_src[0] = local.address.s6_addr32[3];
        id.idiag_dst[0] = remote.address.s6_addr32[3];
    }
    id.idiag_if = kLoopback;
    std::ranges::fill(id.idiag_cookie, INET_DIAG_NOCOOKIE);
    return question;
}

// Whether that end of a connection within the machine is open and belongs to this person. Nothing if the
// kernel doesn't know it or can't be asked: some have no `tcp_diag`.
std::optional<bool> ask_about(const End& local, const End& remote) {
    const Descriptor kernel(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_SOCK_DIAG));
    const Question question = question_about(local, remote);
    struct {
        nlmsghdr header;
        inet_diag_msg end;
    } answer;
    if (::send(kernel.number(), &question, sizeof question, 0) != sizeof question ||
        ::recv(kernel.number(), &answer, sizeof answer, 0) != sizeof answer ||
        answer.header.nlmsg_type != SOCK_DIAG_BY_FAMILY) {
        return std::nullopt;
    }
    return answer.end.idiag_state == TCP_ESTABLISHED && answer.end.idiag_uid == ::geteuid();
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

bool is_open(int connection) {
    tcp_info info{};
    socklen_t size = sizeof info;
    return ::getsockopt(connection, IPPROTO_TCP, TCP_INFO, &info, &size) == 0 &&
           info.tcpi_state == TCP_ESTABLISHED;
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
    const std::optional<bool> answer = ask_about(there, here);
    // Once the other end has gone, another program may have its port. Nor are the tables, which strangers can
    // make long, read for somebody who has left.
    if (!is_open(connection)) return false;
    if (answer) return *answer;
    return ((there.is_v4() && is_own_row("/proc/net/tcp", there.text(true), here.text(true), kEstablished)) ||
            is_own_row("/proc/net/tcp6", there.text(false), here.text(false), kEstablished)) &&
           is_open(connection);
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
            co_await async::yield();  // strangers may come without end
        } else if (errno != EAGAIN && errno != ECONNABORTED && errno != EINTR) {
            co_return system_failure();
        }
    }
}

}  // namespace pelisto::platform
