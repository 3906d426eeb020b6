/*
 * Sends and receives bursts of datagrams through a UDP socket, where possible with one system call
 * for a whole burst. On the way out, the size of the datagrams and the congestion mark travel as
 * control messages; on the way in, they are read back from such messages into the Burst. If the
 * system refuses to cut up a burst, the port remembers that and sends datagrams singly. Errors
 * that the network returned are fetched from the socket's error queue once no data is waiting.
 * Received bytes lie in one buffer that the next receive overwrites.
 */
#include "quic/port.h"

#include "platform/network_interfaces.h"
#include "quic/udp_socket.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>

#include <linux/errqueue.h>
#include <netinet/udp.h>

namespace pelisto::quic {
namespace {

// What goes with a datagram besides its bytes: see cmsg(3).
class Control {
public:
    // The message points into this object from here on, so it has to live until the message is
    // sent.
    explicit Control(msghdr& message) : message_(message) {
        message.msg_control = space_.data();
        message.msg_controllen = 0;
    }

    // Appends one part. Its cmsg_len counts header and value, while the total grows by the padded
    // size, so that the next part is aligned. On a 64-bit system a two-byte value has a length of
    // 18 and takes 24 bytes; the two parts that send_once may add take 48 of the 64.
    template <class T>
    void add(int level, int type, T value) {
        auto* part = reinterpret_cast<cmsghdr*>(space_.data() + message_.msg_controllen);
        part->cmsg_level = level;
        part->cmsg_type = type;
        part->cmsg_len = CMSG_LEN(sizeof value);
        std::memcpy(CMSG_DATA(part), &value, sizeof value);
        message_.msg_controllen += CMSG_SPACE(sizeof value);
    }

private:
    msghdr& message_;
    alignas(cmsghdr) std::array<std::uint8_t, 64> space_{};
};

// Copies the value, since it need not be aligned for its type. T has to be the type that the
// kernel writes for this kind of part.
template <class T>
T value_of(const cmsghdr& part) {
    T value{};
    std::memcpy(&value, CMSG_DATA(&part), sizeof value);
    return value;
}

void read_control(const cmsghdr& part, Burst& burst) {
    constexpr std::uint8_t kCongestionBits = 3;
    const auto is = [&](int level, int type) { return part.cmsg_level == level && part.cmsg_type == type; };
    if (is(IPPROTO_UDP, UDP_GRO)) {
        // Replaces the length of the whole read, which receive_once has put there: 3000 bytes with
        // a value of 1200 are datagrams of 1200, 1200 and 600.
        burst.size = static_cast<std::size_t>(value_of<int>(part));
    } else if (is(IPPROTO_IP, IP_TOS)) {
        // IPv4 delivers one byte here, IPv6 below an int. The upper six bits are the traffic class
        // and are masked out.
        burst.congestion = value_of<std::uint8_t>(part) & kCongestionBits;
    } else if (is(IPPROTO_IPV6, IPV6_TCLASS)) {
        burst.congestion = value_of<int>(part) & kCongestionBits;
    } else if (is(IPPROTO_IP, IP_RECVERR) || is(IPPROTO_IPV6, IPV6_RECVERR)) {
        const auto error = value_of<sock_extended_err>(part).ee_errno;
        // A refused port sets both flags, an unreachable host or network only the second. Other
        // errors, such as EMSGSIZE, set neither.
        burst.closed = error == ECONNREFUSED;
        burst.refused = burst.closed || error == EHOSTUNREACH || error == ENETUNREACH;
    }
}

class UdpPort final : public Port {
public:
    explicit UdpPort(UdpSocket socket) : socket_(std::move(socket)) {
        // The transport finds out itself how large a packet may be: none is cut up on its way.
        socket_.set(IPPROTO_IP, IP_MTU_DISCOVER, IP_PMTUDISC_PROBE);
        // Puts ICMP errors into the error queue, which receive reads.
        socket_.set(IPPROTO_IP, IP_RECVERR, 1);
        socket_.set(IPPROTO_IP, IP_RECVTOS, 1);
        // A socket for IPv6 may carry IPv4 as well, so these options come on top of those above.
        if (socket_.has_v6()) {
            socket_.set(IPPROTO_IPV6, IPV6_MTU_DISCOVER, IPV6_PMTUDISC_PROBE);
            socket_.set(IPPROTO_IPV6, IPV6_RECVERR, 1);
            socket_.set(IPPROTO_IPV6, IPV6_RECVTCLASS, 1);
        }
        socket_.set(SOL_SOCKET, SO_RCVBUF, 4 << 20);
        socket_.set(SOL_SOCKET, SO_SNDBUF, 4 << 20);
        socket_.set(IPPROTO_UDP, UDP_GRO, 1);
    }

