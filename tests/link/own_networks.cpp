/*
 * Moves the calling thread between networks of the kernel and lays cables between them, so that
 * links run over real interfaces within one process. A thread is in one network at a time, and a
 * socket stays in the one where it was opened: enter_new() moves the thread for good, a Visit for
 * a scope, and join() opens the sockets of a session during such a visit. Commands run in the
 * network of the thread that starts them. The stream functions send numbered blocks and check them
 * at the other end.
 */
#include "tests/link/own_networks.h"

#include "async/async.h"

#include <cstdlib>
#include <cstring>
#include <tuple>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sched.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace pelisto::link::testing {
namespace {

using async::Task;
using platform::Descriptor;

// Lets whoever isn't root make networks, in a small world of his own. He stays who he is there: a shell
// server, for one, wouldn't start for a root who doesn't own the system. So this is nothing for root.
void allow_networks() {
    if (::getuid() == 0) return;
    // Read before unshare(), as in the new world no id is mapped yet and both would come back as
    // the overflow id.
    const std::string user = std::to_string(::getuid());
    const std::string group = std::to_string(::getgid());
    // The system refuses this to a process with several threads, so it has to come before any are
    // started.
    if (::unshare(CLONE_NEWUSER) != 0) return;
    const auto write = [](const char* path, const std::string& text) {
        const Descriptor file(::open(path, O_WRONLY));
        return ::write(file.number(), text.data(), text.size()) > 0;
    };
    // The order matters: without privileges, the group map is taken only once setgroups is denied.
    // A map such as 1000 1000 1 makes 1000 in here the 1000 out there, for one id.
    std::ignore = write("/proc/self/setgroups", "deny") &&
                  write("/proc/self/uid_map", user + " " + user + " 1") &&
                  write("/proc/self/gid_map", group + " " + group + " 1");

    // The commands that we start may do so, too.
    __user_cap_header_struct whose{.version = _LINUX_CAPABILITY_VERSION_3, .pid = 0};
    __user_cap_data_struct rights[_LINUX_CAPABILITY_U32S_3]{};
    ::syscall(SYS_capget, &whose, rights);
    // A program started by anyone but root loses its capabilities unless they are ambient, and
    // only what is inheritable can become ambient.
    rights[0].inheritable |= 1U << CAP_NET_ADMIN;
    ::syscall(SYS_capset, &whose, rights);
    ::prctl(PR_CAP_AMBIENT, PR_CAP_AMBIENT_RAISE, CAP_NET_ADMIN, 0, 0);
}

Task<LinkResult<Ed25519Seed>> key_of(int device) {
    co_return quic::testing::seed(device);
}

Bytes block(std::size_t number) {
    // Filled with its own number, so a block that is lost or out of place shows.
    Bytes block(1 << 16);
    for (std::size_t i = 0; i < block.size(); i += sizeof number)
        std::memcpy(&block[i], &number, sizeof number);
    return block;
}

}  // namespace

bool run(const std::string& command) {
    return std::system((command + " 2>/dev/null").c_str()) == 0;
}

// The way home is opened before the thread moves, so visits can nest. Nothing may co_await during
// one, or other tasks of this thread would run in that network.
OwnNetwork::Visit::Visit(const OwnNetwork& network)
    : home_(::open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC)) {
    EXPECT_EQ(::setns(network.network_.number(), CLONE_NEWNET), 0);
}

OwnNetwork::Visit::~Visit() {
    EXPECT_EQ(::setns(home_.number(), CLONE_NEWNET), 0);
}

bool OwnNetwork::enter_new() {
    // Succeeds at once for root, and for later networks once allow_networks() has done its work.
    if (::unshare(CLONE_NEWNET) != 0) {
        allow_networks();
        if (::unshare(CLONE_NEWNET) != 0) return false;
    }
    network_ = Descriptor(::open("/proc/thread-self/ns/net", O_RDONLY));  // commands inherit it
    return run("ip link set lo up");
}

bool OwnNetwork::lay_cable(const std::string& name, const std::string& address_here,
                           const std::string& address_there) const {
    const auto plug_in = [&name](const std::string& address) {
        return run("ip address add " + address + " dev " + name + " && ip link set " + name + " up");
    };
    // The far end is made in the other network, through the descriptor that the command inherits,
    // so one name serves both. Its address has to be set from inside, hence the visit.
    return run("ip link add " + name + " type veth peer name " + name + " netns /proc/self/fd/" +
               std::to_string(network_.number())) &&
           plug_in(address_here) && in([&] { return plug_in(address_there); });
}

Task<Session> join(const OwnNetwork& network, int device, std::optional<quic::RelayPlace> relay) {
    const LinkedDevices devices(2);
    // Refers to network, which has to live as long as the session may open sockets.
    const auto open = [&network](const quic::Address& local) {
        return network.in([&local] { return quic::open_network(local); });
    };
    auto session = co_await QuicLinkSession::bind(
        {.local = {.device_id = devices.id(device),
                   .capabilities = {model::KnownCapability("terminal.host.v1")},
                   .protocol_version = 1},
         .relay = std::move(relay)},
        {.key = [device] { return key_of(device); }, .network = open});
    const auto told = co_await session.value()->replace_fleet(devices.records());
    EXPECT_TRUE(told);
    co_return *session;
}

Task<> send_blocks(quic::Stream stream, std::size_t blocks) {
    for (std::size_t i = 0; i < blocks; ++i) {
        const auto written = co_await quic::write_all(stream, block(i));
        EXPECT_TRUE(written);
        if (!written) co_return;
    }
}

Task<std::size_t> count_blocks(quic::Stream stream, std::size_t blocks) {
    Bytes heard(1 << 16);
    for (std::size_t i = 0; i < blocks; ++i) {
        const auto size = co_await quic::read_all(stream, heard);
        // The index of the first bad block is the number of good ones before it.
        if (!size || *size != heard.size() || heard != block(i)) co_return i;
    }
    co_return blocks;
}

// The far session has to hold its claim already. Events that come before the stream are passed
// over.
Task<StreamEnds> open_stream(std::shared_ptr<PeerLink> link, FeatureSubscription& other) {
    auto here = co_await link->open_stream("term_1");
    auto offered = co_await other.next();
    std::optional<RouteEvent> event;
    while (!event || !std::holds_alternative<DataStream>(*event)) event = *co_await (*offered)->route.next();
    co_return StreamEnds{*std::move(here), std::get<DataStream>(*std::move(event))};
}

}  // namespace pelisto::link::testing
