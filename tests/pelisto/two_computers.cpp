/*
 * Sets up two signed-in computers with their own daemons, a small cloud between them and an sshd,
 * all on one machine, and runs commands from one to the other while answering the question that
 * comes up there. The sshd starts with its object, the daemons in begin(), which also fills in
 * host and so has to be awaited before a command is built. Waiting is done through see(), which
 * returns the snapshot that met a condition.
 */
#include "tests/pelisto/two_computers.h"

#include "async/async.h"
#include "base/file.h"
#include "ipc/client.h"

#include <cstdlib>

#include <gtest/gtest.h>

namespace pelisto::testing {

using async::Task;
using ipc::DesktopSnapshot;

// browser opens a pipe in desk's folder, so desk must stay declared before it.
Computer::Computer(const std::filesystem::path& program, std::string its_name, const std::string& cloud)
    : name(std::move(its_name)),
      desk(program, cloud),
      browser(open_pipe(desk.folder() / "page")) {}

Task<> Computer::begin(small_cloud::SmallCloud& cloud, std::optional<std::string> ssh_server,
                       model::CapabilitySet capabilities) {
    co_await desk.run({"init", desk.data});
    // init has written this file; the changes go in before the daemon starts.
    const std::filesystem::path path = desk.data + "/desktop.json";
    json::Value file = json::read_text<json::Value>(read_file(path, 1 << 20).value()).value();
    file["profile"] = name;  // both have one keyring
    file["device"]["name"] = name;
    file["device"]["capabilities"] = json::write_tree(capabilities).value();
    if (ssh_server) {
        file["ssh_server"] = *ssh_server;
        file["receive_terminal"] = true;
    }
    EXPECT_TRUE(replace_file(path, json::write_text(file).value()));
    daemon.emplace(desk.start({"daemon", desk.data}));
    // The order matters from here: sign-in starts from signed_out and puts a page into the pipe,
    // and the click on that page leads to ready.
    co_await desk.state("signed_out");
    co_await desk.run({"sign-in"});
    const auto page = co_await browser.read_line();
    co_await small_cloud::click(cloud, page.value());
    co_await desk.state("ready");
}

Task<DesktopSnapshot> Computer::see(std::function<bool(const DesktopSnapshot&)> holds) {
    std::optional<DesktopSnapshot> shown;
    co_await desk.state([&](const json::Value& document) {
        const json::Value* desktop = document.find("desktop");
        if (!desktop) return false;
        // Stored before it is judged, so when the wait ends, shown is the very snapshot that held.
        // Documents without a desktop are passed over.
        shown = json::read_tree<DesktopSnapshot>(*desktop).value();
        return holds(*shown);
    });
    co_return *std::move(shown);
}

ShellServer::ShellServer(std::string_view own_address) : address(own_address) {
    const std::string folder = folder_.path();
    // Joined by && so that one failure fails the whole. sshd run by root wants /run/sshd; for
    // others the test before || succeeds and nothing is made.
    const std::string keys = "cd '" + folder +
                             "' && ssh-keygen -q -t ed25519 -N '' -f host && "
                             "ssh-keygen -q -t ed25519 -N '' -f person && "
                             "{ [ $(id -u) != 0 ] || mkdir -p /run/sshd; }";
    EXPECT_EQ(std::system(keys.c_str()), 0);
    // What the shell of whoever runs the test does when it starts, and may say then, is in their own home.
    EXPECT_TRUE(create_file(folder_ / "configuration",
                            "ListenAddress " + address + ":2222\nHostKey " + folder +
                                "/host\nAuthorizedKeysFile " + folder + "/person.pub\nSetEnv HOME=" + folder +
                                "\nPidFile none\nStrictModes no\nSubsystem sftp internal-sftp\n"));
    // -D keeps sshd in the foreground, so the child held here is the server itself and not a
    // parent that exits at once.
    process_.emplace(platform::Child::start("/usr/sbin/sshd",
                                            {"-D", "-E", folder + "/log", "-f", folder + "/configuration"})
                         .value());
}

std::string ShellServer::options() const {
    // The host key is new with each ShellServer, so it is neither checked nor kept. LogLevel=ERROR
    // silences the notice about a new host, which would end up in output the tests compare.
    return " -F none -o Port=2222 -o BatchMode=yes -o StrictHostKeyChecking=no "
           "-o UserKnownHostsFile=/dev/null -o LogLevel=ERROR -o IdentitiesOnly=yes -i '" +
           (folder_ / "person").string() + "' ";
}

std::string ShellServer::options_through_pelisto() const {
    // Inside the double quotes the outer shell still fills in $pelisto; the single quotes remain
    // for the shell that ssh starts, so a path with a space stays one word. ssh replaces %h with
    // the host.
    return options() + "-o ProxyCommand=\"'$pelisto' ssh-proxy %h\" ";
}

TwoComputers::TwoComputers(const std::filesystem::path& program)
    : shells(server.host().substr(0, server.host().find(':'))),
      desk(program, "Masa", server.host()),
      laptop(program, "Dizustu", server.host()) {}

Task<> TwoComputers::begin() {
    co_await desk.begin(cloud, shells.address + ":2222");
    co_await laptop.begin(cloud, std::nullopt);
    const auto both = [](const DesktopSnapshot& shown) { return shown.fleet.devices.size() == 2; };
    // Both must list two devices before one can reach the other.
    co_await laptop.see(both);
    const auto shown = co_await desk.see(both);
    host = shown.local_device.text();
}

Task<std::string> reach(Computer& from, Computer& to, std::string command, bool allow) {
    auto printed = async::start(from.desk.shell(std::move(command)));
    // The command runs on beside this. Whichever comes first, its end or a question, decides;
    // printed is awaited again below for the rest.
    auto event = co_await async::select(
        printed, to.see([](const DesktopSnapshot& now) { return !now.host.pending_consents.empty(); }));
    // The added words make an exact comparison fail and still show the output.
    if (event.index() == 0) co_return "Nobody was asked. " + std::get<0>(event);
    const ui_core::PendingConsent question = std::get<1>(event).host.pending_consents.at(0);
    EXPECT_EQ(question.peer_name, from.name);
    EXPECT_EQ(question.subject, "Bu bilgisayarda terminal açmak istiyor.");
    const auto answered = co_await ipc::request_action(
        to.desk.socket, ipc::request::AnswerConsent{.id = std::stoull(question.id), .allow = allow});
    EXPECT_TRUE(answered) << answered.error();
    std::string all = co_await printed;
    // Sizes count bytes, as erase does, so the letters beyond ASCII are no trouble; the 1 is the
    // line break.
    if (all.starts_with(kWait)) all.erase(0, kWait.size() + 1);
    co_return all;
}

}  // namespace pelisto::testing
