#include "desktop/program.h"

#include "async/async.h"
#include "async/loop.h"
#include "base/environment.h"
#include "base/program.h"
#include "desktop/command_line.h"
#include "desktop/proofs.h"
#include "desktop/toolkit.h"
#include "desktop/window.h"
#include "ipc/client.h"
#include "platform/child.h"
#include "platform/desktop_look.h"
#include "platform/end_programs.h"
#include "platform/local_socket.h"
#include "platform/own_process.h"

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <exception>

namespace pelisto::desktop {
namespace {

using Done = Result<void, std::string>;

// How long the first window waits to hear whether the desktop is dark. Who has one answers at once.
constexpr Duration kLookLimit = std::chrono::milliseconds(250);

// How long the daemon may take to start and bring its window forward. Mostly that is a moment.
constexpr Duration kShowLimit = std::chrono::seconds(5);
constexpr Duration kStartPause = std::chrono::milliseconds(20);

Done start_daemon(const std::string& command) {
    const auto own = platform::program_file();
    if (!own) return std::unexpected("Kurulum dizini bulunamadı. " + own.error().message());
    const auto daemon = own->parent_path() / "pelisto";
    const auto started = platform::start_detached(daemon, {command});
    if (!started) return std::unexpected(daemon.string() + " başlatılamadı. " + started.error().message());
    return {};
}

// Who has named a socket has a daemon of their own behind it, to try something out. Another one would work
// on the person's real data.
Host::StartDaemon way_to_start_daemon() {
    if (environment_variable("PELISTO_SOCKET")) return {};
    return [] { return start_daemon("start"); };
}

// Whether the daemon, which is started if need be, has shown its own window: of that there is only one.
async::Task<bool> ask_for_window(std::filesystem::path socket, Host::StartDaemon start_daemon) {
    if (!platform::connect_to_local_socket(socket)) {
        if (!start_daemon || !start_daemon()) co_return false;
        while (!platform::connect_to_local_socket(socket)) co_await async::sleep(kStartPause);
    }
    if (!platform::is_served_on_our_screen(socket)) co_return false;
    const auto shown = co_await ipc::request_action(std::move(socket), ipc::request::Show());
    co_return shown.has_value();
}
async::Task<bool> ask_for_window() {
    auto asking = ask_for_window(platform::local_socket_path(), way_to_start_daemon());
    co_return (co_await async::with_timeout(kShowLimit, asking)).value_or(false);
}

// Carries out what the program was started for.
struct Program {
    ui_core::ReleaseProfile profile;
    async::Loop& loop;

    Done operator()(const order::ShowUsage&) const {
        std::fputs(kUsage, stdout);
        return {};
    }
    Done operator()(const order::OpenWindow& order) const {
        const Toolkit toolkit(Toolkit::Screen::Person);
        if (!toolkit.has_screen()) return std::unexpected("the application window could not be created");
        Window window(Desktop::open(order.mode, profile, load_appearance().value_or(Appearance())),
                      platform::local_socket_path(), loop.run(platform::desktop_look(kLookLimit)),
                      way_to_start_daemon());
        window.show();
        QApplication::exec();
        return {};
    }
    Done operator()(const order::ShowWindow&) const {
        if (loop.run(ask_for_window())) return {};
        return (*this)(order::OpenWindow());
    }
    Done operator()(const order::RenderProofs& order) const {
        const auto snapshot = loop.run(ipc::snapshot(platform::local_socket_path()));
        if (!snapshot) return std::unexpected(snapshot.error().text());
        const Toolkit toolkit(Toolkit::Screen::None);
        return render_proofs(*snapshot, profile, order.directory);
    }
    Done operator()(const order::StartService& order) const { return start_daemon(order.command); }
    Done operator()(const order::StopService&) const {
        loop.run(platform::end_programs({"pelisto-desktop", "pelisto"}));
        return {};
    }
};

Done carry_out(const std::vector<std::string>& arguments, ui_core::ReleaseProfile profile) {
    // Set, even to nothing, it wants pictures.
    const char* directory = std::getenv("PELISTO_PROOF_DIR");
    const auto order =
        read_command_line(arguments, directory ? std::optional<std::string>(directory) : std::nullopt);
    if (!order) return std::unexpected(order.error());
    async::Loop loop;
    return std::visit(Program{profile, loop}, *order);
}

}  // namespace

int run_program(const std::vector<std::string>& arguments, ui_core::ReleaseProfile profile) {
    std::signal(SIGPIPE, SIG_IGN);  // a daemon that goes away is an error with a text
    complete_environment();
    try {
        const Done done = carry_out(arguments, profile);
        if (done) return 0;
        print_failure(done.error());
    } catch (const std::exception& error) {
        print_failure(error.what());
    }
    return 1;
}

}  // namespace pelisto::desktop
