/*
 * Runs the terminal engine as a feature of an account. serve_terminals puts one engine description
 * together, and the feature's run hands a copy of it to serve for the account at hand. serve takes
 * out what this device does not offer, adds the names of peers and waits for the engine to end,
 * then translates its error into the daemon's kind.
 */
#include "daemon/terminals.h"

#include "base/log.h"
#include "daemon/consent.h"
#include "model/device.h"
#include "terminal/terminal_engine.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <variant>

namespace pelisto::daemon {

using async::Task;
using engine::AccountContext;
using engine::EngineError;
using engine::EngineResult;
using model::DeviceId;
using terminal::TerminalEngine;

namespace {

constexpr std::string_view kTarget = "pelisto_desktop_platform::daemon::features";

EngineError error_of_feature(const engine::files::EngineError& error) {
    // The details go to the log here, because the general error at the end carries a fixed text.
    // Configuration texts and link errors are passed on.
    log::warn(kTarget, "Desktop file or terminal engine ended", {{"error", error.text()}});
    if (const auto* configuration = std::get_if<engine::files::EngineError::Configuration>(&error.cause)) {
        EngineError::LocalSetup setup("");
        setup.text = configuration->text;
        return setup;
    }
    if (const auto* link = std::get_if<engine::files::EngineError::Link>(&error.cause)) return *link;
    return EngineError::Temporary("desktop file or terminal engine failed");
}

std::string name_of(const std::vector<model::DeviceRecord>& devices, const DeviceId& id) {
    const auto device = std::ranges::find(devices, id, &model::DeviceRecord::id);
    // A device that is not in the list is called by its id, so there is a name in any case.
    return device == devices.end() ? std::string(id.text()) : device->display_name();
}

terminal::AskConsent ask(std::shared_ptr<DesktopConsent> consent) {
    return [consent = std::move(consent)](DeviceId peer, std::string peer_name) {
        return consent->ask(peer, std::move(peer_name), "terminal",
                            "Bu bilgisayarda terminal açmak istiyor.");
    };
}

Task<EngineResult<void>> serve(AccountContext account, TerminalEngine engine) {
    if (!account.link) co_return std::unexpected(EngineError::LocalSetup("terminals need links to devices"));
    // Without the host capability nobody is let in here: both the question and the server go. The
    // routes stay, so this device can still reach terminals elsewhere.
    if (!account.local.has(kTerminalHost)) {
        engine.consent = nullptr;
        engine.ssh_server.reset();
    }
    // Looks the name up when it is asked for, not once at the start.
    engine.peer_name = [devices = account.devices](const DeviceId& peer) {
        return name_of(devices.get(), peer);
    };
    const auto ended = co_await TerminalEngine::run(std::move(engine), account.link);
    if (!ended) co_return std::unexpected(error_of_feature(ended.error()));
    co_return EngineResult<void>();
}

}  // namespace

engine::AccountFeature serve_terminals(Terminals terminals, std::shared_ptr<DesktopConsent> consent,
                                       std::optional<platform::SocketAddress> ssh_server) {
    const TerminalEngine engine{.ssh_server = ssh_server,
                                .consent = consent ? ask(std::move(consent)) : terminal::AskConsent(),
                                .admin = std::move(terminals.admin),
                                .routes = std::move(terminals.routes)};
    // Each run gets its own copy, so what serve clears for one account is there again for the
    // next.
    return {.name = "terminal",
            .run = [engine](AccountContext account) { return serve(std::move(account), engine); }};
}

}  // namespace pelisto::daemon