    // What can't be sent counts as lost, as on any network.
    bool send(const Burst& burst) override {
        // A single datagram needs no cutting up and takes this way even after bursts were given
        // up.
        if (takes_bursts_ || burst.bytes.size() <= burst.size) {
            const std::ptrdiff_t sent = send_once(burst);
            if (sent != -EIO || burst.bytes.size() <= burst.size) return !is_full(sent);
            takes_bursts_ = false;  // an interface on the way can't cut them up (UDP_SEGMENT, udp(7))
        }
        // Once a datagram has gone, the answer is true even if the next finds no room, since false
        // means that nothing was taken. If 3000 bytes in steps of 1200 get stuck at 1200, the last
        // two datagrams count as lost.
        for (std::size_t at = 0; at < burst.bytes.size(); at += burst.size) {
            Burst one = burst;
            one.bytes = burst.bytes.subspan(at, std::min(burst.size, burst.bytes.size() - at));
            if (is_full(send_once(one))) return at != 0;
        }
        return true;
    }

    // Data goes before errors. The error queue gives back the bytes of our own datagram, which
    // must not pass for something the peer sent, so they are dropped.
    std::optional<Burst> receive() override {
        if (const auto burst = receive_once(0)) return burst;
        auto returned = receive_once(MSG_ERRQUEUE);
        if (returned) returned->bytes = {};
        return returned;
    }

    async::Task<> readable() override { co_await socket_.readable(); }
    async::Task<> writable() override { co_await socket_.writable(); }
    async::Task<> network_changed() override { return changes_.next(); }

    std::vector<Address> addresses() const override {
        const Address local = socket_.local();
        // Bound to one address, it is reached there alone. All zeros mean every interface, and
        // their addresses get the port that the socket has.
        if (std::ranges::any_of(local.bytes(), [](std::uint8_t byte) { return byte != 0; })) return {local};
        std::vector<Address> result;
        for (const auto& interface : platform::network_interfaces()) {
            for (const Address& address : interface.addresses)
                result.push_back(address.with_port(local.port()));
        }
        return result;
    }

private:
    // An interface that drops something says ENOBUFS, and may go on so for ever.
    static bool is_full(std::ptrdiff_t sent) { return sent == -EAGAIN; }

    // Returns what the socket returned, a negative errno on failure.
    std::ptrdiff_t send_once(const Burst& burst) {
        iovec part{const_cast<std::uint8_t*>(burst.bytes.data()), burst.bytes.size()};
        msghdr message{};
        message.msg_iov = &part;
        message.msg_iovlen = 1;
        Control control(message);
        // Only for more than one datagram; a single one goes out as it is.
        if (burst.bytes.size() > burst.size)
            control.add(IPPROTO_UDP, UDP_SEGMENT, static_cast<std::uint16_t>(burst.size));
        if (burst.congestion != 0) {
            // The peer decides, not the socket: IPv4 has its own option for the mark.
            const bool v6 = burst.peer.is_v6();
            control.add(v6 ? IPPROTO_IPV6 : IPPROTO_IP, v6 ? IPV6_TCLASS : IP_TOS, int{burst.congestion});
        }
        // An error that is reported here may belong to an earlier datagram, for somebody else (IP_RECVERR).
        std::ptrdiff_t sent = -EINTR;
        // The first value only lets the loop begin. A full queue and ENOBUFS end it at once, and
        // whatever else fails is tried three times at most.
        for (int tries = 3; tries > 0 && sent < 0 && !is_full(sent) && sent != -ENOBUFS; --tries)
            sent = socket_.send(burst.peer, message);
        return sent;
    }

    std::optional<Burst> receive_once(int flags) {
        iovec part{buffer_.data(), buffer_.size()};
        alignas(cmsghdr) std::array<std::uint8_t, 512> control;
        msghdr message{};
        message.msg_iov = &part;
        message.msg_iovlen = 1;
        message.msg_control = control.data();
        message.msg_controllen = control.size();
        Burst burst;
        const std::ptrdiff_t size = socket_.receive(burst.peer, message, flags);
        if (size < 0) return std::nullopt;
        // Holds for a single datagram; read_control makes it smaller if the system has joined
        // several, so it has to run afterwards.
        burst.size = static_cast<std::size_t>(size);
        burst.bytes = ByteView(buffer_).first(burst.size);
        for (const cmsghdr* one = CMSG_FIRSTHDR(&message); one;
             one = CMSG_NXTHDR(&message, const_cast<cmsghdr*>(one)))
            read_control(*one, burst);
        return burst;
    }

    UdpSocket socket_;
    platform::NetworkChanges changes_;
    // Never becomes true again: one EIO for a burst settles it for this port.
    bool takes_bursts_ = true;
    Bytes buffer_ = Bytes(65'536);
};

}  // namespace

platform::SystemResult<std::shared_ptr<Port>> open_port(const Address& local) {
    auto socket = UdpSocket::open(local);
    if (!socket) return failure(socket);
    return std::make_shared<UdpPort>(std::move(*socket));
}

}  // namespace pelisto::quic
