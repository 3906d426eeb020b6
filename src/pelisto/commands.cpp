/*
 * Turns the words of a command line into one task to await. `carry_out` looks up the first word,
 * together with the number of words after it, in `kCommands` and calls the function of that row
 * with the first word taken off. The table has thus settled the argument count, and the functions
 * index `arguments` without checking it again. The daemon and the set-up run in this process,
 * while sign-in and device actions are requests sent to the local socket. A failure comes back as
 * text for the caller to print.
 */
#include "pelisto/commands.h"

#include "async/loop.h"
#include "base/json.h"
#include "base/program.h"
#include "base/text.h"
#include "ipc/client.h"
#include "pelisto/configuration.h"
#include "pelisto/installation.h"
#include "pelisto/run.h"
#include "pelisto/secure_shell_proxy.h"
#include "pelisto/self_install.h"
#include "pelisto/setup.h"
#include "platform/folder_lock.h"
#include "platform/local_socket.h"
#include "platform/own_process.h"

#include <algorithm>
#include <string_view>

namespace pelisto::program {
namespace {

using Done = Result<void, std::string>;
using Arguments = std::vector<std::string>;
using ui_core::ReleaseProfile;

constexpr const char* kUsage =
    "pelisto daemon <mutlak-veri-dizini>\n"
    "pelisto ssh-proxy <cihaz-kimliği>\n"
    "pelisto init <mutlak-veri-dizini>\n"
    "pelisto start [mutlak-veri-dizini]\n"
    "pelisto self-install\n"
    "pelisto self-uninstall\n"
    "pelisto sign-in\n"
    "pelisto device-action <cihaz-kimliği> <ring|open_terminal>\n";

async::Task<Done> print_usage(Arguments, ReleaseProfile) {
    co_return print(kUsage);
}

// Calls no `init` and gives `run` no installation folder, in contrast to `set_up_and_run`.
async::Task<Done> run_daemon(Arguments arguments, ReleaseProfile profile) {
    const std::filesystem::path data = arguments[0];
    if (!data.is_absolute()) co_return std::unexpected("Servis veri dizini için mutlak yol gerekli.");
    platform::leave_own_terminal();
    co_await run(data, std::nullopt, profile);
    co_return Done();
}

async::Task<Done> set_up_and_run(Arguments arguments, ReleaseProfile profile) {
    // A given path becomes the value of the result and not its error, which would need
    // `std::unexpected`.
    auto data = arguments.empty() ? data_dir() : arguments[0];
    if (!data) co_return failure(data);
    platform::leave_own_terminal();
    auto installation = install_dir();
    if (!installation) co_return failure(installation);
    // Which `Outcome` it was doesn't matter here: the daemon starts after a fresh desktop.json as
    // after one that was kept.
    auto outcome = init(*data, *installation, async::utc_now());
    if (!outcome) co_return failure(outcome);
    co_await run(*data, *installation, profile);
    co_return Done();
}

// For the entry that a desktop starts at each log-in. Whoever has the daemon of another session still has its
// screen and its keyring, which may be gone.
async::Task<Done> start_session(Arguments, ReleaseProfile profile) {
    auto data = data_dir();
    if (!data) co_return failure(data);
    co_await platform::end_owner_of_other_session(*data);
    // Without arguments this resolves `data_dir()` again, so the daemon runs on the same folder
    // that was just cleared of its other owner.
    co_return co_await set_up_and_run({}, profile);
}

async::Task<Done> set_up(Arguments arguments, ReleaseProfile) {
    auto installation = install_dir();
    if (!installation) co_return failure(installation);
    auto outcome = init(arguments[0], *installation, async::utc_now());
    if (!outcome) co_return failure(outcome);
    const std::string written = (std::filesystem::path(arguments[0]) / kConfigurationFile).string();
    co_return print((*outcome == Outcome::Written ? written : "Mevcut desktop.json korundu.") + '\n');
}

async::Task<Done> sign_in(Arguments, ReleaseProfile) {
    co_return co_await ipc::request_action(platform::local_socket_path(), ipc::request::GoogleSignIn());
}

async::Task<Done> start_device_action(Arguments arguments, ReleaseProfile) {
    if (!is_utf8(arguments[0])) co_return std::unexpected("Geçersiz cihaz kimliği");
    const auto device = model::DeviceId::parse(arguments[0]);
    if (!device) co_return std::unexpected(device.error().text());
    if (!is_utf8(arguments[1])) co_return std::unexpected("Geçersiz cihaz eylemi");
    // The bare word is taken as a JSON string value, not as JSON text, so `ring` needs no quotes
    // and the type's own JSON reading decides which words exist.
    const auto action = json::read_tree<ui_core::DeviceAction>(arguments[1]);
    if (!action) co_return std::unexpected(action.error().text());
    co_return co_await ipc::request_action(platform::local_socket_path(),
                                           ipc::request::DeviceAction{.device = *device, .action = *action});
}

async::Task<Done> relay_secure_shell(Arguments arguments, ReleaseProfile profile) {
    if (!is_utf8(arguments[0])) co_return std::unexpected("Geçersiz cihaz kimliği.");
    const auto device = model::DeviceId::parse(arguments[0]);
    if (!device) co_return std::unexpected(device.error().text());
    // Comes after the identifier's check, so a malformed identifier is reported as such under any
    // profile.
    if (!ui_core::runs_sync_engines(profile)) {
        co_return std::unexpected("Bu sürümde cihazlar arası SSH bağlantısı yok.");
    }
    co_return co_await proxy_stdio(*device);
}

async::Task<Done> install(Arguments, ReleaseProfile) {
    co_return co_await self_install();
}

async::Task<Done> uninstall(Arguments, ReleaseProfile) {
    co_return co_await self_uninstall();
}

async::Task<Done> refuse_command(Arguments, ReleaseProfile) {
    co_return std::unexpected("Geçersiz komut. Geçerli komutlar için pelisto --help.");
}

// `carry_out` hands back the task and returns before the work is done. The arguments are therefore
// passed by value: a reference to its local vector would dangle in the coroutine.
struct Command {
    std::string_view word;
    std::size_t arguments;
    async::Task<Done> (*carry_out)(Arguments arguments, ReleaseProfile profile);
};
// An optional argument takes one row for each count, as `start` shows. Word and count together
// pick the row, so `daemon` without a folder matches none and is refused.
constexpr Command kCommands[] = {
    {"-h", 0, print_usage},
    {"--help", 0, print_usage},
    {"daemon", 1, run_daemon},
    {"start", 0, set_up_and_run},
    {"start", 1, set_up_and_run},
    {"start-session", 0, start_session},  // nothing to type, so the usage doesn't name it
    {"init", 1, set_up},
    {"ssh-proxy", 1, relay_secure_shell},
    {"self-install", 0, install},
    {"self-uninstall", 0, uninstall},
    {"sign-in", 0, sign_in},
    {"device-action", 2, start_device_action},
};

}  // namespace

async::Task<Done> carry_out(std::vector<std::string> arguments, ReleaseProfile profile) {
    // No words, or a single one that isn't UTF-8, lead to the usage and not to a refusal.
    if (arguments.empty() || (arguments.size() == 1 && !is_utf8(arguments[0]))) {
        return print_usage({}, profile);
    }
    // Copied before the erase, which would otherwise overwrite or destroy the word that the search
    // compares. `start /data` becomes the word `start` with one argument left, which finds the
    // second `start` row.
    const std::string word = arguments[0];
    arguments.erase(arguments.begin());
    const auto* command = std::ranges::find_if(kCommands, [&](const Command& known) {
        return known.word == word && known.arguments == arguments.size();
    });
    if (command == std::end(kCommands)) return refuse_command({}, profile);
    return command->carry_out(std::move(arguments), profile);
}

}  // namespace pelisto::program
