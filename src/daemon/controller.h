#pragma once

#include "async/async.h"
#include "async/pause.h"
#include "daemon/arrangement.h"
#include "daemon/settings.h"
#include "daemon/terminals.h"
#include "daemon/ui_request.h"
#include "engine/account_context.h"
#include "fleet/fleet_handle.h"
#include "ipc/commands.h"
#include "ipc/state_document.h"
#include "model/signed_in_user.h"
#include "ui-core/intent.h"
#include "ui-core/release_profile.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

namespace pelisto::daemon {

class DesktopConsent;
class OfflineAccount;
class SignIn;

// Answers what people ask for over the local channel and from the tray. Requests of the channel stand here,
// what the desktop application has done for a person in desktop_commands.cpp, and the way to another device's
// secure shell in secure_shell.cpp.
class Controller final : public ipc::Commands {
public:
    // What it acts on. Null or empty is what this installation doesn't have.
    struct Parts {
        ui_core::ReleaseProfile profile{};
        std::optional<std::string> privacy_policy;  // its address
        std::shared_ptr<Settings> settings;
        std::shared_ptr<DesktopConsent> consent;
        std::shared_ptr<SignIn> sign_in;
        std::shared_ptr<OfflineAccount> offline;
        async::Comeback comeback;
        std::optional<fleet::FleetHandle> fleet;
        std::optional<Terminals> terminals;
        async::Sender<UiRequest> windows;

        async::WatchReader<std::optional<model::SignedInUser>> user;
        async::WatchReader<std::optional<engine::AccountContext>> account;
        async::WatchReader<std::optional<AccountMap>> arrangement;
        async::WatchReader<ipc::StateDocument> document;
    };

    explicit Controller(Parts parts) : parts_(std::move(parts)) {}

    async::Task<ipc::CommandResult<void>> execute(ipc::Request request) override;
    async::Task<ipc::CommandResult<ipc::DesktopSnapshot>> desktop_command(json::Value command) override;
    async::Task<ipc::CommandResult<std::unique_ptr<ipc::SshStream>>> open_ssh(model::DeviceId peer) override;

private:
    using Done = ipc::CommandResult<void>;
    using Answer = ipc::CommandResult<ipc::DesktopSnapshot>;

    // ---- Requests of the channel ----
    async::Task<Done> answer(ipc::request::Show request);
    async::Task<Done> answer(ipc::request::ToggleSyncManager request);
    async::Task<Done> answer(ipc::request::GoogleSignIn request);
    async::Task<Done> answer(ipc::request::LockAll request);
    async::Task<Done> answer(ipc::request::DeviceAction request);
    async::Task<Done> answer(ipc::request::AnswerConsent request);
    async::Task<Done> answer(ipc::request::SetModule request);
    async::Task<Done> answer(ipc::request::SetCapability request);
    async::Task<Done> answer(ipc::request::ViewerInput request);
    async::Task<Done> answer(ipc::request::ViewerRelease request);
    template <class Other>
    async::Task<Done> answer(Other request);  // what the channel's server answers itself

    async::Task<Done> present(bool popup);
    async::Task<Done> set_capability(ui_core::intent::SetCapability change);

    // The fleet as it is, for decisions about it. Its time is when it was read, not that of the clock.
    struct Situation {
        engine::AccountContext account;
        ui_core::FleetSnapshot fleet;
        Timestamp now;
    };
    Result<Situation, std::string> situation() const;

    // The preferences with one capability of one node switched.
    Result<ui_core::Preferences, std::string> with_capability(const Situation& now,
                                                              const ui_core::Preferences& preferences,
                                                              ui_core::intent::SetCapability change) const;

    // ---- What the desktop application has done, and what it shows then ----
    async::Task<Answer> apply(ipc::desktop_command::Apply command);
    async::Task<Answer> apply(ipc::desktop_command::BatteryHistory command);
    async::Task<Answer> apply(ipc::desktop_command::Setup command);
    async::Task<Answer> apply(ipc::desktop_command::Feature command);
    async::Task<Answer> apply(ipc::PreferenceChange change, std::optional<ipc::DesktopEffect> effect);
    async::Task<Answer> apply(ui_core::effect::ChangeArrangement effect);
    async::Task<Answer> apply(ui_core::effect::RenameDevice effect);
    async::Task<Answer> apply(ui_core::effect::RenameAccessory effect);
    async::Task<Answer> apply(ui_core::effect::RevokeDevice effect);
    async::Task<Answer> apply(ui_core::effect::DeleteAccessory effect);
    async::Task<Answer> apply(ui_core::effect::Activate effect);
    async::Task<Answer> apply(ui_core::effect::AnswerConsent effect);
    template <class Other>
    async::Task<Answer> apply(Other effect);  // what this daemon can't do

    // The actions of the screens that it describes itself (screens.h).
    struct ScreenAction;
    async::Task<Answer> refresh_fleet(std::string);
    async::Task<Answer> revoke_peer(std::string device);
    async::Task<Answer> open_privacy_policy(std::string);
    async::Task<Answer> stop_terminal(std::string session);
    async::Task<Answer> switch_settings_sync(std::string value);
    async::Task<Answer> switch_alerts(std::string value);
    async::Task<Answer> sign_out(std::string);
    async::Task<Answer> delete_account(std::string);
    async::Task<Answer> clear_offline_account(std::string);

    // Has the fleet engine make an edit, then waits until it shows.
    async::Task<Answer> edit_fleet(fleet::FleetEdit edit);
    async::Task<Answer> revoke(fleet::fleet_edit::RevokeDevice edit);
    using Shows = std::function<bool(const ipc::DesktopSnapshot& desktop)>;
    async::Task<Answer> wait_for(Shows shows) const;
    Answer current() const;

    struct ShellQuestions {
        async::Mutex turn;
        async::TaskSet<> withdrawals;  // for people here who have given up
    };

    const Parts parts_;
    async::Mutex editing_fleet_;
    async::Mutex account_lock_;  // held while the preferences or the whole account are changed
    std::map<model::DeviceId, ShellQuestions> shell_questions_;  // of each device's person
};

}  // namespace pelisto::daemon
