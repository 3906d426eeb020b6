#include "daemon/desktop_daemon.h"

#include "base/file.h"
#include "base/log.h"
#include "daemon/consent.h"
#include "daemon/controller.h"
#include "daemon/observers.h"
#include "daemon/sign_in.h"
#include "daemon/state_document.h"
#include "engine/account_context.h"
#include "engine/fleet_engine.h"
#include "engine/supervisor.h"
#include "ipc/server.h"

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace pelisto::daemon {

using async::Task;
using engine::EngineError;
using engine::EngineResult;
using ui_core::ReleaseProfile;

namespace {

constexpr std::string_view kTarget = "pelisto_desktop_platform::daemon";
constexpr std::size_t kMostUiRequests = 16;
constexpr std::size_t kLargestPreferences = 1 << 20;
constexpr Duration kPauseAfterFault = std::chrono::seconds(2);

// Those of a new installation where there is no such file, or none that can be read.
ui_core::Preferences load_preferences(const std::filesystem::path& file, ReleaseProfile profile) {
    const auto use_defaults = [&](const std::string& error) {
        log::warn(kTarget, "Could not load desktop preferences", {{"error", error}});
        return ui_core::default_preferences(profile);
    };
    const auto text = read_file(file, kLargestPreferences);
    if (!text && text.error() == std::errc::no_such_file_or_directory) {
        return ui_core::default_preferences(profile);
    }
    if (!text) return use_defaults(text.error().message());
    auto preferences = json::read_text<ui_core::Preferences>(*text);
    if (!preferences) return use_defaults(preferences.error().text());
    ui_core::constrain(profile, *preferences);
    return *std::move(preferences);
}

EngineResult<Session> restricted(EngineResult<Session> session) {
    if (!session) return session;
    auto done = session->restrict_to(session->release_profile);
    if (!done) return failure(done);
    return session;
}

// ---- Features: what one attempt does ----

Task<EngineResult<void>> serve_local_channel(std::filesystem::path socket,
                                             std::shared_ptr<Controller> controller,
                                             async::WatchReader<json::Value> document,
                                             async::CancelToken shutdown) {
    const auto served = co_await ipc::serve(std::move(socket), std::move(controller), std::move(document),
                                            std::move(shutdown));
    if (served) co_return EngineResult<void>();
    log::warn(kTarget, "Desktop IPC unavailable", {{"error", served.error().message()}});
    co_return std::unexpected(EngineError::Temporary("desktop IPC unavailable"));
}

Task<EngineResult<void>> restore_account(std::shared_ptr<OfflineAccount> account,
                                         std::shared_ptr<cloud::FirebaseAuthSession> session) {
    const auto restored = co_await account->restore(std::move(session));
    if (restored) co_return EngineResult<void>();
    switch (restored.error().kind) {
        case cloud::CloudFailure::NetworkUnavailable:
        case cloud::CloudFailure::Conflict: co_return std::unexpected(restored.error());
        case cloud::CloudFailure::CredentialStorage:
            co_return std::unexpected(EngineError::Temporary("credential store unavailable"));
        default: co_return std::unexpected(EngineError::LocalSetup("could not restore desktop account"));
    }
}

// Without these features nobody gets far, so a fault ends the attempt and not the feature.
Task<EngineResult<void>> survive(std::string feature, Task<EngineResult<void>> attempt) {
    auto outcome = co_await async::guarded(std::move(attempt));
    if (outcome.value) co_return *std::move(outcome.value);
    log::error(kTarget, "Feature panicked", {{"feature", feature}, {"error", outcome.error_text()}});
    co_return std::unexpected(EngineError::Temporary("feature panicked"));
}

// ---- Work that nobody supervises ----

void report_fault(const std::string& error) {
    log::warn(kTarget, "Desktop worker ended unexpectedly", {{"error", error}});
}

// Begins again after a fault.
Task<> keep_going(std::function<Task<>()> work) {
    for (;;) {
        const auto outcome = co_await async::guarded(work());
        if (!outcome.error) co_return;
        report_fault(outcome.error_text());
        co_await async::sleep(kPauseAfterFault);
    }
}

Task<> run_fleet(std::optional<engine::FleetEngine>& fleet) {
    if (!fleet) co_return;
    const auto ended = co_await fleet->run();
    if (!ended) log::error(kTarget, "Fleet engine stopped", {{"error", ended.error().text()}});
}

Task<> watch(async::TaskSet<>& workers) {
    while (workers.size() > 0) {
        const auto outcome = co_await workers.next();
        if (outcome.error) report_fault(outcome.error_text());
    }
}

}  // namespace

struct DesktopDaemon::State {
    State(EngineResult<Session> opened, const std::filesystem::path& preferences,
          std::shared_ptr<DesktopConsent> consent, std::filesystem::path its_socket);

    Task<> run();

    const std::filesystem::path socket;
    const async::CancelToken shutdown;
    engine::FeatureSupervisor supervisor;
    async::Watch<json::Value> document;
    async::Watch<std::optional<engine::AccountContext>> account;
    std::optional<Session> session;
    std::shared_ptr<SignIn> sign_in;           // null without a client for it
    std::optional<engine::FleetEngine> fleet;  // with a session
    std::shared_ptr<Controller> controller;
    std::optional<Observers> observers;
    std::optional<async::Receiver<UiRequest>> ui_requests;  // until the handle is made
};

DesktopDaemon::State::State(EngineResult<Session> opened, const std::filesystem::path& preferences,
                            std::shared_ptr<DesktopConsent> consent, std::filesystem::path its_socket)
    : socket(std::move(its_socket)) {
    const ReleaseProfile profile = opened ? opened->release_profile : ReleaseProfile::BatteryV1;
    opened = restricted(std::move(opened));
    document.set(empty_state_document("loading", profile));
    auto [windows, requests] = async::queue<UiRequest>(kMostUiRequests);
    ui_requests.emplace(std::move(requests));

    Controller::Parts parts{.profile = profile,
                            .consent = std::move(consent),
                            .account = account.subscribe(),
                            .windows = std::move(windows),
                            .document = document.subscribe(),
                            .refresh = std::make_shared<async::Watch<async::Unit>>(),
                            .preferences_path = preferences,
                            .preferences = async::Watch(load_preferences(preferences, profile))};
    observers.emplace(Observers{.features = supervisor.health()});
    if (opened) {
        session = *std::move(opened);
        fleet.emplace(session->cloud.auth, session->offline->user_id());
        parts.capabilities = session->device.fields.capabilities;
        parts.fleet = fleet->handle();
    } else {
        observers->message = opened.error().text();
    }
    if (session && session->google_sign_in) {
        sign_in = std::make_shared<SignIn>([client = session->google_sign_in] { return client->sign_in(); },
                                           session->cloud.auth, session->offline);
        parts.sign_in = sign_in;
        observers->sign_in = sign_in->status();
    }
    controller = std::make_shared<Controller>(std::move(parts));
}

Task<> DesktopDaemon::State::run() {
    async::TaskSet<> workers;
    const auto supervise = [&](const std::string& feature, engine::FeatureSupervisor::Factory attempt) {
        workers.spawn(supervisor.supervise(
            feature, [feature, attempt = std::move(attempt)] { return survive(feature, attempt()); }));
    };
    supervise("ipc", [this, reader = document.subscribe()] {
        return serve_local_channel(socket, controller, reader, shutdown);
    });
    if (session) {
        supervise("credentials", [this] { return restore_account(session->offline, session->cloud.auth); });
    }
    if (sign_in) workers.spawn(sign_in->run());

    co_await async::select_fair(shutdown.cancelled(),
                                keep_going([this] { return observers->run(controller, document); }),
                                async::join(watch(workers), keep_going([this] { return run_fleet(fleet); })));
}

DesktopDaemon::DesktopDaemon(EngineResult<Session> session, const std::filesystem::path& preferences,
                             std::shared_ptr<DesktopConsent> consent, std::filesystem::path socket)
    : state_(
          std::make_unique<State>(std::move(session), preferences, std::move(consent), std::move(socket))) {}

DesktopDaemon::~DesktopDaemon() = default;

DesktopHandle DesktopDaemon::handle() {
    return {state_->document.subscribe(), *std::exchange(state_->ui_requests, std::nullopt)};
}

async::CancelToken DesktopDaemon::shutdown_token() const {
    return state_->shutdown;
}

Task<> DesktopDaemon::run() {
    return state_->run();
}

}  // namespace pelisto::daemon
