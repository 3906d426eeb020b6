#include "platform/socket_address.h"

#include <gtest/gtest.h>

namespace pelisto::platform {
namespace {

TEST(SocketAddress, TellsWhetherItIsOfThisMachine) {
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
    for (const auto text :
         {""sv, "127.0.0.1"sv, "127.0.0.1:"sv, "127.0.0.1:65536"sv, "127.0.0.1:-1"sv, "127.0.0.1:2 "sv,
          "127.1:22"sv, "localhost:22"sv, "::1:22"sv, "[::1]"sv, "[]:22"sv, "127.0.0.1\0:22"sv}) {
        EXPECT_FALSE(SocketAddress::parse(text)) << text;
    }
}

}  // namespace
}  // namespace pelisto::platform
