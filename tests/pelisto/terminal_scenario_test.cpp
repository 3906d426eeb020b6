/*
 * Drives ssh, scp and ssh-proxy from a laptop to a desk, both on this machine, and checks what
 * they print and how they exit. One coroutine takes the steps in order on the same TwoComputers,
 * and later steps lean on earlier ones: the file made as input for the proxy is copied again
 * further down, and the refusal comes last, once the laptop has a daemon again.
 */
#include "async/async.h"
#include "ipc/client.h"
#include "tests/pelisto/two_computers.h"

#include <csignal>
#include <functional>

#include <gmock/gmock.h>

namespace pelisto {
namespace {

using async::Task;
using ipc::DesktopSnapshot;

Task<> work_on_the_other_computer() {
    testing::TwoComputers computers(PELISTO_FULL_PROGRAM);
    co_await computers.begin();
    const std::string& host = computers.host;
    const std::string ssh = "ssh" + computers.shells.options_through_pelisto() + host;
    const std::string scp = "scp" + computers.shells.options_through_pelisto();
    // ssh exits with the status of the remote command, so the 7 has to come through along with the
    // end of the output.
    EXPECT_EQ(co_await computers.reach(ssh + " 'seq 100000 | tail -n 1; exit 7'", true), "100000\n= 7");

    // 100 MB, unharmed.
    const std::string folder = computers.laptop.desk.folder().path();
    const std::string original = folder + "/original";
    const std::string copy = folder + "/copy";
    // Random bytes don't repeat, so a block that is lost, doubled or out of place shows up in cmp.
    co_await computers.laptop.desk.shell("head -c 100000000 /dev/urandom >" + original);
    EXPECT_EQ(co_await computers.reach(scp + original + ' ' + host + ':' + copy, true), "= 0");
    EXPECT_EQ(co_await computers.laptop.desk.shell("cmp " + original + ' ' + copy), "= 0");

    // Whatever the proxy has for input. Who says nothing, or nonsense, is sent away by the server, and a pipe
    // that stays open keeps nobody.
    const async::LineStream pipe = testing::open_pipe(folder + "/pipe");
    co_await computers.laptop.desk.shell("echo nonsense | tee " + folder + "/file >" + folder + "/pipe");
    for (const std::string& input : {std::string("/dev/null"), folder + "/file", folder + "/pipe"}) {
        const std::string proxy = "\"$pelisto\" ssh-proxy " + host + " <" + input;
        EXPECT_THAT(co_await computers.reach(proxy, true),
                    ::testing::AllOf(::testing::StartsWith("SSH-2.0-"), ::testing::EndsWith("\n= 0")))
            << input;
    }

    // Who gives up while the person there is being asked can try again at once.
    const auto is_asked = [](const DesktopSnapshot& now) { return !now.host.pending_consents.empty(); };
    {
        // The end of this block is the giving up: it destroys given_up, after the question has
        // been seen on the desk.
        testing::Program given_up = computers.laptop.desk.start({"ssh-proxy", host});
        co_await computers.desk.see(is_asked);
        EXPECT_EQ(co_await given_up.line(), testing::kWait);
    }
    // reach() answers the first question it finds. Without this wait that could be the old one,
    // and the new command would stay unanswered.
    co_await computers.desk.see(std::not_fn(is_asked));
    EXPECT_EQ(co_await computers.reach(ssh + " true", true), "= 0");

    // What is under way, whatever else there is through it and beside it, ends when the person says so, or
    // when the other computer goes.
    const std::string& address = computers.shells.address;
    const std::string with_port = " -L " + address + ":2223:" + address + ":2222";
    // ssh keeps the first value it gets for an option, so Port=2223 must stand before options(),
    // which sets 2222. The further attempts give the forwarding ssh time to open the port.
    const std::string through_port =
        "ssh -o Port=2223 -o ConnectionAttempts=10" + computers.shells.options() + address;
    const auto is_used = [](const DesktopSnapshot& now) { return now.privacy.size() == 1; };
    // The round that ends the laptop's daemon comes second, because the first needs it running.
    for (const bool by_the_person : {true, false}) {
        co_await computers.desk.see(std::not_fn(is_used));
        auto work = async::start(computers.reach(ssh + with_port + " 'sleep 30'", true));
        co_await computers.desk.see(is_used);
        EXPECT_EQ(co_await computers.reach(scp + folder + "/file " + host + ':' + copy, true), "= 0");
        EXPECT_EQ(co_await computers.laptop.desk.shell(through_port + " 'seq 100000 | tail -n 1'"),
                  "100000\n= 0");
        const auto shown = co_await computers.desk.see(is_used);
        EXPECT_EQ(shown.privacy.at(0).text, "Dizustu bu bilgisayarda terminal kullanıyor");
        if (by_the_person) {
            const auto stopped = co_await ipc::execute(
                computers.desk.desk.socket, ipc::desktop_command::Feature(ipc::action_scope::Privacy(),
                                                                          shown.privacy.at(0).stop->id, {}));
            EXPECT_TRUE(stopped && stopped->privacy.empty());
        } else {
            computers.laptop.desk.signal_daemon(SIGTERM);
            co_await computers.desk.see(std::not_fn(is_used));
        }
        // 255 is ssh's own status for a broken connection; a sleep that ran to its end would give
        // 0.
        EXPECT_THAT(co_await work, ::testing::EndsWith("= 255"));
    }

    // Who has said no isn't asked again at once.
    testing::Desk& laptop = computers.laptop.desk;
    // The last round ended the daemon. The new one has the same data and gets to ready without
    // another sign-in.
    computers.laptop.daemon.emplace(laptop.start({"daemon", laptop.data}));
    co_await laptop.state("ready");
    const auto denied = ::testing::HasSubstr("Pelisto · Request denied\n");
    EXPECT_THAT(co_await computers.reach(ssh + " true", false), denied);
    // Through the plain shell, since no question is expected that reach() could answer.
    EXPECT_THAT(co_await laptop.shell(ssh + " true"), denied);
}
TEST(Terminals, LeadToTheShellOfTheOtherComputer) {
    async::Loop().run(work_on_the_other_computer());
}

}  // namespace
}  // namespace pelisto
