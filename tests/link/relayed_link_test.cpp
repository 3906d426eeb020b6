#include "async/async.h"
#include "async/line_stream.h"
#include "base/testing.h"
#include "platform/child.h"
#include "tests/link/own_networks.h"

#include <csignal>
#include <cstdlib>

#include <gtest/gtest.h>

// Two devices that can't reach each other, and the relay between them as a program.
namespace pelisto::link {
namespace {

using namespace std::chrono_literals;
using async::Task;
using testing::LinkedDevices;
using testing::OwnNetwork;
using testing::Session;

constexpr std::size_t kBulk = 320;  // blocks: 20 MB

// On the network that this thread is in.
class RelayProgram {
public:
    RelayProgram() {
        ::setenv("STATE_DIRECTORY", folder_.path().c_str(), 1);
        ::setenv("PELISTO_RELAY_BYTES_A_SECOND", "1000000000", 1);
    }

    // What it prints, as a device at the other end of this address sees it.
    Task<> start() {
        auto started = platform::Child::start_with_output(PELISTO_RELAY_PROGRAM, {"4433"}).value();
        process_.emplace(std::move(started.process));
        async::LineStream output(std::move(started.output));
        const auto line = co_await output.read_line();
        place_ = quic::RelayPlace::parse(line.value_or("")).value();
    }
    quic::RelayPlace at(std::string address) const {
        quic::RelayPlace place = place_;
        place.host = std::move(address);
        return place;
    }

    Task<> end(int signal) {
        ::kill(process_->id(), signal);
        const int status = co_await process_->ended();
        EXPECT_EQ(status, signal == SIGTERM ? 0 : 128 + signal);
    }

private:
    pelisto::testing::TestFolder folder_;
    std::optional<platform::Child> process_;
    quic::RelayPlace place_;
};

struct Networks {
    bool lay_cables() {
        return desk.enter_new() && laptop.enter_new() && between.enter_new() &&
               desk.lay_cable("desk", "10.1.0.1/24", "10.1.0.2/24") &&
               laptop.lay_cable("laptop", "10.2.0.1/24", "10.2.0.2/24");
    }

    OwnNetwork desk;
    OwnNetwork laptop;
    OwnNetwork between;  // this thread's
};

Task<> move_after(const Networks& networks, Duration time) {
    co_await async::sleep(time);
    const bool moved = networks.desk.in(
        [] { return testing::run("ip address flush dev desk && ip address add 10.1.0.3/24 dev desk"); });
    EXPECT_TRUE(moved);
}

Task<std::shared_ptr<PeerLink>> connect(Session from, model::LinkPath path) {
    const auto link = co_await from->ensure_connected(LinkedDevices::id(2), false);
    EXPECT_EQ(link.value()->path(), path);
    co_return *link;
}

Task<> live(const Networks& networks) {
    RelayProgram relay;
    co_await relay.start();
    const Session desk = co_await testing::join(networks.desk, 1, relay.at("10.1.0.1"));
    const Session laptop = co_await testing::join(networks.laptop, 2, relay.at("10.2.0.1"));
    auto terminals = laptop->claim_feature(LinkFeature::Terminal, true);
    const async::Instant start = async::MonoClock::now();
    auto link = co_await connect(desk, model::LinkPath::Relay);
    EXPECT_LT(async::MonoClock::now() - start, 1s);

    {
        auto ends = co_await testing::open_stream(link, *terminals);
        const auto [sent, heard, moved] = co_await async::join(
            testing::send_blocks(ends.here.bytes(), kBulk), testing::count_blocks(ends.there.bytes(), kBulk),
            move_after(networks, 10ms));
        EXPECT_EQ(heard, kBulk);
    }

    // One that is told to end says so; after a crash, the devices are woken as the cloud does it.
    co_await relay.end(SIGTERM);
    co_await relay.start();
    link->close();
    co_await link->closed();
    link = co_await connect(desk, model::LinkPath::Relay);

    co_await relay.end(SIGKILL);
    co_await relay.start();
    link->close();
    co_await link->closed();
    const auto [again, answered] =
        co_await async::join(desk->on_wake(LinkedDevices::id(2)), laptop->on_wake(LinkedDevices::id(1)));
    EXPECT_TRUE(again && answered);

    // Now they come to one network.
    const bool laid =
        networks.desk.in([&] { return networks.laptop.lay_cable("home", "10.3.0.1/24", "10.3.0.2/24"); });
    EXPECT_TRUE(laid);
    co_await async::sleep(1s);
    (*again)->close();
    co_await (*again)->closed();
    co_await connect(desk, model::LinkPath::Direct);
}

TEST(RelayedLink, StandsWhereThereIsNoOtherWay) {
    Networks networks;
    if (!networks.lay_cables()) GTEST_SKIP() << "this system lets nobody make networks of his own";
    async::Loop loop;
    loop.run(live(networks));
}

}  // namespace
}  // namespace pelisto::link
