/*
 * Runs one account's fleet work as a single coroutine. Each turn waits for the first of many
 * sources: the registration, three cloud lists, two local battery readers, background deletions,
 * the event queue, the last interaction and a tick. The winner's handler changes the shared state,
 * and `finish_turn` then shows the fleet and writes what is due. The order is strict: cloud lists
 * are followed only once the device is registered, and battery readings are written only once the
 * stored batteries and alerts are known. A handler that gives an error ends the loop; failed
 * writes and edits go back to whoever asked, if anyone did.
 */
#include "fleet/fleet_loop.h"

#include "async/first_of.h"
#include "base/log.h"
#include "cloud/repository_reads.h"
#include "cloud/repository_writes.h"
#include "fleet/fleet_view.h"
#include "fleet/publications.h"
#include "fleet/registration.h"
#include "fleet/wake.h"
#include "fleet/watched_list.h"
#include "fleet/write_backoff.h"
#include "model/election.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <string_view>
#include <utility>
#include <variant>

namespace pelisto::fleet {

using async::Instant;
using async::MonoClock;
using async::on;
using async::Task;
using async::when;
using engine::AccountContext;
using engine::EngineError;
using engine::EngineResult;
using model::DeviceRecord;
using model::kHeartbeatPeriod;
using std::chrono::seconds;

namespace {

constexpr std::string_view kTarget = "pelisto_engine::fleet";
constexpr Duration kEarlyHeartbeat = seconds(60);  // after the last one, for a good reason
constexpr Duration kReaderPause = seconds(5);      // before a reader that has ended is started again
constexpr Duration kFarewell = seconds(10);        // while the person waits on after the edit
// Bounds `waiting_`. With 64 requests still wanted, the 65th is refused at once instead of being
// queued.
constexpr std::size_t kMostWaiting = 64;

using Devices = std::vector<DeviceRecord>;
using Ended = std::optional<EngineError>;  // what the loop ends with, if it does

// One of this device's readers, which is opened again some time after it has ended.
template <class T>
struct LocalReadings {
    explicit LocalReadings(std::function<Readings<T>()> its_reader) : reader(std::move(its_reader)) {}

    // Without a reader function this stays closed for good. The first call opens at once, since
    // `restart_at` starts as the moment of construction.
    void open_if_due() {
        if (!stream && reader && MonoClock::now() >= restart_at) stream.emplace(reader());
    }
    // Only sets the time before which the reader stays closed; the loop's tick does the reopening.
    // So a reader that ended comes back after five seconds or up to about one tick later.
    void close() {
        stream.reset();
        restart_at = async::later(MonoClock::now(), kReaderPause);
    }

    std::function<Readings<T>()> reader;
    std::optional<Readings<T>> stream;
    Instant restart_at = MonoClock::now();
};

// Never ready while nothing is read.
template <class T>
class NextReading {
public:
    // Made anew each turn, so a stream that was closed or reopened in one turn is noticed in the
    // next. `take` needs a `poll` that was true, since it doesn't check for a stream itself.
    explicit NextReading(LocalReadings<T>& readings) {
        if (readings.stream) next_.emplace(readings.stream->next());
    }
    bool poll(async::Node& node) { return next_ && next_->poll(node); }
    auto take() { return next_->take(); }
    void leave() noexcept {
        if (next_) next_->leave();
    }

private:
    std::optional<typename Readings<T>::Next> next_;
};

// Keeps the news of a list, if there are any.
template <class T>
Ended keep(EngineResult<std::optional<std::vector<T>>> news, std::vector<T>& list, bool& is_known) {
    // An error here ends the loop. News without a list leaves both the old list and `is_known` as
    // they are, while an empty list is a real one: it replaces the old and counts as known.
    if (!news) return news.error();
    if (!*news) return std::nullopt;
    list = **std::move(news);
    is_known = true;
    return std::nullopt;
}

}  // namespace

class FleetLoop {
public:
    // Starts from the interaction in the local record, so one that isn't later gives no reason for
    // an early heartbeat. The regular heartbeat is due a full period from now, but an early one
    // may go out as soon as the device is registered.
    FleetLoop(Workplace& workplace, const AccountContext& account, async::Watch<Devices>& shown,
              async::Sender<CommandRequest> commands)
        : workplace_(workplace),
          account_(account),
          shown_(shown),
          commands_(std::move(commands)),
          publications_(account, workplace.policy),
          writes_(account.comeback),
          own_battery_(workplace.ports.battery),
          accessories_(workplace.ports.accessories),
          own_{.device = account.local.id},
          next_heartbeat_(async::later(MonoClock::now(), kHeartbeatPeriod)),
          published_interaction_(account.local.fields.last_interaction_at) {}

