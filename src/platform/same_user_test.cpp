/*
 * Checks over real TCP sockets who counts as the same user. is_let_in plays both ends of a
 * connection, and expect_own_visitors_alone runs it over mixes of IPv4 and IPv6: once as the
 * kernel is, once in a thread without netlink sockets, where the answer has to come from the
 * tables in /proc. The other tests cover the turns that accept_same_user leaves to other tasks,
 * and the owner of a listening port. Cases with a stranger run only as root, since the socket has
 * to be made as another user.
 */
#include "platform/same_user.h"

#include "async/async.h"
#include "platform/descriptor.h"

#include <array>
#include <cstddef>
#include <cstring>
#include <thread>
#include <vector>

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <netinet/in.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace pelisto::platform {
namespace {

constexpr uid_t kStranger = 65534;

struct Address {
    explicit Address(const char* text, in_port_t port = 0) {
        if (std::strchr(text, ':') == nullptr) {
            v4 = {.sin_family = AF_INET, .sin_port = port};
            ::inet_pton(AF_INET, text, &v4.sin_addr);
        } else {
            v6 = {.sin6_family = AF_INET6, .sin6_port = port};
            ::inet_pton(AF_INET6, text, &v6.sin6_addr);
        }
    }
    Descriptor socket() const { return Descriptor(::socket(any.sa_family, SOCK_STREAM | SOCK_CLOEXEC, 0)); }
    socklen_t size() const { return any.sa_family == AF_INET ? sizeof v4 : sizeof v6; }

    union {
        sockaddr any;
        sockaddr_in v4;
        sockaddr_in6 v6;
    };
};

struct Visit {
    const char* listens_at;
    const char* visits;
    uid_t user = ::geteuid();
    bool hangs_up = false;
    bool keeps_to_loopback = false;
};

// A socket belongs to whoever made it.
Descriptor socket_of(uid_t user, const Address& address) {
    const uid_t us = ::geteuid();
    EXPECT_EQ(::seteuid(user), 0);
    Descriptor socket = address.socket();
    EXPECT_EQ(::seteuid(us), 0);
    return socket;
}

// At a free port, which the address then has.
void listen(const Descriptor& listener, Address& address) {
    socklen_t size = address.size();
    EXPECT_EQ(::bind(listener.number(), &address.any, size), 0);
    EXPECT_EQ(::listen(listener.number(), SOMAXCONN), 0);
    EXPECT_EQ(::getsockname(listener.number(), &address.any, &size), 0);
}

bool is_let_in(const Visit& visit) {
    Address address(visit.listens_at);
    const Descriptor listener = address.socket();
    listen(listener, address);

    // The port lies at the same place in both kinds of address, so v4.sin_port also holds it for
    // an IPv6 listener.
    const Address there(visit.visits, address.v4.sin_port);
    Descriptor visitor = socket_of(visit.user, there);
    if (visit.keeps_to_loopback) {
        EXPECT_EQ(::setsockopt(visitor.number(), SOL_SOCKET, SO_BINDTODEVICE, "lo", sizeof "lo"), 0);
    }
    // The kernel completes the connection in the listener's queue, so connect returns before
    // accept is called and one thread is enough.
    EXPECT_EQ(::connect(visitor.number(), &there.any, there.size()), 0);
    const Descriptor connection(::accept(listener.number(), nullptr, nullptr));
    // Our end is then no longer established, so the answer has to be no although the visitor was
    // our own.
    if (visit.hangs_up) visitor.close();
    return is_of_same_user(connection.number());
}

// Most containers have none.
bool has_v6() {
    const Address loopback("::1");
    const Descriptor socket = loopback.socket();
    return ::bind(socket.number(), &loopback.any, loopback.size()) == 0;
}

void expect_own_visitors_alone() {
    EXPECT_TRUE(is_let_in({"127.0.0.1", "127.0.0.1"}));
    EXPECT_TRUE(is_let_in({"127.0.0.1", "::ffff:127.0.0.1"}));
    EXPECT_TRUE(is_let_in({"::ffff:127.0.0.1", "127.0.0.1"}));
    if (has_v6()) EXPECT_TRUE(is_let_in({"::1", "::1"}));
    EXPECT_TRUE(is_let_in({.listens_at = "127.0.0.1", .visits = "127.0.0.1", .keeps_to_loopback = true}));
    EXPECT_FALSE(is_let_in({.listens_at = "127.0.0.1", .visits = "127.0.0.1", .hangs_up = true}));
    if (::geteuid() != 0) return;
    EXPECT_FALSE(is_let_in({"127.0.0.1", "127.0.0.1", kStranger}));
    EXPECT_FALSE(is_let_in({"127.0.0.1", "::ffff:127.0.0.1", kStranger}));
    if (has_v6()) EXPECT_FALSE(is_let_in({"::1", "::1", kStranger}));
}

// From now on this thread gets no netlink sockets.
void lose_netlink() {
    // Jumps count from the next rule. A call other than socket skips 3 and lands on the last rule,
    // which allows it; socket with another family skips 1 and lands there too. Only socket with
    // AF_NETLINK falls through to the error.
    std::array<sock_filter, 6> rules{{
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_socket, 0, 3),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, args[0])),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, AF_NETLINK, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPROTONOSUPPORT),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    }};
    const sock_fprog program{.len = rules.size(), .filter = rules.data()};
    // Without this the kernel takes a filter only from a privileged caller.
    EXPECT_EQ(::prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    EXPECT_EQ(::prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
    EXPECT_LT(::socket(AF_NETLINK, SOCK_RAW, 0), 0);
}

TEST(SameUser, IsToldByTheVisitorsEnd) {
    EXPECT_FALSE(is_of_same_user(-1));
    expect_own_visitors_alone();
    // A filter can't be taken off again, so it goes on a thread that ends with it, and the thread
    // of the tests keeps netlink.
    std::jthread([] {
        lose_netlink();
        expect_own_visitors_alone();
    }).join();
    if (::geteuid() != 0) GTEST_SKIP() << "only root can play two persons";
}

async::Task<> count_turns(int& turns) {
    for (;; co_await async::yield()) ++turns;
}

async::Task<int> turns_until_a_visit(async::Stream& door) {
    int turns = 0;
    // count_turns never ends by itself, so only accept_same_user can end the wait.
    const auto first = co_await async::select(accept_same_user(door), count_turns(turns));
    EXPECT_EQ(first.index(), 0);
    co_return turns;
}

TEST(SameUser, LeavesOthersTheirTurnsWhileItTurnsPeopleAway) {
    Address address("127.0.0.1");
    Descriptor listener = address.socket();
    listen(listener, address);
    constexpr int kTurnedAway = 5;
    std::vector<Descriptor> visitors;
    // Six visitors connect before the loop starts. The first five have hung up, so each is
    // refused, and the yield after each refusal gives count_turns a turn: at least 5 in all. The
    // sixth stays open and is let in.
    for (int i = 0; i <= kTurnedAway; ++i) {
        visitors.push_back(address.socket());
        EXPECT_EQ(::connect(visitors.back().number(), &address.any, address.size()), 0);
        if (i < kTurnedAway) visitors.back().close();
    }
    async::Loop loop;
    async::Stream door(listener.release());
    EXPECT_GE(loop.run(turns_until_a_visit(door)), kTurnedAway);
}

bool is_served(uid_t user) {
    Address address("127.0.0.1");
    const Descriptor listener = socket_of(user, address);
    listen(listener, address);
    // The address holds the port in network order; the function takes it in the machine's own.
    return is_served_by_same_user(ntohs(address.v4.sin_port));
}

TEST(SameUser, IsToldByAServersPort) {
    EXPECT_TRUE(is_served(::geteuid()));
    EXPECT_FALSE(is_served_by_same_user(1));
    if (::geteuid() != 0) GTEST_SKIP() << "only root can play two persons";
    EXPECT_FALSE(is_served(kStranger));
}

}  // namespace
}  // namespace pelisto::platform
