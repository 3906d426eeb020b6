#include "async/async.h"
#include "base/file.h"
#include "link/devices_testing.h"
#include "platform/descriptor.h"

#include <cstdlib>
#include <cstring>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <pelisto/v1/terminal.pb.h>
#include <sched.h>
#include <unistd.h>

// Two devices on networks of their own, with a cable between them and nothing else: what the system itself
// does to real links.
namespace pelisto::link {
namespace {

using namespace std::chrono_literals;
using async::Task;
using platform::Descriptor;
using testing::LinkedDevices;
using Session = std::shared_ptr<QuicLinkSession>;

#if __has_feature(address_sanitizer)
constexpr std::size_t kBulk = 32 << 20;
#else
constexpr std::size_t kBulk = 512 << 20;  // each way
#endif

// A network that nothing leads to yet, which this thread is in from now on.
Descriptor enter_new_network() {
    if (::unshare(CLONE_NEWNET) != 0) return Descriptor(-1);
    return Descriptor(::open("/proc/self/ns/net", O_RDONLY));  // the commands below inherit it
}

// Whoever is not root becomes it in a small world of his own.
void become_root() {
    const std::string user = std::to_string(::getuid());
    const std::string group = std::to_string(::getgid());
    if (::unshare(CLONE_NEWUSER) != 0) return;
    const auto write = [](const char* path, const std::string& text) {
        const Descriptor file(::open(path, O_WRONLY));
        return ::write(file.number(), text.data(), text.size()) > 0;
    };
    std::ignore = write("/proc/self/setgroups", "deny") && write("/proc/self/uid_map", "0 " + user + " 1") &&
                  write("/proc/self/gid_map", "0 " + group + " 1");
}

bool run(const std::string& command) {
    return std::system((command + " 2>/dev/null").c_str()) == 0;
}

class TwoNetworks {
public:
    template <class F>
    auto in_other(F function) const {
        ::setns(other_.number(), CLONE_NEWNET);
        auto result = function();
        ::setns(first_.number(), CLONE_NEWNET);
        return result;
    }

    // Leaves this thread in the first one.
    bool lay_cable() {
        if (::getuid() != 0) become_root();
        other_ = enter_new_network();
        first_ = enter_new_network();
        if (!first_ || !other_) return false;
        return run("ip link add cable type veth peer name cable netns /proc/self/fd/" +
                   std::to_string(other_.number())) &&
               run("ip address add 10.77.0.1/24 dev cable && ip link set cable up") &&
               in_other([] { return run("ip address add 10.77.0.2/24 dev cable && ip link set cable up"); });
    }

private:
    Descriptor first_{-1};
    Descriptor other_{-1};
};

Task<LinkResult<Ed25519Seed>> key_of(int device) {
    co_return quic::testing::seed(device);
}

Task<Session> join(const TwoNetworks& networks, int device) {
    const LinkedDevices devices(2);
    const auto network = [&networks, device](const quic::Address& local) {
        return device == 1 ? quic::open_network(local)
                           : networks.in_other([&local] { return quic::open_network(local); });
    };
    auto session = co_await QuicLinkSession::bind(
        {.local = {.device_id = devices.id(device),
                   .capabilities = {model::KnownCapability("terminal.host.v1")},
                   .protocol_version = 1}},
        {.key = [device] { return key_of(device); }, .network = network});
    const auto told = co_await session.value()->replace_fleet(devices.records());
    EXPECT_TRUE(told);
    co_return *session;
}

double seconds_since(async::Instant start) {
    return std::chrono::duration<double>(async::MonoClock::now() - start).count();
}

// ---- Bytes that tell where they belong ----

Bytes block(std::size_t number) {
    Bytes block(1 << 16);
    for (std::size_t i = 0; i < block.size(); i += sizeof number)
        std::memcpy(&block[i], &number, sizeof number);
    return block;
}

Task<> send_blocks(quic::Stream stream) {
    for (std::size_t i = 0; i < kBulk >> 16; ++i) {
        const auto written = co_await quic::write_all(stream, block(i));
        EXPECT_TRUE(written);
        if (!written) co_return;
    }
}

Task<std::size_t> count_blocks(quic::Stream stream) {
    Bytes heard(1 << 16);
    for (std::size_t i = 0; i < kBulk >> 16; ++i) {
        const auto size = co_await quic::read_all(stream, heard);
        if (!size || *size != heard.size() || heard != block(i)) co_return i;
    }
    co_return kBulk >> 16;
}

Task<> move_after(Duration time) {
    co_await async::sleep(time);
    EXPECT_TRUE(run("ip address flush dev cable && ip address add 10.77.0.3/24 dev cable"));
}

Task<> live(const TwoNetworks& networks) {
    const LinkedDevices devices(2);
    const Session one = co_await join(networks, 1);
    Session other = co_await join(networks, 2);
    auto terminals = other->claim_feature(LinkFeature::Terminal, true);

    async::Instant start = async::MonoClock::now();
    const auto link = co_await one->ensure_connected(devices.id(2), false);
    EXPECT_TRUE(link) << link.error().text();
    if (!link) co_return;
    EXPECT_LT(seconds_since(start), 1) << "to find it";

    auto here = co_await (*link)->open_stream("term_1");
    auto offered = co_await terminals->next();
    std::optional<RouteEvent> event;
    while (!event || !std::holds_alternative<DataStream>(*event)) event = *co_await (*offered)->route.next();
    auto& there = std::get<DataStream>(*event);
    const auto [sent, answered, heard, heard_back, moved] =
        co_await async::join(send_blocks(here->bytes()), send_blocks(there.bytes()),
                             count_blocks(there.bytes()), count_blocks(here->bytes()), move_after(50ms));
    EXPECT_EQ(heard, kBulk >> 16);
    EXPECT_EQ(heard_back, kBulk >> 16);

    // Nobody hears it go.
    EXPECT_TRUE(run("ip link set cable down"));
    event.reset();
    offered = LinkResult<std::optional<FeatureLink>>();
    terminals = std::unexpected(LinkError(LinkError::Closed));
    other.reset();
    EXPECT_TRUE(run("ip link set cable up"));
    other = co_await join(networks, 2);
    start = async::MonoClock::now();
    const auto again = co_await one->on_wake(devices.id(2));
    EXPECT_TRUE(again) << again.error().text();
    EXPECT_LT(seconds_since(start), 1) << "to have it back";
    if (!again) co_return;

    auto records = devices.records();
    records[1].fields.revoked = true;
    start = async::MonoClock::now();
    const auto told = co_await one->replace_fleet(records);
    EXPECT_TRUE(told);
    const LinkError end = co_await (*again)->closed();
    EXPECT_EQ(end.kind, LinkError::Revoked);
    EXPECT_LT(seconds_since(start), 1);
}

TEST(TwoNetworks, HoldOneLink) {
    TwoNetworks networks;
    if (!networks.lay_cable()) GTEST_SKIP() << "this system lets nobody make networks of his own";
    async::Loop loop;
    loop.run(live(networks));
}

}  // namespace
}  // namespace pelisto::link
