#pragma once

#include "async/task.h"
#include "base/digest.h"
#include "platform/socket_address.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace pelisto::quic {

// Where a relay is and which key it proves, written as "KEY@HOST:PORT": the key in hexadecimal digits, the
// host as a name or an address, one of IPv6 in brackets.
struct RelayPlace {
    Ed25519PublicKey key{};
    std::string host;
    std::uint16_t port = 0;

    static std::optional<RelayPlace> parse(std::string_view text);
    std::string text() const;

    // None if nobody knows the name. A name server may take its time.
    async::Task<std::vector<platform::SocketAddress>> addresses() const;
};

}  // namespace pelisto::quic
