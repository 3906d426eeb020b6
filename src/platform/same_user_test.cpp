#include "platform/same_user.h"

#include "platform/descriptor.h"

#include <cstring>

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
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
    EXPECT_EQ(::listen(listener.number(), 1), 0);
    EXPECT_EQ(::getsockname(listener.number(), &address.any, &size), 0);
}

bool is_let_in(const Visit& visit) {
    Address address(visit.listens_at);
    const Descriptor listener = address.socket();
    listen(listener, address);

    const Address there(visit.visits, address.v4.sin_port);
    Descriptor visitor = socket_of(visit.user, there);
    EXPECT_EQ(::connect(visitor.number(), &there.any, there.size()), 0);
    const Descriptor connection(::accept(listener.number(), nullptr, nullptr));
    if (visit.hangs_up) visitor.close();
    return is_of_same_user(connection.number());
}

TEST(SameUser, IsToldByTheVisitorsEnd) {
    EXPECT_TRUE(is_let_in({"127.0.0.1", "127.0.0.1"}));
    EXPECT_TRUE(is_let_in({"127.0.0.1", "::ffff:127.0.0.1"}));
    EXPECT_TRUE(is_let_in({"::ffff:127.0.0.1", "127.0.0.1"}));
    EXPECT_TRUE(is_let_in({"::1", "::1"}));
    EXPECT_FALSE(is_let_in({.listens_at = "127.0.0.1", .visits = "127.0.0.1", .hangs_up = true}));
    EXPECT_FALSE(is_of_same_user(-1));

    if (::geteuid() != 0) GTEST_SKIP() << "only root can play two persons";
    EXPECT_FALSE(is_let_in({"127.0.0.1", "127.0.0.1", kStranger}));
    EXPECT_FALSE(is_let_in({"127.0.0.1", "::ffff:127.0.0.1", kStranger}));
    EXPECT_FALSE(is_let_in({"::1", "::1", kStranger}));
}

bool is_served(uid_t user) {
    Address address("127.0.0.1");
    const Descriptor listener = socket_of(user, address);
    listen(listener, address);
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
