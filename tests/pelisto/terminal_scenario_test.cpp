#include "async/async.h"
#include "base/file.h"
#include "ipc/client.h"
#include "platform/keyring_testing.h"
#include "tests/cloud/http.h"
#include "tests/pelisto/desk.h"

#include <gmock/gmock.h>

namespace pelisto {
namespace {

using async::Task;
using ipc::DesktopSnapshot;
using testing::Desk;
using testing::text;

// One of Ada's two computers.
struct Computer {
    Computer(std::string its_name, const std::string& cloud)
        : name(std::move(its_name)),
          desk(PELISTO_FULL_PROGRAM, cloud),
          browser(testing::open_pipe(desk.folder() / "page")) {}

    // Sets it up, with a shell server for others or without, and signs in.
    Task<> begin(small_cloud::SmallCloud& cloud, std::optional<std::string> ssh_server) {
        co_await desk.run({"init", desk.data});
        const std::filesystem::path path = desk.data + "/desktop.json";
        json::Value file = json::read_text<json::Value>(read_file(path, 1 << 20).value()).value();
        file["profile"] = name;  // both have one keyring
        file["device"]["name"] = name;
        if (ssh_server) {
            file["ssh_server"] = *ssh_server;
            file["receive_terminal"] = true;
        }
        EXPECT_TRUE(replace_file(path, json::write_text(file).value()));
        daemon.emplace(desk.start({"daemon", desk.data}));
        co_await desk.state("signed_out");
        co_await desk.run({"sign-in"});
        const auto page = co_await browser.read_line();
        co_await small_cloud::click(cloud, page.value());
        co_await desk.state("ready");
    }

    // What the desktop application is shown, once it is so.
    Task<DesktopSnapshot> see(std::function<bool(const DesktopSnapshot&)> holds) {
        const json::Value document = co_await desk.state([&](const json::Value& now) {
            const json::Value* desktop = now.find("desktop");
            return desktop && holds(json::read_tree<DesktopSnapshot>(*desktop).value());
        });
        co_return json::read_tree<DesktopSnapshot>(*document.find("desktop")).value();
    }

    std::string name;
    Desk desk;
    async::LineStream browser;
    std::optional<testing::Program> daemon;
};

// A real server for one key, on this machine alone. At its own address the port is free.
class ShellServer {
public:
    explicit ShellServer(std::string_view own_address) : address(std::string(own_address) + ":2222") {
        for (const char* key : {"host", "person"}) {
            run("ssh-keygen -q -t ed25519 -N '' -f '" + (folder_ / key).string() + "'");
        }
        run("cd '" + folder_.path().string() +
            "' && cp person.pub allowed && { [ $(id -u) != 0 ] || "
            "mkdir -p /run/sshd; }");
        EXPECT_TRUE(create_file(folder_ / "configuration",
                                "ListenAddress " + address + "\nHostKey " + (folder_ / "host").string() +
                                    "\nAuthorizedKeysFile " + (folder_ / "allowed").string() +
                                    "\nPidFile none\nStrictModes no\nSubsystem sftp internal-sftp\n"));
        process_.emplace(platform::Child::start(
                             "/usr/sbin/sshd", {"-D", "-E", folder_ / "log", "-f", folder_ / "configuration"})
                             .value());
    }

    // For ssh and scp.
    std::string options() const {
        return " -F none -o BatchMode=yes -o StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null "
               "-o LogLevel=ERROR -o IdentitiesOnly=yes -i '" +
               (folder_ / "person").string() + "' -o ProxyCommand=\"'$pelisto' ssh-proxy %h\" ";
    }

    const std::string address;

private:
    static void run(const std::string& command) { EXPECT_EQ(std::system(command.c_str()), 0) << command; }

    testing::TestFolder folder_;
    std::optional<platform::Child> process_;
};

// The two of them, which know each other.
struct Desks {
    Task<> begin() {
        co_await desk.begin(cloud, shells.address);
        co_await laptop.begin(cloud, std::nullopt);
        const auto both = [](const DesktopSnapshot& shown) { return shown.fleet.devices.size() == 2; };
        co_await laptop.see(both);
        const auto shown = co_await desk.see(both);
        host = shown.local_device.text();
    }

    // What a program on the laptop prints that reaches for the desk, when the person there says this.
    Task<std::string> reach(std::string program, std::string arguments, bool allow) {
        auto printed = async::start(laptop.desk.shell(program + shells.options() + arguments));
        const auto shown =
            co_await desk.see([](const DesktopSnapshot& now) { return !now.host.pending_consents.empty(); });
        const ui_core::PendingConsent& question = shown.host.pending_consents.at(0);
        EXPECT_EQ(question.peer_name, "Dizustu");
        EXPECT_EQ(question.module, model::SyncFeatureModule::Terminal);
        const auto answered = co_await ipc::request_action(
            desk.desk.socket, ipc::request::AnswerConsent{.id = std::stoull(question.id), .allow = allow});
        EXPECT_TRUE(answered) << answered.error();
        co_return co_await printed;
    }

    platform::testing::TestKeyring keyring;
    small_cloud::SmallCloud cloud;
    small_cloud::HttpServer server{cloud};
    ShellServer shells{server.host().substr(0, server.host().find(':'))};
    Computer desk{"Masa", server.host()};
    Computer laptop{"Dizustu", server.host()};
    std::string host;  // the desk, as the laptop knows it
};

Task<> work_on_the_other_computer() {
    Desks desks;
    co_await desks.begin();
    const std::string& host = desks.host;
    EXPECT_EQ(co_await desks.reach("ssh", host + " 'seq 100000 | tail -n 1; exit 7'", true), "100000\n= 7");
    EXPECT_THAT(co_await desks.reach("ssh", host + " true", false),
                ::testing::StartsWith("Pelisto · Request denied\n"));

    // 100 MB, unharmed.
    const std::string folder = desks.laptop.desk.folder().path();
    const std::string original = folder + "/original";
    const std::string copy = folder + "/copy";
    co_await desks.laptop.desk.shell("head -c 100000000 /dev/urandom >" + original);
    EXPECT_EQ(co_await desks.reach("scp", original + ' ' + host + ':' + copy, true), "= 0");
    EXPECT_EQ(co_await desks.laptop.desk.shell("cmp " + original + ' ' + copy), "= 0");

    // What is under way ends when the person says so, or when the other computer goes.
    for (const bool by_the_person : {true, false}) {
        auto work = async::start(desks.reach("ssh", host + " 'echo begun; sleep 1000'", true));
        const auto shown =
            co_await desks.desk.see([](const DesktopSnapshot& now) { return !now.privacy.empty(); });
        EXPECT_EQ(shown.privacy.at(0).text, "Dizustu bu bilgisayarda terminal kullanıyor");
        if (by_the_person) {
            const auto stopped = co_await ipc::execute(
                desks.desk.desk.socket, ipc::desktop_command::Feature(ipc::action_scope::Privacy(),
                                                                      shown.privacy.at(0).stop->id, {}));
            EXPECT_TRUE(stopped && stopped->privacy.empty());
        } else {
            desks.laptop.desk.signal_daemon(SIGTERM);
            co_await desks.desk.see([](const DesktopSnapshot& now) { return now.privacy.empty(); });
        }
        EXPECT_THAT(co_await work, ::testing::EndsWith("= 255"));
    }
}
TEST(Terminals, LeadToTheShellOfTheOtherComputer) {
    async::Loop().run(work_on_the_other_computer());
}

}  // namespace
}  // namespace pelisto
