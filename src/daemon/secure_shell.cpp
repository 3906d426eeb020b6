/*
 * Opens a terminal stream to a peer for a local SSH client and then passes data both ways.
 * open_ssh checks the switches on this device and the peer's record before it asks for a link,
 * waits its turn among the questions to that peer, claims a route and opens the stream. The stream
 * it returns carries nothing until relay is called, which lasts until the bridge ends.
 */
#include "base/log.h"
#include "daemon/controller.h"
#include "model/device.h"
#include "terminal/bridge.h"
#include "terminal/terminal_client.h"

#include <algorithm>
#include <string_view>
#include <utility>

// A way from a program on this machine to the secure shell of another device. Its texts are for the SSH
// client, which shows them as they are.
namespace pelisto::daemon {

using async::Task;
using engine::AccountContext;
using ipc::SshStream;
using model::DeviceId;

namespace {

class OpenSshStream final : public SshStream {
public:
    explicit OpenSshStream(link::DataStream stream) : stream_(std::move(stream)) {}

    // Finishes normally even when the bridge reports an error: the reason goes to the debug log,
    // and the caller is not told.
    Task<> relay(async::Stream client, std::string received) override {
        const auto ended = co_await terminal::bridge(std::move(received), client, stream_);
        if (!ended) {  // mostly one side that has left
            log::debug("pelisto_desktop_platform::daemon", "Secure shell ended",
                       {{"reason", ended.error().text()}});
        }
    }

private:
    link::DataStream stream_;
};

// False for a peer that is not in the list, so an empty list offers nothing.
bool hosts_terminals(const std::vector<model::DeviceRecord>& devices, const DeviceId& peer) {
    return std::ranges::any_of(devices, [&](const model::DeviceRecord& device) {
        return device.id == peer && !device.fields.revoked && device.has(kTerminalHost);
    });
}

}  // namespace

Task<ipc::CommandResult<std::unique_ptr<SshStream>>> Controller::open_ssh(DeviceId peer) {
    if (!parts_.terminals) co_return std::unexpected("Terminal engine is unavailable");
    if (!parts_.account.get()) co_return std::unexpected("No active account");
    // A copy, so that the checks and the link below use one account context even if another
    // becomes active during a wait.
    const AccountContext account = *parts_.account.get();
    const ui_core::Preferences& preferences = parts_.settings->preferences().get();
    // All three must be on: the module, the host toggle under the peer's id, and the client toggle
    // under this device's own id.
    if (!preferences.modules.contains(model::SyncFeatureModule::Terminal) ||
        !preferences.toggles.is_enabled(peer, kTerminalHost) ||
        !preferences.toggles.is_enabled(account.local.id, kTerminalClient)) {
        co_return std::unexpected("Terminal access is disabled");
    }
    if (!hosts_terminals(account.devices.get(), peer)) {
        co_return std::unexpected("Device does not offer a terminal");
    }
    if (!account.link) co_return std::unexpected("Device link is unavailable");
    const auto link = co_await account.link->ensure_connected(peer, true);
    if (!link) co_return std::unexpected(link.error().text());

    const link::LinkLease lease = (*link)->lease();

    // The peer refuses a question while its person has another one of ours to answer.
    ShellQuestions& questions = shell_questions_[peer];
    // Held until the stream is open or has failed, so a second call for the same peer waits here;
    // another peer has its own entry. Only with the turn in hand does the loop wait for the
    // withdrawals that are left.
    const auto turn = co_await questions.turn.lock();
    while (questions.withdrawals.size() > 0) co_await questions.withdrawals.next();

    engine::ClientRoutes routes = parts_.terminals->routes;
    auto route = routes.claim(*link);
    if (!route) co_return std::unexpected(route.error().text());
    auto stream = co_await terminal::open(*link, *route, questions.withdrawals);
    if (!stream) co_return std::unexpected(stream.error().text());
    co_return std::make_unique<OpenSshStream>(*std::move(stream));
}

}  // namespace pelisto::daemon
