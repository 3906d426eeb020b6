/*
 * Puts the desktop daemon together from an opened session, or from the error that kept it from
 * opening, and runs its parts until shutdown. The constructor makes the settings, restricts the
 * session, sets up the features and the fleet engine, and then builds the controller and the
 * facts, which read what the earlier steps left in State. Parts exchange data through watches: the
 * account's features publish into them, the facts subscribe, and one worker turns the facts into
 * the state document that the socket, the tray and the handle read. Without a session the daemon
 * still serves its socket and tray, and reports the failure as its health.
 */
#include "daemon/desktop_daemon.h"

#include "base/log.h"
#include "communication/communication_engine.h"
#include "daemon/account_features.h"
#include "daemon/arrangement.h"
#include "daemon/consent.h"
#include "daemon/controller.h"
#include "daemon/facts.h"
#include "daemon/live_preferences.h"
#include "daemon/settings.h"
#include "daemon/sign_in.h"
#include "daemon/tray.h"
#include "engine/supervisor.h"
#include "fleet/fleet_engine.h"
#include "ipc/server.h"
#include "platform/network_interfaces.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <set>
#include <string_view>
#include <utility>

namespace pelisto::daemon {

using async::Task;
using engine::AfterFault;
using engine::EngineError;
using engine::EngineResult;
using fleet::FleetHealth;
using ui_core::ReleaseProfile;

namespace {

constexpr std::string_view kTarget = "pelisto_desktop_platform::daemon";
// Bounds the queue from the controller to the user interface, whose receiving end goes out with
// the handle.
constexpr std::size_t kMostUiRequests = 16;
constexpr Duration kNetworkSettles = std::chrono::seconds(1);  // ways and name servers follow an address
constexpr fleet::BatteryAlertPolicy kAlertPolicy{.low = 20, .critical = 10, .full = 100};

// Passes a failed session through unchanged. A session that can't be restricted to its own release
// profile is turned into an error, so it is never used unrestricted.
EngineResult<DesktopSession> restricted(EngineResult<DesktopSession> session) {
    if (!session) return session;
    auto done = session->restrict_to(session->release_profile);
    if (!done) return failure(done);
    return session;
}

// ---- Features of the daemon: what one attempt does ----

Task<EngineResult<void>> serve_local_channel(std::filesystem::path socket,
                                             std::shared_ptr<Controller> controller,
                                             async::WatchReader<ipc::StateDocument> document,
                                             async::CancelToken shutdown) {
    const auto served = co_await ipc::serve(std::move(socket), std::move(controller), std::move(document),
                                            std::move(shutdown));
    if (served) co_return EngineResult<void>();
    log::warn(kTarget, "Desktop IPC unavailable", {{"error", served.error().message()}});
    // The detail goes to the log only; people read the short text. Temporary tells the supervisor
    // that another attempt may help.
    co_return std::unexpected(EngineError::Temporary("desktop IPC unavailable"));
}

Task<EngineResult<void>> restore_account(std::shared_ptr<OfflineAccount> account,
                                         std::shared_ptr<cloud::FirebaseAuthSession> session) {
    const auto restored = co_await account->restore(std::move(session));
    if (restored) co_return EngineResult<void>();
    // A missing network keeps its own error and a closed keyring gets the shared one, so that both
    // can be told apart from other faults, which count as a problem of the local setup.
    switch (restored.error().kind) {
        case cloud::CloudFailure::NetworkUnavailable: co_return std::unexpected(restored.error());
        case cloud::CloudFailure::CredentialStorage: co_return std::unexpected(engine::kKeyringClosed);
        default: co_return std::unexpected(EngineError::LocalSetup("could not restore desktop account"));
    }
}

// A fault of the engine is logged but not returned, so the supervisor sees a normal end and no
// fault to retry. What went wrong reaches people through the engine's own health.
Task<EngineResult<void>> run_fleet(fleet::FleetEngine& engine, async::CancelToken shutdown) {
    const auto ended = co_await engine.run(std::move(shutdown));
    if (!ended) log::error(kTarget, "Fleet engine stopped", {{"error", ended.error().text()}});
    co_return EngineResult<void>();
}

// Addresses of connected interfaces only, so an interface that goes down takes its addresses out.
// The set is sorted, which the comparison in tell_of_networks needs.
std::set<platform::SocketAddress> own_addresses() {
    std::set<platform::SocketAddress> all;
    for (const auto& interface : platform::network_interfaces()) {
        if (interface.is_connected) all.insert(interface.addresses.begin(), interface.addresses.end());
    }
    return all;
}

// A network is back where this machine has an address that it didn't have. Others change all the time, as
// routers repeat themselves.
Task<> tell_of_networks(async::Comeback comeback) {
    platform::NetworkChanges changes;
    std::set<platform::SocketAddress> known = own_addresses();
    for (;;) {
        co_await changes.next();
        co_await async::sleep(kNetworkSettles);
        auto now = own_addresses();
        // True when now holds an address that known lacks. From {A, B} to {A} nothing is told, but
        // from {A} to {A, C} it is.
        if (!std::ranges::includes(known, now)) comeback.tell();
        // Replaced rather than added to, so an address that went away and returns counts as new:
        // {A, B}, {A}, {A, B} tells once, at the last step.
        known = std::move(now);
    }
}

// For work that never ends by itself.
Task<EngineResult<void>> endless(Task<> work) {
    co_await std::move(work);
    co_return EngineResult<void>();
}

}  // namespace

// What the run, the handle and the features share. Members are initialized in the order declared
// here, so comeback has to stay ahead of the two supervisors that take it.
struct DesktopDaemon::State {
    State(EngineResult<DesktopSession> opened, const std::filesystem::path& preferences,
          std::shared_ptr<DesktopConsent> its_consent, std::filesystem::path its_socket,
          std::filesystem::path its_sign);

