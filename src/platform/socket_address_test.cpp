/*
 * Checks the reading, sorting and converting of addresses with tables of texts, without opening a
 * socket. The tables favour values on both sides of a limit.
 */
#include "platform/socket_address.h"

#include <gtest/gtest.h>

namespace pelisto::platform {
namespace {

TEST(SocketAddress, TellsWhetherItIsOfThisMachine) {
    // A mapped address that comes as text stays IPv6 and so isn't loopback, whereas from_system
    // would make it IPv4.
    for (const auto& [text, loopback] :
         {std::pair("127.1.2.3:22", true), std::pair("[::1]:65535", true), std::pair("192.168.1.1:22", false),
          std::pair("[::ffff:127.0.0.1]:22", false), std::pair("[::2]:22", false)}) {
        const auto address = SocketAddress::parse(text);
        ASSERT_TRUE(address) << text;
        EXPECT_EQ(address->text(), text);
        EXPECT_EQ(address->is_loopback(), loopback) << text;
    }
}

TEST(SocketAddress, HasToBeComplete) {
    using namespace std::string_view_literals;
    // The sv literals keep their full length, so the null byte in one of them reaches parse. 65536
    // is one more than a port can hold.
    for (const auto text :
         {""sv, "127.0.0.1"sv, "127.0.0.1:"sv, "127.0.0.1:65536"sv, "127.0.0.1:-1"sv, "127.0.0.1:2 "sv,
          "127.1:22"sv, "localhost:22"sv, "::1:22"sv, "[::1]"sv, "[]:22"sv, "127.0.0.1\0:22"sv,
          "[fe80::1%]:22"sv, "[fe80::1%eth0]:22"sv, "127.0.0.1%1:22"sv}) {
        EXPECT_FALSE(SocketAddress::parse(text)) << text;
    }
}

TEST(SocketAddress, TellsWhetherItIsOfTheLocalNetwork) {
    // 172.31 and 172.32 lie on either side of the end of a private range. Port 0 rules out an
    // address that would pass otherwise.
    for (const auto& [text, local] :
         {std::pair("10.0.0.1:1", true), std::pair("172.31.0.1:1", true), std::pair("172.32.0.1:1", false),
          std::pair("192.168.1.5:5000", true), std::pair("192.168.1.5:0", false),
          std::pair("169.254.0.1:1", true), std::pair("127.0.0.1:1", true), std::pair("8.8.8.8:53", false),
          std::pair("[fe80::1%3]:5000", true), std::pair("[fdaa::1]:1", true), std::pair("[::1]:1", true),
          std::pair("[2001:db8::1]:1", false), std::pair("[::ffff:10.0.0.1]:1", false)}) {
        EXPECT_EQ(SocketAddress::parse(text)->is_local_network(), local) << text;
    }
}

TEST(SocketAddress, SurvivesTheCallsOfTheSystem) {
    for (const auto text : {"10.1.2.3:4", "[fe80::1%3]:5000", "[::1]:65535"}) {
        const auto address = *SocketAddress::parse(text);
        EXPECT_EQ(SocketAddress::from_system(address.for_system()), address);
        EXPECT_EQ(address.text(), text);
    }
    // The comparison looks at v6_ first, so the IPv4 address is less although its first byte is
    // greater.
    EXPECT_LT(*SocketAddress::parse("255.0.0.1:1"), *SocketAddress::parse("[::1]:1"));
}

}  // namespace
}  // namespace pelisto::platform