    Task<EngineError> run(async::Receiver<Event> events);

private:
    void start_over();

    // ---- What one event comes to ----
    Task<Ended> registered(EngineResult<Devices> devices);
    Task<Ended> devices_changed(EngineResult<std::optional<Devices>> devices);
    Task<Ended> handle(std::optional<Event> event);
    Task<Ended> handle(event::Edit request);
    Task<Ended> handle(event::SyncNow request);
    Task<Ended> handle(event::Ring request);
    Task<Ended> handle(CommandRequest request);
    Task<cloud::CloudResult<void>> apply(FleetEdit edit) const;
    Task<> take_over(const FleetEdit& edit);
    Task<> refresh();
    void read(std::optional<EngineResult<std::vector<model::BatteryComponent>>> reading);
    void read(std::optional<EngineResult<std::vector<AccessoryReading>>> reading);

    // ---- What follows each event ----
    Task<> finish_turn();
    void show(Timestamp now);
    Task<EngineResult<void>> write_heartbeat(Timestamp now, bool forced);
    Task<EngineResult<void>> write_batteries(Timestamp now, bool forced);
    Task<> keep_alerts(Timestamp now);
    bool shows_alerts(Timestamp now) const;

    // `force` is true just once, for the list that the registration gives. Lists from the stream,
    // from an edit or from a refresh go through without it.
    Task<EngineResult<void>> apply_inventory(Devices devices, bool force) {
        return apply_cloud_inventory(workplace_, account_, shown_, std::move(devices), force);
    }

    Workplace& workplace_;
    const AccountContext& account_;
    async::Watch<Devices>& shown_;
    async::Sender<CommandRequest> commands_;

    Publications publications_;
    WriteBackoff writes_;
    LocalReadings<model::BatteryComponent> own_battery_;
    LocalReadings<AccessoryReading> accessories_;
    // Requests that come before the loop is settled stay here over many turns; the first settled
    // turn answers them all.
    std::vector<event::Done> waiting_;  // for everything to be written

    Task<EngineResult<Devices>> registration_;
    std::optional<cloud::ListStream<DeviceRecord>> devices_;
    std::optional<cloud::ListStream<model::BatterySource>> batteries_;
    std::optional<cloud::ListStream<model::BatteryAlert>> alerts_;