    Task<> run();

    const std::filesystem::path socket;
    const std::filesystem::path sign;
    const std::shared_ptr<DesktopConsent> consent;
    // Copies share their state: cancelling the one from shutdown_token ends the socket's server,
    // the fleet engine and run itself.
    const async::CancelToken shutdown;
    const async::Comeback comeback;              // for all of the daemon
    const engine::FeatureSupervisor supervisor;  // of features that people read about
    const engine::FeatureSupervisor unseen;      // of what just has to run

    async::Watch<ipc::StateDocument> document;
    // This watch and the next two are written by the account's features and read by the facts; the
    // controller subscribes to the account and the arrangement as well.
    async::Watch<std::optional<engine::AccountContext>> account;
    async::Watch<std::vector<model::BatteryAlert>> alerts;
    async::Watch<std::optional<AccountMap>> arrangement;

    // Empty if opening, restricting or setting up has failed. When it is set, the engine is set
    // too.
    std::optional<DesktopSession> session;
    std::optional<communication::CommunicationEngine> communication;
    std::shared_ptr<SignIn> sign_in;             // null without a client for it
    std::unique_ptr<fleet::FleetEngine> engine;  // null without a session
    std::shared_ptr<Settings> settings;
    std::shared_ptr<Controller> controller;
    // Optional only because it can't be built until the constructor has done everything else.
    std::optional<Facts> facts;
    std::optional<async::Receiver<UiRequest>> ui_requests;  // until the handle is made

private:
    EngineResult<void> set_up(DesktopSession opened, const std::filesystem::path& folder);
    Facts facts_of(ReleaseProfile profile, const EngineResult<void>& started) const;
    Controller::Parts parts_of(ReleaseProfile profile, async::Sender<UiRequest> windows) const;
};

// The initializers only read opened, and the body moves from it later. With a session, comeback is
// the one its authentication uses, so news of a network reaches both.
DesktopDaemon::State::State(EngineResult<DesktopSession> opened, const std::filesystem::path& preferences,
                            std::shared_ptr<DesktopConsent> its_consent, std::filesystem::path its_socket,
                            std::filesystem::path its_sign)
    : socket(std::move(its_socket)),
      sign(std::move(its_sign)),
      consent(std::move(its_consent)),
      comeback(opened ? opened->cloud.auth->comeback() : async::Comeback()),
      supervisor(comeback),
      unseen(comeback) {
    // Read before the session is restricted, which may replace it with an error. Settings and
    // facts need a profile in either case.
    const ReleaseProfile profile = opened ? opened->release_profile : ReleaseProfile::BatteryV1;
    settings = std::make_shared<Settings>(preferences, profile);
    opened = restricted(std::move(opened));
    // Either the result of the setup or the error that opened already carries, so started holds an
    // error exactly when there is no session.
    const EngineResult<void> started =
        opened ? set_up(*std::move(opened), preferences.parent_path()) : failure(opened);
    if (!started) log::error(kTarget, "Account unavailable", {{"error", started.error().text()}});

    auto [windows, requests] = async::queue<UiRequest>(kMostUiRequests);
    ui_requests.emplace(std::move(requests));
    // After set_up, since parts_of copies the sign-in and takes the engine's handle.
    controller = std::make_shared<Controller>(parts_of(profile, std::move(windows)));
    facts.emplace(facts_of(profile, started));
    // Gives early readers the right edition. The rest keeps its defaults until run starts the
    // worker that maintains the document.
    document.set({.edition = state_document(*facts).edition});
}

// Fills the members that need a session. On failure it returns before session is set, and the
// others then treat the daemon as one without an account.
EngineResult<void> DesktopDaemon::State::set_up(DesktopSession opened, const std::filesystem::path& folder) {
    if (opened.communication) {
        communication.emplace(*opened.communication);
        opened.ports.features.push_back(communication->feature());
    }
    // The account's features, in the order in which they start.
    for (engine::AccountFeature& feature : std::vector{
             publish_account(account, consent),
             publish_battery_alerts(alerts),
             publish_arrangement(arrangement, cloud::FileCache(folder / "arrangement")),
         }) {
        opened.ports.features.push_back(std::move(feature));
    }
    // Wraps the session's own features as well as those added above, so this has to follow the
    // last push_back and come before the ports are moved into the engine.
    for (engine::AccountFeature& feature : opened.ports.features) {
        feature = follow_preferences(std::move(feature), settings->preferences());
    }
    auto made = fleet::FleetEngine::make(opened.cloud, opened.device, std::move(opened.ports), kAlertPolicy,
                                         opened.offline->user_id());
    if (!made) return failure(made);
    engine = *std::move(made);
    if (const auto client = opened.google_sign_in) {
        // The functions hold their own shared pointers, because opened is moved away below while
        // they live on in the sign-in.
        sign_in = std::make_shared<SignIn>(
            SignIn::Provider{
                .restore = [offline = opened.offline,
                            session = opened.cloud.auth] { return offline->restore_now(session); },
                .sign_in = [client] { return client->sign_in(); },
                .show_again = [client] { return client->show_again(); },
                .sign_out = [client] { return client->sign_out(); }},
            opened.cloud.auth, opened.offline);
    }
    // Last, after the engine has been made: parts_of and facts_of take a set session as proof that
    // they may use the engine.
    session = std::move(opened);
    return {};
}

// Without a session the user is a constant empty value and the optional parts stay unset, so the
// controller can still be built and answer.
Controller::Parts DesktopDaemon::State::parts_of(ReleaseProfile profile,
                                                 async::Sender<UiRequest> windows) const {
    Controller::Parts parts{.profile = profile,
                            .settings = settings,
                            .consent = consent,
                            .sign_in = sign_in,
                            .windows = std::move(windows),
                            .user = constant<std::optional<model::SignedInUser>>(),
                            .account = account.subscribe(),
                            .arrangement = arrangement.subscribe(),
                            .document = document.subscribe()};
    if (session) {
        parts.privacy_policy = session->privacy_policy;
        parts.offline = session->offline;
        parts.comeback = comeback;
        parts.fleet = engine->handle();
        parts.terminals = session->terminals;
        parts.user = session->cloud.auth->user();
    }
    return parts;
}

// Begins with constant, empty sources for all that depends on a session, and replaces them only
// where the part exists. Readers can thus subscribe to each of them without asking whether there
// is an account.
Facts DesktopDaemon::State::facts_of(ReleaseProfile profile, const EngineResult<void>& started) const {
    Facts all{.profile = profile,
              .preferences = settings->preferences(),
              .alerts_shown = settings->alerts_shown(),
              .features = supervisor.health(),
              .sign_in = constant<SignIn::Status>(),
              .restoring = constant<OfflineAccount::Restoring>(),
              .user = constant<std::optional<model::SignedInUser>>(),
              .offline_record = constant(false),
              .questions = consent->questions(),
              .communication = constant<communication::CommunicationView>(),
              .terminals = constant<terminal::LocalTerminals>(),
              .health = constant<FleetHealth>(),
              .fleet = constant<fleet::FleetView>(),
              .fleet_features = constant<engine::FeatureSupervisor::Health>(),
              .account = account.subscribe(),
              .arrangement = arrangement.subscribe(),
              .alerts = alerts.subscribe()};
    if (!session) {
        // Reading the error is allowed here because a missing session means that started has
        // failed.
        all.health = constant(FleetHealth{.state = FleetHealth::Failed, .error = started.error()});
        return all;
    }
    const fleet::FleetHandle fleet = engine->handle();
    all.capabilities = session->device.fields.capabilities;
    all.has_privacy_policy = session->privacy_policy.has_value();
    all.user = session->cloud.auth->user();
    all.offline_record = session->offline->recorded();
    all.restoring = session->offline->restoring();
    all.health = fleet.health;
    all.fleet = fleet.view;
    all.fleet_features = fleet.features;
    // A session may come without a sign-in client or communication, and these facts then keep
    // their constant sources.
    if (sign_in) all.sign_in = sign_in->status();
    if (communication) all.communication = communication->view();
    all.has_terminals = session->terminals.has_value();
    if (session->terminals) all.terminals = session->terminals->admin.observe();
    return all;
}

Task<> DesktopDaemon::State::run() {
    // Belongs to this coroutine, so the workers can go on while run waits for the fleet to stop,
    // and end with it.
    async::TaskSet<> workers;
    // Nobody gets far without any of these, so all of them start again after a fault.
    const auto keep = [&](const engine::FeatureSupervisor& by, std::string name,
                          engine::FeatureSupervisor::Factory attempt) {
        workers.spawn(by.supervise(std::move(name), std::move(attempt), AfterFault::Retry));
    };
    // The supervisor calls the function anew for each attempt, so every attempt gets a fresh
    // subscription and its own copies of what it consumes.
    keep(supervisor, "ipc",
         [this] { return serve_local_channel(socket, controller, document.subscribe(), shutdown); });
    keep(supervisor, "tray", [this] { return show_in_tray(document.subscribe(), controller, sign); });
    if (session) {
        // Restoring the account is supervised where people can read about it, as a closed keyring
        // or a missing network is something they can act on.
        keep(supervisor, "credentials",
             [this] { return restore_account(session->offline, session->cloud.auth); });
        keep(unseen, "network", [this] { return endless(tell_of_networks(comeback)); });
    }
    if (sign_in) keep(unseen, "sign-in", [this] { return endless(sign_in->run()); });
    if (engine) {
        keep(unseen, "fleet", [this] { return run_fleet(*engine, shutdown); });
    }
    // Last, so that nobody sees the others before they have begun.
    keep(unseen, "document", [this] { return endless(keep_state_document(*facts, document)); });
    co_await shutdown.cancelled();
    // Without an engine there is nobody to say goodbye to.
    if (!engine) co_return;
    auto fleet = engine->handle().health;  // which says goodbye to the other devices
    while (fleet.get_and_mark().state != FleetHealth::Stopped) co_await fleet.changed();
}

DesktopDaemon::DesktopDaemon(EngineResult<DesktopSession> session, const std::filesystem::path& preferences,
                             std::shared_ptr<DesktopConsent> consent, std::filesystem::path socket,
                             std::filesystem::path sign)
    : state_(std::make_unique<State>(std::move(session), preferences, std::move(consent), std::move(socket),
                                     std::move(sign))) {}

// Defined here because the unique_ptr needs the complete State to destroy it.
DesktopDaemon::~DesktopDaemon() = default;

// To be called once: the receiver of the requests is moved out and can't be given a second time.
DesktopHandle DesktopDaemon::handle() {
    return {state_->document.subscribe(), *std::exchange(state_->ui_requests, std::nullopt)};
}

async::CancelToken DesktopDaemon::shutdown_token() const {
    return state_->shutdown;
}

// The task works on the State that this object owns, so the daemon has to outlive it.
Task<> DesktopDaemon::run() {
    return state_->run();
}

}  // namespace pelisto::daemon
