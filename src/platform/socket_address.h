#pragma once

#include "base/result.h"

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

namespace pelisto::platform {

struct InvalidSocketAddress {
    std::string_view text() const { return "invalid socket address syntax"; }
};

// Where a server listens: "127.0.0.1:22" or "[::1]:22". Never a name that would have to be looked up.
class SocketAddress {
public:
    SocketAddress() = default;  // 0.0.0.0:0
    static Result<SocketAddress, InvalidSocketAddress> parse(std::string_view text);

    std::string text() const;

    // Whether only programs of this machine get there.
    bool is_loopback() const;

    bool is_v6() const { return v6_; }
    const std::array<std::uint8_t, 16>& bytes() const { return bytes_; }  // the first 4 where it isn't v6
    std::uint16_t port() const { return port_; }

    bool operator==(const SocketAddress&) const = default;

private:
    std::array<std::uint8_t, 16> bytes_{};
    std::uint16_t port_ = 0;
    bool v6_ = false;
};

}  // namespace pelisto::platform
