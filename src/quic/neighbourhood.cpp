#include "quic/neighbourhood.h"

#include "base/log.h"
#include "platform/network_interfaces.h"
#include "quic/udp_socket.h"

#include <algorithm>
#include <array>

namespace pelisto::quic {
namespace {

// Groups for local use, which need no registration: of 239.255.0.0/16 (RFC 2365, section 6.1) and of
// ff12::/16 (RFC 4291, section 2.7).
const Address kGroup = *Address::parse("239.255.80.76:47174");
const Address kGroupV6 = *Address::parse("[ff12::504c]:47174");
constexpr std::size_t kMostBytes = 512;  // ours are far shorter
constexpr Duration kTryAgain = std::chrono::seconds(30);

// The system gives the port to any program that wants one for a while, as they all do to ask something. Until
// it is free again, nobody is heard.
class Multicast final : public Neighbourhood {
public:
    Multicast() {
        if (const auto opened = open(); !opened) {
            log::warn("pelisto::quic", "Devices on the local network can't be found for now",
                      {{"error", opened.error().message()}});
        }
    }

    void send(ByteView datagram) override {
        if (!socket_) return;
        for (const platform::NetworkInterface& interface : interfaces_) {
            const auto is_v6 = [](const Address& address) { return address.is_v6(); };
            if (!std::ranges::all_of(interface.addresses, is_v6)) {
                socket_->set(IPPROTO_IP, IP_MULTICAST_IF, membership(interface.number));
                send_to(kGroup, datagram);
            }
            if (std::ranges::any_of(interface.addresses, is_v6)) {
                sockaddr_in6 group = kGroupV6.for_system();
                group.sin6_scope_id = interface.number;
                send_to(Address::from_system(group), datagram);
            }
        }
    }

    std::optional<Heard> receive() override {
        if (!socket_) return std::nullopt;
        iovec part{buffer_.data(), buffer_.size()};
        msghdr message{};
        message.msg_iov = &part;
        message.msg_iovlen = 1;
        Heard heard;
        const std::ptrdiff_t size = socket_->receive(heard.from, message);
        if (size < 0) return std::nullopt;
        heard.bytes = ByteView(buffer_).first(static_cast<std::size_t>(size));
        return heard;
    }

    async::Task<> readable() override {
        while (!socket_ && !open()) co_await async::sleep(kTryAgain);
        co_await socket_->readable();
    }

    // Joining a group twice does no harm, and the system leaves it by itself where an interface goes.
    void look_again() override {
        if (!socket_) return;
        interfaces_ = platform::network_interfaces();
        for (const platform::NetworkInterface& interface : interfaces_) {
            socket_->set(IPPROTO_IP, IP_ADD_MEMBERSHIP, membership(interface.number));
            if (!socket_->has_v6()) continue;
            const ipv6_mreq v6{kGroupV6.for_system().sin6_addr, interface.number};
            socket_->set(IPPROTO_IPV6, IPV6_JOIN_GROUP, v6);
        }
    }

private:
    platform::SystemResult<void> open() {
        auto socket = UdpSocket::open(Address().with_port(kGroup.port()), UdpSocket::Sharing::Port);
        if (!socket) return failure(socket);
        socket_ = std::move(*socket);
        look_again();
        return {};
    }

    static ip_mreqn membership(unsigned interface) {
        ip_mreqn membership{};
        std::ranges::copy(std::span(kGroup.bytes()).first<4>(),
                          reinterpret_cast<std::uint8_t*>(&membership.imr_multiaddr));
        membership.imr_ifindex = static_cast<int>(interface);
        return membership;
    }

    void send_to(const Address& group, ByteView datagram) {
        iovec part{const_cast<std::uint8_t*>(datagram.data()), datagram.size()};
        msghdr message{};
        message.msg_iov = &part;
        message.msg_iovlen = 1;
        socket_->send(group, message);  // an interface that can't has nobody to tell
    }

    std::optional<UdpSocket> socket_;
    std::vector<platform::NetworkInterface> interfaces_;
    std::array<std::uint8_t, kMostBytes> buffer_{};
};

}  // namespace

platform::SystemResult<Network> open_network(const Address& local) {
    auto neighbourhood = std::make_shared<Multicast>();  // first, or the port below might be the same
    auto port = open_port(local);
    if (!port) return failure(port);
    return Network{std::move(*port), std::move(neighbourhood)};
}

}  // namespace pelisto::quic
