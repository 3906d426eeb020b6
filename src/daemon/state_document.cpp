/*
 * Turns the present values of a set of watched sources into one document that people and other
 * programs can read. A status is settled first from the fleet engine's health, the sign-in and the
 * account. Without a fleet the document carries a message and perhaps an offer to sign in; with
 * one, add_fleet fills in the devices, the desktop snapshot and the notifications, or turns the
 * status into an error. keep_state_document builds it again after a change of a source and on a
 * steady tick, and publishes it when it differs from the last.
 */
#include "async/line_stream.h"
#include "daemon/device_actions.h"
#include "daemon/facts.h"
#include "daemon/fleet_snapshot.h"
#include "daemon/fleet_status.h"
#include "daemon/screens.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <iterator>
#include <utility>

#include <pelisto/v1/phone.pb.h>

namespace pelisto::daemon {

using engine::AccountContext;
using fleet::FleetHealth;
using ipc::FleetStatus;
using ipc::StateDocument;
using model::SyncFeatureModule;
using ui_core::FleetSnapshot;
using ui_core::HostSnapshot;
using ui_core::UiState;

namespace {

constexpr Duration kShortOutage = std::chrono::seconds(15);  // which nobody needs to hear of

// ---- While there is no fleet to show ----

FleetStatus status_of(const Facts& facts) {
    switch (facts.health.get().state) {
        case FleetHealth::Stopped: return FleetStatus::Stopped;
        case FleetHealth::SignedOut: {
            // As soon as somebody is signed in, the fleet engine is about to hear of it.
            const auto* signing_in = std::get_if<SignIn::Running>(&facts.sign_in.get());
            const bool is_restoring = facts.restoring.get() == OfflineAccount::Restoring::UnderWay ||
                                      (signing_in && !signing_in->in_browser);
            return is_restoring || facts.user.get() ? FleetStatus::Loading : FleetStatus::SignedOut;
        }
        case FleetHealth::Connecting: return FleetStatus::Loading;
        case FleetHealth::Running:
            // Ready promises both an account and a time of the last update. add_fleet dereferences
            // the two without asking again, so this condition must not be loosened alone.
            return facts.account.get() && facts.fleet.get().updated_at ? FleetStatus::Ready
                                                                       : FleetStatus::Loading;
        case FleetHealth::Failed: return FleetStatus::Error;
    }
    // Reached when the state holds a value that none of the cases names. The switch has no
    // default, so a compiler can point out a state that was added and not handled.
    return FleetStatus::Error;
}

// Why there is no fleet. What only the person can mend says how.
std::string text_of(const engine::EngineError& error) {
    // Revocation is compared as a whole error, the two key problems by the kind inside the cause.
    // Whatever matches none of them falls through to the error's own text.
    if (error == engine::EngineError::LocalIdentityRevoked()) {
        return "Bu kurulumun Pelisto erişimi kalıcı olarak kaldırıldı. Tekrar kullanmak için kurulum "
               "verilerini silip yeniden kurun ve oturum açın.";
    }
    const auto* link = std::get_if<engine::EngineError::Link>(&error.cause);
    if (link && link->kind == link::LinkError::LostKey) {
        return "Bu cihazın anahtarı (link.key) okunamıyor. README.txt dosyasındaki \"Baştan başlama\" "
               "bölümünü izleyin.";
    }
    if (link && link->kind == link::LinkError::ReplacedKey) {
        return "Bu cihazın anahtarı (link.key) değişmiş; hesabınız yenisini tanımıyor. Eski dosya duruyorsa "
               "geri koyun, yoksa README.txt dosyasındaki \"Baştan başlama\" bölümünü izleyin.";
    }
    return error.text();
}

// What a person who is not signed in can do about it.
void offer_sign_in(const Facts& facts, StateDocument& document) {
    // The order decides which message wins: a sign-in that runs or has failed comes before the
    // error that ended the last account, and that before a closed keyring. When none applies there
    // is no message, just the offer.
    const SignIn::Status& status = facts.sign_in.get();
    if (std::holds_alternative<SignIn::Unavailable>(status)) {
        document.message = "Google istemcisi bu kurulumda yapılandırılmadı.";
        // Leaves before can_sign_in is set, so nobody is offered a sign-in that has no client to
        // run with.
        return;
    }
    if (std::holds_alternative<SignIn::Running>(status)) {
        document.message = "Google oturumunu tarayıcıda tamamlayın.";
    } else if (const auto* failed = std::get_if<SignIn::Failed>(&status)) {
        document.message = failed->text;
    } else if (const auto& removed = facts.health.get().error) {
        document.message = text_of(*removed);
    } else if (facts.restoring.get() == OfflineAccount::Restoring::KeyringClosed) {
        document.message = SignIn::kKeyringClosed;
    }
    document.can_sign_in = true;
}

std::map<std::string, ipc::FeatureStatus> feature_status(const Facts& facts) {
    std::map<std::string, ipc::FeatureStatus> all;
    // The fleet engine knows better about a feature that both have.
    for (const auto* features : {&facts.features.get(), &facts.fleet_features.get()}) {
        for (const auto& [name, health] : *features) {
            ipc::FeatureStatus& status = all[name];
            // Replaces the whole record, so an error or a retry time from the first source does
            // not linger under the state of the second. The cast goes by number: both enumerations
            // must list their states in the same order.
            status = {.restarts = health.restarts, .state = static_cast<ipc::FeatureRun>(health.state)};
            if (health.error) status.error = health.error->text();
            // Dividing one duration by another gives a plain count, here of whole milliseconds:
            // 1.5 seconds become 1500.
            if (health.retry_in) status.retry_in_ms = *health.retry_in / std::chrono::milliseconds(1);
        }
    }
    return all;
}

// ---- The fleet ----

// By the part of a question's feature before its first dot.
std::optional<SyncFeatureModule> module_of(std::string_view feature) {
    using Module = SyncFeatureModule;
    // Built at the first call and kept. The keys are views of string literals, which live as long
    // as the program.
    static const std::map<std::string_view, Module> kModules{
        {"input", Module::ScreenControl},
        {"screen", Module::ScreenControl},
        {"screen_control", Module::ScreenControl},
        {"files", Module::EverydaySharing},
        {"everyday_sharing", Module::EverydaySharing},
        {"communication", Module::Communication},
        {"folder", Module::SharedFolder},
        {"folder-read", Module::SharedFolder},
        {"folder-write", Module::SharedFolder},
        {"shared_folder", Module::SharedFolder},
        {"camera", Module::Camera},
        {"audio", Module::Audio},
        {"terminal", Module::Terminal},
        {"lock", Module::ProximityHid},
        {"lock-proximity", Module::ProximityHid},
        {"lock-enrollment", Module::ProximityHid},
        {"proximity_hid", Module::ProximityHid},
        {"system", Module::AdvancedTools},
        {"settings", Module::AdvancedTools},
        {"advanced_tools", Module::AdvancedTools},
    };
    // Without a dot, find gives npos and substr takes the whole name. So "terminal.v1" and
    // "terminal" both find Terminal, while "something" finds nothing.
    const auto found = kModules.find(feature.substr(0, feature.find('.')));
    return found == kModules.end() ? std::nullopt : std::optional(found->second);
}

HostSnapshot host_snapshot(const Facts& facts) {
    HostSnapshot host{.routes = action_routes(facts.profile)};
    if (facts.has_terminals) host.pages.insert(ui_core::FeaturePage::Terminal);
    for (const ipc::PendingQuestion& question : facts.questions.get()) {
        const auto module = module_of(question.feature);
        // A question that belongs to no module is left out here, yet it stays in the document's
        // own pending_consents and still gets a deadline in desktop_snapshot.
        if (!module) continue;
        // The id as text is also the key of consent_deadlines, so both places must write it in the
        // same way.
        host.pending_consents.push_back({.id = std::to_string(question.id),
                                         .peer = question.peer,
                                         .peer_name = question.peer_name,
                                         .module = *module,
                                         .subject = question.subject});
    }
    return host;
}

std::optional<async::Instant> cloud_away_since(const AccountContext& account) {
    // An account that was opened offline counts as away from its start, without the grace that a
    // short outage gets below.
    if (account.offline) return account.since;
    const auto since = account.repository.firestore().away_since();
    // An outage of 10 seconds gives nothing, as if the cloud were there; from 15 seconds on its
    // start is told. No source has to change for that moment to pass, so the tick in
    // keep_state_document is what brings it to light.
    const bool is_short = since && async::MonoClock::now() - *since < kShortOutage;
    return is_short ? std::nullopt : since;
}

FleetSnapshot fleet_of(const Facts& facts, const AccountContext& account) {
    // A battery may have been charged since the cloud was last heard.
    const bool shows_alerts = facts.alerts_shown.get() && !cloud_away_since(account);
    FleetSnapshot fleet = fleet_snapshot(
        facts.fleet.get(), account, shows_alerts ? facts.alerts.get() : std::vector<model::BatteryAlert>());
    const std::optional<AccountMap>& map = facts.arrangement.get();
    // An arrangement of another account must not be laid over these devices. Without a fitting one
    // the fleet is marked as read-only.
    if (map && map->belongs_to(account)) {
        project(map->view, fleet);
    } else {
        fleet.arrangement_state = ui_core::arrangement_sync::ReadOnly();
    }
    return fleet;
}

std::map<model::DeviceId, ui_core::DeviceActions> quick_actions(const UiState& state,
                                                                const FleetSnapshot& fleet,
                                                                const HostSnapshot& host,
                                                                const model::DeviceId& local, Timestamp now) {
    std::map<model::DeviceId, ui_core::DeviceActions> all;
    for (const model::DeviceRecord& device : fleet.devices) {
        if (device.id == local || device.fields.revoked) continue;
        // Makes the entry before any action is checked, so a device that allows none has an empty
        // set. This device and revoked ones have no entry at all.
        ui_core::DeviceActions& actions = all[device.id];
        for (const ui_core::DeviceAction action : host.routes) {
            if (validate_device_action(state, fleet, host, local, device.id, action, now))
                actions.insert(action);
        }
    }
    return all;
}

ipc::DesktopSnapshot desktop_snapshot(const Facts& facts, const AccountContext& account, FleetSnapshot fleet,
                                      HostSnapshot host, const StateDocument& document) {
    // The diagnostics are made from document.features, so the caller must have filled those in
    // before.
    ipc::DesktopSnapshot desktop{.local_device = account.local.id,
                                 .fleet = std::move(fleet),
                                 .host = std::move(host),
                                 .preferences = facts.preferences.get(),
                                 .diagnostics = diagnostics_screen(document.features),
                                 .privacy = privacy_notices(facts.terminals.get()),
                                 .settings = settings_screen(facts),
                                 .release = facts.profile};
    if (facts.has_terminals) {
        desktop.features.emplace(ui_core::FeaturePage::Terminal, terminal_screen(facts.terminals.get()));
    }
    // Rounds to the nearest minute, so a lag of less than half a minute becomes zero and is not
    // mentioned. One of three hours less a millisecond counts as the full 180 minutes.
    const auto lag = std::chrono::round<std::chrono::minutes>(facts.fleet.get().clock_lag);
    if (lag != Duration()) desktop.clock_lag_minutes = lag.count();
    if (const auto since = cloud_away_since(account)) {
        // The start of the outage is an instant of the monotonic clock, so it is carried over to
        // calendar time by its age. The two clocks are read one after the other, which shifts the
        // fraction of a second from build to build; left in, it would make documents differ that
        // say the same.
        const Timestamp at = desktop.now() - (async::MonoClock::now() - *since);
        desktop.cloud_away_since = Timestamp::from_unix(at.unix_seconds());  // the same each time
    }
    for (const ipc::PendingQuestion& question : facts.questions.get()) {
        // Uses the rounded lag, the same that clock_lag_minutes tells. With -180 minutes a
        // deadline moves three hours earlier.
        desktop.consent_deadlines.emplace(std::to_string(question.id), question.expires_at + lag);
    }
    return desktop;
}

// What is latest, as far as there is room for it.
void keep_latest(std::vector<ipc::Notification>& all, std::size_t bytes) {
    // Newest first, because the budget below is spent in this order.
    std::ranges::sort(all, std::greater(), &ipc::Notification::posted_at_ms);
    // The budget is captured by reference, so what one notification takes is gone for the older
    // ones. One that does not fit is dropped and the walk goes on: with 100 bytes and lengths of
    // 40, 70 and 30, the first leaves 59, the second goes, and the third stays and leaves 28.
    std::erase_if(all, [&](const ipc::Notification& each) {
        // Spares the encoding of a text that is too long even before quotes and escapes are added.
        if (each.title.size() + each.text.size() > bytes) return true;
        const auto text = json::write_text(each);
        // What is exactly as long as the budget goes too. That leaves room for the comma and keeps
        // the unsigned subtraction below from wrapping round.
        if (!text || text->size() >= bytes) return true;
        bytes -= text->size() + 1;  // and a comma
        return false;
    });
    // Back to an order that does not depend on the time of posting.
    std::ranges::sort(all, {}, &ipc::Notification::key);
}

// The local channel refuses a document that is longer than a line, and then nobody sees anything of the
// fleet. So all devices together get a part of it, in equal shares.
std::vector<ipc::Notification> notifications(const communication::CommunicationView& view,
                                             const std::vector<model::DeviceRecord>& devices) {
    std::vector<ipc::Notification> all;
    for (const auto& [peer, mirrored] : view.notifications) {
        const auto device = std::ranges::find(devices, peer, &model::DeviceRecord::id);
        // Peers that the account does not list, or has revoked, show nothing here, even if their
        // notifications are still in the view.
        if (device == devices.end() || device->fields.revoked) continue;
        std::vector<ipc::Notification> its;
        for (const auto& [key, each] : mirrored) {
            const v1::NotificationPosted& notification = *each.notification;
            its.push_back({.peer = peer,
                           .key = key,
                           .app_name = notification.app_name(),
                           .title = notification.title(),
                           .text = notification.text(),
                           .posted_at_ms = notification.posted_at_ms(),
                           .sensitive = notification.sensitive(),
                           .alert = each.alert});
        }
        // A quarter of the line is divided among the peers in the view, those skipped above
        // included: with four peers each may use a sixteenth. The loop runs over the same map, so
        // the divisor is not zero.
        keep_latest(its, async::kLineLimit / 4 / view.notifications.size());
        std::ranges::move(its, std::back_inserter(all));
    }
    return all;
}

void add_fleet(const Facts& facts, StateDocument& document) {
    const AccountContext& account = *facts.account.get();
    // The time of the last update, not of the clock: the view and the quick actions are judged as
    // of then.
    const Timestamp now = *facts.fleet.get().updated_at;
    const ui_core::Preferences& preferences = facts.preferences.get();
    const model::DeviceId& local = account.local.id;
    FleetSnapshot fleet = fleet_of(facts, account);
    HostSnapshot host = host_snapshot(facts);
    const UiState state = UiState::with_profile(facts.profile, preferences);

    auto graph = model::FleetGraph::build(fleet.devices, fleet.batteries, fleet.accessory_capabilities,
                                          fleet.active_links, preferences.toggles);
    auto view = state.view(fleet, host, local, now);
    // Nothing of the fleet has been written to the document yet, so a failure leaves just the
    // status and the reason. If both failed, the graph's error is told.
    if (!graph || !view) {
        document.status = FleetStatus::Error;
        document.message = graph ? view.error().text() : std::string(graph.error().text());
        return;
    }
    add_fleet_status(facts.fleet.get(), document);
    document.quick_nodes = model::quick_nodes(*graph);
    document.graph = *std::move(graph);
    document.quick_device_actions = quick_actions(state, fleet, host, local, now);
    document.capability_trees = capability_trees(fleet, preferences.toggles);
    document.ui = *std::move(view);
    // Gives fleet and host away, so whatever reads them must come before. The notifications below
    // therefore take the devices from the finished desktop snapshot.
    document.desktop = desktop_snapshot(facts, account, std::move(fleet), std::move(host), document);
    document.pending_consents = facts.questions.get();
    document.notifications = notifications(facts.communication.get(), document.desktop->fleet.devices);
}

template <class... Ts>
auto any_change(async::WatchReader<Ts>&... readers) {
    // Nothing more comes from a source that is gone.
    return async::select_fair(async::when(!readers.closed(), readers.changed())...);
}

}  // namespace

StateDocument state_document(const Facts& facts) {
    const bool is_small = facts.profile == ui_core::ReleaseProfile::BatteryV1;
    StateDocument document{.status = status_of(facts),
                           .edition = is_small ? ipc::Edition::Battery : ipc::Edition::Full,
                           .advertised = facts.capabilities,
                           .features = feature_status(facts)};
    const FleetHealth& health = facts.health.get();
    // A person who is signed out gets an error's text through offer_sign_in, which ranks it among
    // other reasons and adds the offer. In the other states the text stands alone.
    if (document.status == FleetStatus::SignedOut) {
        offer_sign_in(facts, document);
    } else if (health.error) {
        document.message = text_of(*health.error);
    }
    // Comes last, since it reads the features set above and may change the status to Error.
    if (document.status == FleetStatus::Ready) add_fleet(facts, document);
    return document;
}

async::Task<> keep_state_document(Facts facts, async::Watch<StateDocument>& document) {
    async::Interval tick(std::chrono::seconds(2));
    for (;;) {
        // Runs before the first wait, so there is a document at once. The facts are the
        // coroutine's own, but the watch is a reference and must outlive the task.
        document.set_if_changed(state_document(facts));
        co_await async::select_fair(
            tick.tick(),
            std::apply([](auto&... readers) { return any_change(readers...); }, facts.readers()));
    }
}

}  // namespace pelisto::daemon
