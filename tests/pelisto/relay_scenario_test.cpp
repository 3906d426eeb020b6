/*
 * Puts two computers on separate networks that both reach the same cloud and relay, and works from
 * one on the other over ssh through Pelisto. A large file goes there and back and must return
 * unchanged, and the link that carried it must be one through the relay. The networks are laid
 * before the event loop runs, and the test is skipped where the system doesn't allow them.
 */
#include "async/async.h"
#include "tests/link/relayed_networks.h"
#include "tests/pelisto/two_computers.h"

#include <cstdlib>
#include <memory>

#include <gtest/gtest.h>

namespace pelisto {
namespace {

using async::Task;
using ipc::DesktopSnapshot;
using link::testing::OwnNetwork;
using link::testing::RelayedNetworks;
using testing::Computer;

// A computer on a network of its own, where the cloud can be reached as on every other one.
struct FarComputer {
    // The host reads "address:port", and the part before the colon is where the shell server is to
    // listen. Server, shells and computer are built in the order of their declaration, which this
    // relies on.
    FarComputer(std::string name, small_cloud::SmallCloud& cloud)
        : server(cloud),
          shells(server.host().substr(0, server.host().find(':'))),
          computer(PELISTO_FULL_PROGRAM, std::move(name), server.host()) {}

    small_cloud::HttpServer server;
    testing::ShellServer shells;
    Computer computer;
};

// Call this for one computer at a time: the relay's place goes into the environment of the whole
// test process, where the next call overwrites it. It is set before the computer begins, as a
// child inherits the environment of the moment it starts.
Task<std::unique_ptr<FarComputer>> begin(const OwnNetwork& network, quic::RelayPlace relay, std::string name,
                                         small_cloud::SmallCloud& cloud) {
    // Held until the coroutine returns, so it covers the making of the servers and the start of
    // the computer.
    const OwnNetwork::Visit visit(network);
    ::setenv("PELISTO_RELAY", relay.text().c_str(), 1);
    auto far = std::make_unique<FarComputer>(std::move(name), cloud);
    co_await far->computer.begin(cloud, far->shells.address + ":2222");
    co_return far;
}

Task<> work_from_elsewhere(const RelayedNetworks& networks) {
    const platform::testing::TestKeyring keyring;
    small_cloud::SmallCloud cloud;
    link::testing::RelayProgram relay;
    co_await relay.start();
    const auto desk = co_await begin(networks.desk, relay.at(networks.kSeenFromDesk), "Masa", cloud);
    const auto laptop = co_await begin(networks.laptop, relay.at(networks.kSeenFromLaptop), "Dizustu", cloud);

    // Both have to know of each other before one can be addressed by its identifier.
    const auto both = [](const DesktopSnapshot& now) { return now.fleet.devices.size() == 2; };
    co_await laptop->computer.see(both);
    const auto shown = co_await desk->computer.see(both);
    const std::string ssh =
        "ssh" + desk->shells.options_through_pelisto() + std::string(shown.local_device.text());
    const std::string sent = laptop->computer.desk.folder() / "sent";
    // Sends 20,000,000 random bytes to `cat` on the desk and compares what comes back with the
    // original. `cmp` is silent when they are equal, and the status of a pipeline is that of its
    // last command, so "= 0" is the whole output of a success.
    const std::string there_and_back =
        "head -c 20000000 /dev/urandom >" + sent + "; " + ssh + " cat <" + sent + " | cmp - " + sent;
    EXPECT_EQ(co_await testing::reach(laptop->computer, desk->computer, there_and_back, true), "= 0");

    // Both ends must say that the link is relayed; a direct one would mean that the networks
    // aren't apart.
    for (Computer* computer : {&desk->computer, &laptop->computer}) {
        const auto now = co_await computer->see(
            [](const DesktopSnapshot& it) { return it.fleet.active_links.size() == 1; });
        EXPECT_EQ(now.fleet.active_links.front().path, model::LinkPath::Relay);
    }
}

TEST(FarComputers, MeetAtTheRelay) {
    RelayedNetworks networks;
    if (!networks.lay_cables()) GTEST_SKIP() << "this system lets nobody make networks of his own";
    async::Loop().run(work_from_elsewhere(networks));
}

}  // namespace
}  // namespace pelisto
