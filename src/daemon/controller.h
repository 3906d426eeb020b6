#pragma once

#include "async/async.h"
#include "daemon/ui_request.h"
#include "engine/account_context.h"
#include "engine/fleet_engine.h"
#include "ipc/commands.h"
#include "model/capability.h"
#include "ui-core/release_profile.h"
#include "ui-core/ui_state.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>

namespace pelisto::daemon {

class DesktopConsent;
class SignIn;

// Locks every device of the fleet, for an account if there is one.
using LockFleet = std::function<async::Task<ipc::CommandResult<void>>(
    std::optional<engine::AccountContext> account, ui_core::Preferences preferences)>;

// Answers what people ask for over the local channel and from the tray, and keeps their preferences.
class Controller final : public ipc::Commands {
public:
    // What it works with. The daemon gives the same things to others.
    struct Parts {
        ui_core::ReleaseProfile profile{};
        std::optional<model::CapabilitySet> capabilities;  // of this device; none without a configuration

        std::shared_ptr<DesktopConsent> consent;
        std::shared_ptr<SignIn> sign_in;           // may be null: there is no client for it
        std::optional<engine::FleetHandle> fleet;  // none without a configuration
        async::WatchReader<std::optional<engine::AccountContext>> account;
        LockFleet lock_fleet;  // may be empty

        async::Sender<UiRequest> windows;
        async::WatchReader<json::Value> document;  // the state document
        // Set to have the state document made anew.
        std::shared_ptr<async::Watch<async::Unit>> refresh;

        std::filesystem::path preferences_path;
        async::Watch<ui_core::Preferences> preferences;  // with what is in that file
    };

    explicit Controller(Parts parts);

    const Parts& parts() const;

    async::Task<ipc::CommandResult<void>> execute(ipc::Request request) override;
    async::Task<ipc::CommandResult<json::Value>> desktop_command(json::Value command) override;
    async::Task<ipc::CommandResult<std::unique_ptr<ipc::SshStream>>> open_ssh(model::DeviceId peer) override;

private:
    struct State;
    struct Change;
    using Done = ipc::CommandResult<void>;

    async::Task<Done> present(bool popup);
    async::Task<Done> lock_all();
    async::Task<Done> set_module(ipc::request::SetModule wanted);
    Done start_google_sign_in();
    Done refuse_without_fleet() const;
    Done answer_consent(const ipc::request::AnswerConsent& answer);

    std::shared_ptr<State> state_;
};

}  // namespace pelisto::daemon
