/*
 * Decides again and again for whom the device works: for the signed-in user, else for the
 * remembered account, else for nobody. Both kinds of account go through run_session to
 * serve_account, together with a `changed` task that ends the session once the account is no
 * longer the right one or the engine is told to stop. run_user tries failed sessions again by
 * itself, while run_offline makes one attempt and goes back to the loop in run(), which looks anew
 * at who is there. Each step reports through set_health, and Reset has the last word when run()
 * ends.
 */
#include "fleet/fleet_engine.h"

#include "base/log.h"
#include "fleet/account_session.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <set>
#include <string_view>
#include <utility>

namespace pelisto::fleet {

using async::CancelToken;
using async::Task;
using engine::EngineError;
using engine::EngineResult;
using std::chrono::seconds;

namespace {

constexpr std::string_view kTarget = "pelisto_engine::fleet";
// Indexed by FleetHealth::State in set_health, so the order must be that of the enumeration, and a
// new state needs a label here.
constexpr std::array<std::string_view, 5> kLabels{"stopped", "signed_out", "connecting", "running", "failed"};

constexpr Duration kFirstRetry = seconds(1);
constexpr Duration kLongestRetry = seconds(30);
constexpr Duration kOfflineRetry = seconds(5);
constexpr Duration kGoodRun = seconds(60);  // after which a failure counts as the first one

using User = async::WatchReader<std::optional<cloud::SignedInUser>>;
using Account = async::WatchReader<std::optional<std::string>>;

// Compares the identifier alone, so a new value for the same user doesn't end a session.
bool is_signed_in(const User& user, const std::string& account) {
    return user.get() && user.get()->user_id == account;
}

// Until somebody else is signed in, or nobody.
Task<> user_changed(CancelToken stop, User user, std::string account) {
    while (is_signed_in(user, account)) {
        // A closed watch has no more changes to wait for. Its branch is left out then, or the loop
        // would turn without a pause; what remains is the wait for `stop`.
        const auto event =
            co_await async::select(stop.cancelled(), async::when(!user.closed(), user.changed()));
        if (event.index() == 0) co_return;
    }
}

// Until somebody is signed in, or the account is not the one to go on with any more.
Task<> offline_account_changed(CancelToken stop, User user, Account remembered, std::string account) {
    while (!user.get() && remembered.get() == account) {
        const auto event =
            co_await async::select(stop.cancelled(), async::when(!user.closed(), user.changed()),
                                   async::when(!remembered.closed(), remembered.changed()));
        if (event.index() == 0) co_return;
    }
}

// The set starts with two names that no feature may take, and `insert` tells whether a name was
// new. Two features named "a" fail at the second one.
bool names_are_free(const std::vector<engine::AccountFeature>& features) {
    std::set<std::string_view> taken{"commands", "push-token"};
    return std::ranges::all_of(
        features, [&](const engine::AccountFeature& each) { return taken.insert(each.name).second; });
}

// Nothing is offered that nothing is there for.
bool are_valid(const model::DeviceRecord& device, const FleetPorts& ports) {
    // Checked in one direction: a capability needs its port, but a port without the capability is
    // accepted.
    return !device.fields.revoked && (!device.has("battery.alerts") || ports.alerts) &&
           (!device.has("find.ring") || ports.ring) && (!device.has(model::kPeerLink) || ports.links) &&
           names_are_free(ports.features);
}

}  // namespace

// Whoever follows the engine sees that it has stopped, however that happened.
struct FleetEngine::Reset {
    // As a destructor, this also runs when the task is dropped halfway. The workplace is cleared
    // first, so that whoever hears of Stopped finds no old devices in the view.
    ~Reset() {
        engine.workplace_.clear();
        engine.set_health({.state = FleetHealth::Stopped});
    }
    FleetEngine& engine;
};

EngineResult<std::unique_ptr<FleetEngine>> FleetEngine::make(cloud::CloudServices services,
                                                             model::DeviceRecord device, FleetPorts ports,
                                                             BatteryAlertPolicy policy,
                                                             const Account& offline_account) {
    if (!are_valid(device, ports)) {
        return std::unexpected(EngineError::LocalSetup("invalid fleet ports or features"));
    }
    return std::unique_ptr<FleetEngine>(
        new FleetEngine(std::move(services), std::move(device), std::move(ports), policy, offline_account));
}

// `services` has been moved from by the time the workplace is set up, so that reads `services_`,
// which must stay declared before `workplace_`.
FleetEngine::FleetEngine(cloud::CloudServices services, model::DeviceRecord device, FleetPorts ports,
                         BatteryAlertPolicy policy, const Account& offline_account)
    : services_(std::move(services)),
      offline_account_(offline_account),
      workplace_{.device = std::move(device),
                 .ports = std::move(ports),
                 .policy = policy,
                 .comeback = services_.auth->comeback()} {}

FleetHandle FleetEngine::handle() const {
    return {.view = workplace_.view.subscribe(),
            .health = health_.subscribe(),
            .features = workplace_.supervisor.health(),
            .inbox = workplace_.inbox.subscribe(),
            .last_interaction = workplace_.last_interaction};
}

void FleetEngine::set_health(FleetHealth health) {
    log::info(kTarget, "Fleet state changed", {{"state", kLabels[health.state]}});
    health_.set(std::move(health));
}

// The account that this device worked for last may have put it out, before this start.
Task<> FleetEngine::show_signed_out() {
    set_health({.state = FleetHealth::SignedOut});  // first, since a disk may be slow
    if (!workplace_.ports.inventory) co_return;
    const auto devices = co_await workplace_.ports.inventory->load_latest();
    if (devices && is_revoked(*devices, workplace_.device.id)) {
        set_health({.state = FleetHealth::SignedOut, .error = EngineError::LocalIdentityRevoked()});
    }
}

Task<EngineResult<void>> FleetEngine::run(CancelToken stop) {
    const Reset reset{*this};
    User user = services_.auth->user();
    while (!stop.is_cancelled()) {
        // Both values are marked as seen before a branch is chosen, so a change from here on wakes
        // the wait at the bottom and isn't lost.
        const std::optional<cloud::SignedInUser> signed_in = user.get_and_mark();
        const std::optional<std::string> remembered = offline_account_.get_and_mark();
        if (signed_in) {
            co_await run_user(signed_in->user_id, stop);
        } else if (remembered) {
            // An error comes back only where there is no repository for the account, and it ends
            // the engine. A failed session has been shown and waited out inside.
            const auto ended = co_await run_offline(*remembered, stop);
            if (!ended) co_return ended;
        } else {
            // run_user may have left SignedOut together with the reason, a revocation. Setting the
            // state again would wipe that out.
            if (health_.get().state != FleetHealth::SignedOut) co_await show_signed_out();
            const auto event = co_await async::select_fair(
                stop.cancelled(), user.changed(),
                async::when(!offline_account_.closed(), offline_account_.changed()));
            if (event.index() == 1 && !std::get<1>(event)) break;  // nobody can sign in any more
        }
    }
    co_return EngineResult<void>();
}

Task<> FleetEngine::run_user(std::string account, CancelToken stop) {
    // Read before the first session, so that the sign-out below names the sign-in that this run
    // began with.
    const std::uint64_t epoch = services_.auth->epoch();
    // One task for all attempts. Sessions and pauses wait for the same one by reference, so a
    // change of user ends either.
    Task<> changed = user_changed(std::move(stop), services_.auth->user(), account);
    async::Pauses pauses(workplace_.comeback, kFirstRetry, kLongestRetry);
    // The same for all attempts, since it knows since when the cloud is away.
    const auto repository = services_.repository_for_user(account);
    for (;;) {
        const async::Instant start = async::MonoClock::now();
        EngineResult<void> ended = co_await run_session(account, repository, false, changed);
        if (ended) co_return;
        // A session that fails after 90 seconds starts the pauses afresh; one that fails after 20
        // goes on to the next pause.
        if (async::MonoClock::now() - start >= kGoodRun) pauses.reset();
        // A revoked device signs itself out, and run() then finds nobody signed in. Where the
        // sign-out fails, its error takes the place of the revocation and the session is tried
        // again after a pause.
        if (ended.error() == EngineError::LocalIdentityRevoked()) {
            const auto signed_out = co_await services_.auth->sign_out_epoch(epoch);
            if (signed_out) co_return set_health({.state = FleetHealth::SignedOut, .error = ended.error()});
            ended = std::unexpected(EngineError(signed_out.error()));
        }
        set_health({.state = FleetHealth::Failed, .error = ended.error()});
        const auto event = co_await async::select(changed, pauses.next());
        if (event.index() == 0) co_return;
    }
}

Task<EngineResult<void>> FleetEngine::run_offline(std::string account, CancelToken stop) {
    const auto repository = services_.repository_for_user(account);
    if (!repository) co_return std::unexpected(EngineError(repository.error()));
    Task<> changed =
        offline_account_changed(std::move(stop), services_.auth->user(), offline_account_, account);
    const EngineResult<void> ended = co_await run_session(std::move(account), repository, true, changed);
    if (ended) co_return ended;
    set_health({.state = FleetHealth::Failed, .error = ended.error()});
    // The pause is the same each time, and a change of account cuts it short. Success is returned
    // even so, since run() would end on an error.
    co_await async::select_fair(changed, async::sleep(kOfflineRetry));
    co_return EngineResult<void>();
}

Task<EngineResult<void>> FleetEngine::run_session(
    std::string account, cloud::CloudResult<cloud::FirestoreFleetRepository> repository, bool offline,
    Task<>& changed) {
    set_health({.state = FleetHealth::Connecting});
    // The failed repository is handed in as it is, so that it comes out as a failure of the
    // session and run_user shows it like the others.
    if (!repository) co_return std::unexpected(EngineError(repository.error()));
    co_return co_await serve_account(workplace_, {std::move(account), *std::move(repository), offline},
                                     changed, [this] { set_health({.state = FleetHealth::Running}); });
}

}  // namespace pelisto::fleet
