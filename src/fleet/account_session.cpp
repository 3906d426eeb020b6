/*
 * Runs the work for one account and keeps its device list. serve_account lets prepare join the
 * remembered devices with this device's own record and open the links, then hands both to work,
 * which runs the features, the commands, the fleet loop and the wakes side by side. The list lives
 * in one watch that serve_account owns, and apply_cloud_inventory puts a newer list into the watch
 * it is given. What others see of the account goes through the Workplace, which is emptied once
 * work has ended.
 */
#include "fleet/account_session.h"

#include "base/log.h"
#include "fleet/commands.h"
#include "fleet/fleet_loop.h"
#include "fleet/push_token.h"
#include "fleet/wake.h"

#include <algorithm>
#include <chrono>
#include <string_view>
#include <utility>

namespace pelisto::fleet {

using async::Task;
using engine::AccountContext;
using engine::EngineError;
using engine::EngineResult;
using model::DeviceRecord;

namespace {

constexpr std::string_view kTarget = "pelisto_engine::fleet";
constexpr std::size_t kMostEvents = 64;  // in each of the session's queues

using Devices = std::vector<DeviceRecord>;

// The pointer goes into the vector, so it holds only until the list grows. merge adds a record
// only where this found none.
DeviceRecord* find(Devices& devices, const model::DeviceId& id) {
    const auto found = std::ranges::find(devices, id, &DeviceRecord::id);
    return found == devices.end() ? nullptr : &*found;
}

// Puts this device's own record into the list, with what the account knows better.
EngineResult<void> merge(Devices& devices, const DeviceRecord& local) {
    DeviceRecord* known = find(devices, local.id);
    if (!known) {
        devices.push_back(local);
        return {};
    }
    // The local record is the base, so its last_seen_at, capabilities and node_id win, while the
    // creation time and the custom name stay as the account has them. Of the two interaction times
    // the later one counts: known 10:00 and local 09:00 give 10:00.
    model::DeviceFields fields = local.fields;
    fields.created_at = known->fields.created_at;
    fields.custom_name = known->fields.custom_name;
    fields.last_interaction_at = std::max(fields.last_interaction_at, known->fields.last_interaction_at);
    auto merged = DeviceRecord::make(local.id, std::move(fields));
    if (!merged) return std::unexpected(EngineError::LocalSetup("invalid cached local device"));
    *known = *std::move(merged);
    return {};
}

// On success the list holds this device's own record, put there by merge, and serve_account counts
// on finding it.
struct Prepared {
    Devices devices;
    std::shared_ptr<link::LinkSession> link;  // null without links
};

// Without an inventory port, or when reading fails, the list is empty and the session starts all
// the same, knowing no other device yet.
Task<Devices> remembered_devices(const Workplace& workplace, const std::string& account) {
    if (!workplace.ports.inventory) co_return Devices();
    auto devices = co_await workplace.ports.inventory->load(account);
    if (devices) co_return *std::move(devices);
    log::warn(kTarget, "Could not read cached inventory", {{"error", devices.error()}});
    co_return Devices();
}

// What is known of the account before the cloud has answered, and the links to its devices.
Task<EngineResult<Prepared>> prepare(const Workplace& workplace, const AccountToServe& account,
                                     link::WakeSender wake) {
    Devices devices = co_await remembered_devices(workplace, account.account);
    // Comes before the links are opened, so that a device which the remembered list shows as
    // revoked goes no further.
    if (is_revoked(devices, workplace.device.id))
        co_return std::unexpected(EngineError::LocalIdentityRevoked());

    DeviceRecord local = workplace.device;
    local.fields.last_seen_at = account.repository.now();
    std::shared_ptr<link::LinkSession> link;
    if (workplace.ports.links) {
        // The capability has to be in the record before the links are given it, while node_id can
        // only follow once the link session is there to tell its key.
        local.fields.capabilities.insert(model::kPeerLink);
        auto opened = co_await workplace.ports.links({.account = account.account,
                                                      .device = local,
                                                      .only_local_network = account.offline,
                                                      .wake = std::move(wake),
                                                      .comeback = workplace.comeback});
        if (!opened) co_return std::unexpected(EngineError(std::move(opened.error())));
        link = *std::move(opened);
        local.fields.node_id = link->endpoint_key();
    }
    auto valid = DeviceRecord::make(local.id, std::move(local.fields));
    if (!valid) co_return std::unexpected(EngineError::LocalSetup("invalid local device"));
    auto merged = merge(devices, *valid);
    if (!merged) co_return failure(merged);
    co_return Prepared(std::move(devices), std::move(link));
}

void start_features(const Workplace& workplace, const AccountContext& account, async::TaskSet<>& features) {
    const engine::FeatureSupervisor& supervisor = workplace.supervisor;
    for (const engine::AccountFeature& feature : workplace.ports.features) {
        // The lambda holds copies of the function and the context, because it can still be called
        // after start_features has returned.
        features.spawn(
            supervisor.supervise(feature.name, [run = feature.run, account] { return run(account); }));
    }
    if (!account.offline && workplace.ports.push_token) {
        features.spawn(supervisor.supervise("push-token", [source = workplace.ports.push_token, account] {
            return register_token(account, source);
        }));
    }
}

// Everything that works for the account, until it is no longer the one, or something fails.
Task<EngineResult<void>> work(Workplace& workplace, AccountContext account, async::Watch<Devices>& devices,
                              async::Receiver<WakeRequest> wake_requests, Task<>& changed,
                              std::function<void()> running) {
    auto [events, requests] = async::queue<Event>(kMostEvents);
    auto [commands, command_requests] = async::queue<CommandRequest>(kMostEvents);
    CommandReceipts receipts;  // outlive a worker that fails and is started again

    // Declared after the queues and the receipts, and so destroyed before them: the commands task
    // below holds both by reference.
    async::TaskSet<> features;
    start_features(workplace, account, features);
    running();
    // Offline no commands are run and the inbox stays empty, so no events come in through it, but
    // the fleet loop runs as usual.
    if (!account.offline) {
        features.spawn(workplace.supervisor.supervise("commands", [&] {
            return run_commands(account, workplace.ports.ring, receipts, command_requests);
        }));
        workplace.inbox.set(std::move(events));
    }
    Task<EngineError> loop =
        fleet_loop(workplace, account, devices, std::move(requests), std::move(commands));
    Task<> wakes = send_wakes(account, std::move(wake_requests));
    for (;;) {
        // A feature that ends, or the wakes, only leads to another round. Two results end the
        // session: changed, which is a success, and the loop, whose result is always an error.
        auto event = co_await async::select(changed, loop, features.next(), wakes);
        if (event.index() == 0) co_return EngineResult<void>();
        if (event.index() == 1) co_return std::unexpected(std::get<1>(std::move(event)));
    }
}

}  // namespace

// A device that isn't in the list counts as not revoked, so an empty list revokes nobody.
bool is_revoked(const Devices& devices, const model::DeviceId& id) {
    return std::ranges::any_of(
        devices, [&](const DeviceRecord& each) { return each.id == id && each.fields.revoked; });
}

void Workplace::show_fleet(const Devices& devices, const std::vector<model::BatterySource>& batteries,
                           const OwnState& own, Timestamp now) {
    FleetView next = fleet_view(devices, batteries, now, own);
    // The lag isn't compared below, so a change in it alone wakes nobody.
    next.clock_lag = now - async::utc_now();
    const FleetView& shown = view.get();
    const bool is_news = shown.devices != next.devices || shown.batteries != next.batteries;
    if (is_news) {
        view.set(std::move(next));
    } else {
        // The view is stored even without news, so that whoever reads it next gets the one made
        // for this moment.
        view.set_quietly(std::move(next));
    }
}

void Workplace::clear() {
    inbox.set(std::nullopt);
    // Set openly and not quietly, since the devices of the account going away is news.
    view.set({});
    supervisor.clear();
}

Task<EngineResult<void>> serve_account(Workplace& workplace, AccountToServe account, Task<>& changed,
                                       std::function<void()> running) {
    auto [wakes, wake_requests] = async::queue<WakeRequest>(kMostEvents);
    link::WakeSender wake;
    if (!account.offline) wake = cloud_wake(std::move(wakes));
    // Opening the links may take a while, so changed is watched here too. An account that is given
    // up meanwhile ends as a success, before any of it was shown.
    auto event = co_await async::select(changed, prepare(workplace, account, std::move(wake)));
    if (event.index() == 0) co_return EngineResult<void>();
    EngineResult<Prepared>& prepared = std::get<1>(event);
    if (!prepared) co_return failure(prepared);

    async::Watch<Devices> devices(std::move(prepared->devices));
    // Kept here besides the context, which moves into work, because the link still has to be shut
    // down afterwards.
    const std::shared_ptr<link::LinkSession> link = std::move(prepared->link);
    // Shows the remembered devices at once, still without batteries.
    workplace.view.set(fleet_view(devices.get(), {}, account.repository.now()));
    EngineResult<void> ended =
        co_await work(workplace,
                      {.account = std::move(account.account),
                       .local = *std::ranges::find(devices.get(), workplace.device.id, &DeviceRecord::id),
                       .repository = std::move(account.repository),
                       .devices = devices.subscribe(),
                       .link = link,
                       .offline = account.offline,
                       .comeback = workplace.comeback,
                       .since = async::MonoClock::now()},
                      devices, std::move(wake_requests), changed, std::move(running));
    // Goes first because the shutdown is awaited: meanwhile the view and the inbox no longer stand
    // for this account.
    workplace.clear();
    if (link) co_await link->shutdown();
    co_return ended;
}

Task<EngineResult<void>> apply_cloud_inventory(const Workplace& workplace, const AccountContext& account,
                                               async::Watch<Devices>& shown, Devices devices, bool force) {
    if (!force && devices == shown.get()) co_return EngineResult<void>();
    // The links come first. If they fail to take the list, it is neither remembered nor shown and
    // the caller gets the error, whereas a failed store is only logged.
    if (account.link) {
        const auto told = co_await account.link->replace_fleet(devices);
        if (!told) co_return std::unexpected(EngineError(told.error()));
    }
    if (workplace.ports.inventory) {
        const auto stored = co_await workplace.ports.inventory->store(account.account, devices);
        if (!stored) log::warn(kTarget, "Could not persist cloud inventory", {{"error", stored.error()}});
    }
    // Checked after the list was stored, so that prepare finds the revocation at the next start
    // and stops there. Such a list doesn't reach the watch.
    if (is_revoked(devices, account.local.id)) co_return std::unexpected(EngineError::LocalIdentityRevoked());
    shown.set_if_changed(std::move(devices));
    co_return EngineResult<void>();
}

}  // namespace pelisto::fleet
