#include "async/async.h"
#include "ipc/client.h"
#include "tests/pelisto/two_computers.h"

#include <csignal>

#include <gmock/gmock.h>

namespace pelisto {
namespace {

using async::Task;
using ipc::DesktopSnapshot;

Task<> work_on_the_other_computer() {
    testing::TwoComputers computers(PELISTO_FULL_PROGRAM);
    co_await computers.begin();
    const std::string& host = computers.host;
    EXPECT_EQ(co_await computers.reach("ssh", host + " 'seq 100000 | tail -n 1; exit 7'", true),
              "100000\n= 7");
    EXPECT_THAT(co_await computers.reach("ssh", host + " true", false),
                ::testing::StartsWith("Pelisto · Request denied\n"));

    // 100 MB, unharmed.
    const std::string folder = computers.laptop.desk.folder().path();
    const std::string original = folder + "/original";
    const std::string copy = folder + "/copy";
    co_await computers.laptop.desk.shell("head -c 100000000 /dev/urandom >" + original);
    EXPECT_EQ(co_await computers.reach("scp", original + ' ' + host + ':' + copy, true), "= 0");
    EXPECT_EQ(co_await computers.laptop.desk.shell("cmp " + original + ' ' + copy), "= 0");

    // What is under way ends when the person says so, or when the other computer goes.
    for (const bool by_the_person : {true, false}) {
        auto work = async::start(computers.reach("ssh", host + " 'echo begun; sleep 1000'", true));
        const auto shown =
            co_await computers.desk.see([](const DesktopSnapshot& now) { return !now.privacy.empty(); });
        EXPECT_EQ(shown.privacy.at(0).text, "Dizustu bu bilgisayarda terminal kullanıyor");
        if (by_the_person) {
            const auto stopped = co_await ipc::execute(
                computers.desk.desk.socket, ipc::desktop_command::Feature(ipc::action_scope::Privacy(),
                                                                          shown.privacy.at(0).stop->id, {}));
            EXPECT_TRUE(stopped && stopped->privacy.empty());
        } else {
            computers.laptop.desk.signal_daemon(SIGTERM);
            co_await computers.desk.see([](const DesktopSnapshot& now) { return now.privacy.empty(); });
        }
        EXPECT_THAT(co_await work, ::testing::EndsWith("= 255"));
    }
}
TEST(Terminals, LeadToTheShellOfTheOtherComputer) {
    async::Loop().run(work_on_the_other_computer());
}

}  // namespace
}  // namespace pelisto