    bool is_registered_ = false;
    // These two go from false to true and never back, so a list that goes away later doesn't stop
    // the writing.
    bool knows_batteries_ = false;
    bool knows_alerts_ = false;
    bool is_settled_ = false;  // it knows what was stored, before it writes any reading
    OwnState own_;
    Instant next_heartbeat_;
    Instant early_heartbeat_ = MonoClock::now();
    // Moves on only after a heartbeat was written. After a failure the newer interaction still
    // differs from it and remains a reason to write.
    std::optional<Timestamp> published_interaction_;
    async::TaskSet<> deletions_;  // of the batteries of revoked devices
};

// With what is stored now: a list that is being read may be older than an edit.
void FleetLoop::start_over() {
    // An edit can arrive before the registration is done. The registration then begins again as
    // well, while one that has succeeded is never repeated.
    if (!is_registered_) registration_ = register_device(account_);
    devices_.emplace(cloud::devices(account_.repository));
    batteries_.emplace(cloud::batteries(account_.repository));
    alerts_.emplace(cloud::alerts(account_.repository));
}

Task<EngineError> FleetLoop::run(async::Receiver<Event> events) {
    async::WatchReader<std::optional<Interaction>> interaction = workplace_.last_interaction->subscribe();
    auto back = account_.comeback.subscribe();
    // Turns false when the queue gives an empty event, which means that no more will come. Without
    // it the closed queue could win turn after turn; the loop itself goes on for the account.
    bool is_asked = true;
    bool devices_away = false;
    bool batteries_away = false;
    bool alerts_away = false;
    // The tick also gives every quiet stretch a turn's end, and it is there that due heartbeats
    // and held-back writes are looked at again. Offline there is nothing to write, so it can be
    // slower.
    async::Interval tick(account_.offline ? kReaderPause : seconds(1));
    // Has to come before the loop: `devices_->next()` and the two like it are evaluated each turn,
    // even while their condition is false, so the optionals must already hold a stream.
    start_over();
    own_battery_.open_if_due();
    accessories_.open_if_due();
    for (;;) {
        // Offline the registration is never waited for. `is_registered_` then stays false, which
        // keeps the lists closed and stops `finish_turn` after it has shown the fleet: the local
        // readers and the view still work.
        Ended ended = co_await async::first_of_fair<Ended>(
            on(when(!account_.offline, registration_),
               [this](auto devices) { return registered(std::move(devices)); }),
            on(when(is_registered_, devices_->next()),
               [&](auto list) { return devices_changed(snapshot(std::move(list), devices_away)); }),
            on(when(is_registered_, batteries_->next()),
               [&](auto list) {
                   return keep(snapshot(std::move(list), batteries_away), publications_.batteries,
                               knows_batteries_);
               }),
            on(when(is_registered_, alerts_->next()),
               [&](auto list) {
                   return keep(snapshot(std::move(list), alerts_away), publications_.alerts, knows_alerts_);
               }),
            on(deletions_.next(), [] {}),
            on(NextReading(own_battery_), [this](auto reading) { read(std::move(reading)); }),
            on(NextReading(accessories_), [this](auto reading) { read(std::move(reading)); }),
            on(when(is_asked, events.recv()),
               [&](auto event) {
                   is_asked = event.has_value();
                   return handle(std::move(event));
               }),
            on(when(!interaction.closed(), interaction.changed()), [] {}),  // the turn's end looks at it
            on(tick.tick(), [this] {
                own_battery_.open_if_due();
                accessories_.open_if_due();
            }));
        // An end leaves at once, without another `finish_turn`.
        if (ended) co_return *std::move(ended);
        // Brings the next heartbeat forward, but not to less than a minute after the last one. If
        // that was at 0 s and the network returns at 20 s, it becomes due at 60 s; if it returns
        // at 200 s, it is due at the end of this turn. `min` never puts it off.
        if (back.has_changed()) {
            back.get_and_mark();
            devices_away = false;  // a list that is as before doesn't come again
            // Others may have missed this device where it was. But each container brings a network, too.
            next_heartbeat_ = std::min(next_heartbeat_, early_heartbeat_);
        }
        co_await finish_turn();
    }
}

// The flag is set last, after the inventory has been applied, because it opens the cloud lists and
// the writes of `finish_turn`. A failure in either step ends the loop with the flag still false.
Task<Ended> FleetLoop::registered(EngineResult<Devices> devices) {
    if (!devices) co_return devices.error();
    const auto applied = co_await apply_inventory(*std::move(devices), true);
    if (!applied) co_return applied.error();
    is_registered_ = true;
    co_return Ended();
}

Task<Ended> FleetLoop::devices_changed(EngineResult<std::optional<Devices>> devices) {
    if (!devices) co_return devices.error();
    if (!*devices) co_return Ended();
    const auto applied = co_await apply_inventory(**std::move(devices), false);
    if (!applied) co_return applied.error();
    co_return Ended();
}

// An ended stream and a failed one are treated alike: closed, and opened again after the pause.
// Trouble with local readers never ends the loop. A reading that is refused leaves the stream
// open, since the next one may be good.
void FleetLoop::read(std::optional<EngineResult<std::vector<model::BatteryComponent>>> reading) {
    if (!reading || !*reading) {
        log::warn(kTarget, "Local battery stream ended");
        own_battery_.close();
        return;
    }
    const auto taken = publications_.self_reading(**std::move(reading), account_.repository.now());
    if (!taken) {
        log::warn(kTarget, "Invalid self battery observation ignored", {{"error", taken.error().text()}});
    }
}

void FleetLoop::read(std::optional<EngineResult<std::vector<AccessoryReading>>> reading) {
    if (!reading || !*reading) {
        log::warn(kTarget, "Accessory inventory stream ended");
        accessories_.close();
        return;
    }
    publications_.accessories(**std::move(reading));
}

// ---- Requests ----

Task<Ended> FleetLoop::handle(std::optional<Event> event) {
    if (!event) co_return Ended();
    // Picks the overload by the type of the alternative. Each alternative needs an overload of its
    // own: one without would convert back to `std::optional<Event>` and call this method again
    // without end. The handlers take their request by value, so that it lives in their own
    // coroutine and not in the lambda.
    co_return co_await std::visit([this](auto each) { return handle(std::move(each)); }, *std::move(event));
}

// Stores the edit first and changes the local state only when that has succeeded, so a failed edit
// leaves nothing to undo. Its error goes to the one who asked, and the loop goes on.
Task<Ended> FleetLoop::handle(event::Edit request) {
    if (!request.done.wanted()) co_return Ended();
    const auto edited = co_await apply(request.edit);
    if (!edited) {
        request.done.send(std::unexpected(EngineError(edited.error())));
        co_return Ended();
    }
    co_await take_over(request.edit);
    if (const auto* revoked = std::get_if<fleet_edit::RevokeDevice>(&request.edit)) {
        Task<> deletion = cloud::delete_batteries_of(account_.repository, revoked->device);
        // The answer goes out before the deletion, which gets ten seconds at most. The error then
        // ends the loop, as the account is of no more use to a device that is revoked.
        if (revoked->device == account_.local.id) {
            request.done.send({});
            co_await async::with_timeout(kFarewell, std::move(deletion));  // before the sign-in goes, too
            co_return EngineError(EngineError::LocalIdentityRevoked());
        }
        start_over();
        // Left to run beside the loop, so that the answer below doesn't wait for it.
        if (!revoked->keeps_batteries) deletions_.spawn(std::move(deletion));
    } else {
        co_await refresh();
    }
    request.done.send({});
    co_return Ended();
}

// Takes a copy of the edit, since the names are moved out of it while the caller still needs its
// own for `take_over`. What is none of the first three kinds has to be `DeleteAccessory`:
// `std::get` throws for anything else, so a new kind of edit needs its branch here and in
// `take_over`.
Task<cloud::CloudResult<void>> FleetLoop::apply(FleetEdit edit) const {
    const cloud::FirestoreFleetRepository& repository = account_.repository;
    if (auto* device = std::get_if<fleet_edit::RenameDevice>(&edit)) {
        co_return co_await cloud::rename_device(repository, device->device, std::move(device->name));
    }
    if (auto* accessory = std::get_if<fleet_edit::RenameAccessory>(&edit)) {
        co_return co_await cloud::rename_device(repository, accessory->source, std::move(accessory->name));
    }
    if (const auto* device = std::get_if<fleet_edit::RevokeDevice>(&edit)) {
        co_return co_await cloud::revoke_device(repository, device->device);
    }
    auto deleted = co_await cloud::delete_battery_at(
        repository, std::get<fleet_edit::DeleteAccessory>(edit).source, std::nullopt, repository.epoch());
    if (!deleted) co_return failure(deleted);
    co_return cloud::CloudResult<void>();
}

// An edit that is stored holds here at once, whenever the lists can be read again. And the next start knows
// it, too.
Task<> FleetLoop::take_over(const FleetEdit& edit) {
    const auto tidy = [](const std::optional<std::string>& name) { return *DeviceRecord::custom_name(name); };
    Devices devices = shown_.get();
    if (const auto* device = std::get_if<fleet_edit::RenameDevice>(&edit)) {
        for (DeviceRecord& each : devices) {
            if (each.id == device->device) each.fields.custom_name = tidy(device->name);
        }
    } else if (const auto* accessory = std::get_if<fleet_edit::RenameAccessory>(&edit)) {
        publications_.rename(accessory->source, tidy(accessory->name));
    } else if (const auto* revoked = std::get_if<fleet_edit::RevokeDevice>(&edit)) {
        // `|=` keeps devices revoked that were so before; a plain assignment would bring them
        // back.
        for (DeviceRecord& each : devices) each.fields.revoked |= each.id == revoked->device;
    } else {
        publications_.remove(std::get<fleet_edit::DeleteAccessory>(edit).source);
    }
    co_await apply_inventory(std::move(devices), false);
}

// Whoever has edited the fleet sees what others have changed since. The edit is done, whatever comes of this.
Task<> FleetLoop::refresh() {
    start_over();
    auto [devices, batteries, alerts] = co_await async::join(cloud::list_devices(account_.repository),
                                                             cloud::list_batteries(account_.repository),
                                                             cloud::list_alerts(account_.repository));
    // Each list is taken by itself. One that couldn't be read leaves what is held already, and the
    // others still count.
    if (batteries) publications_.batteries = *std::move(batteries);
    if (alerts) publications_.alerts = *std::move(alerts);
    if (devices) {
        const auto applied = co_await apply_inventory(*std::move(devices), false);
        if (!applied) {
            log::warn(kTarget, "Could not apply cloud inventory after fleet edit",
                      {{"error", applied.error().text()}});
        }
    }
    // Shown here and not just at the turn's end, because the caller answers right after this, and
    // whoever asked should then find the new state.
    show(account_.repository.now());
}

Task<Ended> FleetLoop::handle(event::Ring request) {
    if (!request.done.wanted()) co_return Ended();
    // Judged by the list that is shown, without asking the cloud: the target has to be in it, not
    // revoked, and able to ring. The same holds for a request to stop ringing.
    const bool rings = std::ranges::any_of(shown_.get(), [&](const DeviceRecord& each) {
        return each.id == request.device && !each.fields.revoked && each.has("find.ring");
    });
    if (!rings) {
        request.done.send(std::unexpected(EngineError::Temporary("target does not accept ring commands")));
        co_return Ended();
    }
    const auto type = request.ringing ? model::CommandType::Ring : model::CommandType::StopRing;
    request.done.send(co_await send_command(account_.repository, account_.local, request.device, type));
    co_return Ended();
}

Task<Ended> FleetLoop::handle(event::SyncNow request) {
    if (!request.done.wanted()) co_return Ended();
    // The reading is taken in before the request is queued, so that the end of this same turn can
    // write it. One that is refused fails the request at once, and nothing is queued.
    if (request.reading) {
        auto taken = publications_.self_reading(*std::move(request.reading), account_.repository.now());
        if (!taken) {
            request.done.send(std::move(taken));
            co_return Ended();
        }
    }
    // Done before counting, so that requests nobody waits for take up no room. With 64 queued and
    // two of them given up, 62 remain and this one fits.
    std::erase_if(waiting_, [](const event::Done& each) { return !each.wanted(); });
    if (waiting_.size() < kMostWaiting) {
        waiting_.push_back(std::move(request.done));
    } else {
        request.done.send(std::unexpected(EngineError::Temporary("fleet sync queue full")));
    }
    co_return Ended();
}

Task<Ended> FleetLoop::handle(CommandRequest request) {
    // Only passes the request on and never waits, so carrying it out doesn't hold up the loop. It
    // isn't moved from here, since a refused one still needs its `reply` for the error.
    if (!commands_.try_send(request)) {
        request.reply.send(std::unexpected(EngineError::Temporary("fleet command queue unavailable")));
    }
    co_return Ended();
}

// ---- The end of a turn ----

Task<> FleetLoop::finish_turn() {
    // One time for the whole turn, so that what is shown and what is written are judged by the
    // same moment.
    const Timestamp now = account_.repository.now();
    show(now);  // first, since a silent network holds up all that follows
    if (!is_registered_) co_return;
    // Happens once. The baseline is taken from the stored lists before this device writes any
    // reading of its own.
    if (!is_settled_ && knows_batteries_ && knows_alerts_) {
        publications_.seed_alert_baseline();
        is_settled_ = true;
    }
    std::erase_if(waiting_, [](const event::Done& each) { return !each.wanted(); });
    const bool forced = is_settled_ && !waiting_.empty();  // they wait on for all to be written
    EngineResult<void> heartbeat = co_await write_heartbeat(now, forced);
    // Heartbeats go out before this point, batteries don't. Those who wait stay queued for a later
    // turn.
    if (!is_settled_) co_return;
    EngineResult<void> batteries = co_await write_batteries(now, forced);
    // The queue is emptied before the answers go out. All get the same one: the heartbeat's
    // failure if there is one, otherwise what came of the batteries. A failure here doesn't end
    // the loop.
    for (event::Done& done : std::exchange(waiting_, {})) done.send(heartbeat ? batteries : heartbeat);
    co_await keep_alerts(now);
}

// Readings change here when they would be worth publishing, and no more often.
void FleetLoop::show(Timestamp now) {
    // Starts from what is pending and puts the reading shown before back wherever the new one
    // isn't worth publishing. Sources that are no longer pending drop out, since the map is
    // replaced as a whole.
    auto readings = publications_.pending();
    for (auto& [id, reading] : readings) {
        // Otherwise a reading would look newer than its own stored copy: .123456789 against
        // .123456. `fleet_view` would then lay it over the cloud's version although nothing had
        // changed.
        reading.fields.observed_at =
            reading.fields.observed_at.cut_to_microseconds();  // as the store has them
        const auto shown = own_.readings.find(id);
        if (shown == own_.readings.end()) continue;
        const Timestamp shown_at = shown->second.fields.observed_at;
        if (!should_publish(reading, shown->second, shown_at, now)) reading = std::move(shown->second);
    }
    own_.readings = std::move(readings);
    workplace_.show_fleet(shown_.get(), publications_.batteries, own_, now);
}

Task<EngineResult<void>> FleetLoop::write_heartbeat(Timestamp now, bool forced) {
    const std::optional<Interaction>& latest = workplace_.last_interaction->get();
    std::optional<Timestamp> interaction = published_interaction_;
    // Interactions with another account don't count. An empty optional is less than any time, so
    // `max` also works when none has been published, and the result never goes back.
    if (latest && latest->account == account_.account)
        interaction = std::max(interaction, std::optional(latest->at));

    const Instant start = MonoClock::now();
    // Three reasons: somebody waits, the period is over, or there is a newer interaction and the
    // last heartbeat is a minute old. After one at 0 s, an interaction at 10 s is written at about
    // 60 s.
    const bool is_due = forced || start >= next_heartbeat_ ||
                        (interaction != published_interaction_ && start >= early_heartbeat_);
    if (!is_due) co_return EngineResult<void>();
    const auto written = co_await writes_.run(
        "heartbeat", forced, cloud::heartbeat(account_.repository, account_.local.id, now, interaction));
    // Nothing came back, so the write was held off. That counts as no failure, and the times stay
    // as they are, so it is still due next turn.
    if (!written) co_return EngineResult<void>();  // not yet again
    if (!*written) co_return *written;
    published_interaction_ = interaction;
    // Counted from the end of the write, so that a slow one doesn't bring the next closer.
    next_heartbeat_ = async::later(MonoClock::now(), kHeartbeatPeriod);
    early_heartbeat_ = async::later(MonoClock::now(), kEarlyHeartbeat);
    co_return *written;
}

// All that this device has read and the cloud doesn't know. Gives the first failure.
Task<EngineResult<void>> FleetLoop::write_batteries(Timestamp now, bool forced) {
    EngineResult<void> first;
    const auto pending = publications_.pending();
    for (const auto& [id, reading] : pending) {
        // Each source has a key of its own, so a reading that keeps failing doesn't hold back the
        // others.
        const auto written = co_await writes_.run("battery:" + std::string(id.text()), forced,
                                                  publications_.publish(reading, now));
        if (written && *written) continue;
        // `first` stands for success until a failure replaces it, and no later one can. If A is
        // written and B and C fail, the result is B's error.
        if (written && first) first = *written;
        if (account_.repository.firestore().away_since()) break;  // one is enough to ask it
    }
    co_return first;
}

Task<> FleetLoop::keep_alerts(Timestamp now) {
    // Done by each device in every settled turn, whether or not it is the one to show alerts.
    co_await publications_.reconcile(writes_, now);
    if (!workplace_.ports.alerts || !shows_alerts(now)) co_return;
    co_await writes_.run("alert-claim", false, publications_.show(workplace_.ports.alerts, now));
}

// Whether this device is the one. The first feature with an opinion decides.
bool FleetLoop::shows_alerts(Timestamp now) const {
    for (const engine::AccountFeature& feature : workplace_.ports.features) {
        if (!feature.battery_alert_winner) continue;
        const engine::AlertWinner winner = feature.battery_alert_winner(shown_.get(), now);
        // Any other answer is final, also one that names another device: later features and the
        // common election are then not asked.
        if (!std::holds_alternative<engine::NoOpinion>(winner)) {
            return winner == engine::AlertWinner(account_.local.id);
        }
    }
    return model::AlertElection::winner(shown_.get(), now) == account_.local.id;
}

Task<EngineError> fleet_loop(Workplace& workplace, const AccountContext& account,
                             async::Watch<Devices>& shown, async::Receiver<Event> events,
                             async::Sender<CommandRequest> commands) {
    // Lives in this coroutine's frame until `run` has ended, which it needs since `run` and its
    // handlers work on it through `this`.
    FleetLoop loop(workplace, account, shown, std::move(commands));
    co_return co_await loop.run(std::move(events));
}

}  // namespace pelisto::fleet
