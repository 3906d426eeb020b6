/*
 * Takes battery readings from this device and its accessories to the cloud, and raises, clears and
 * shows alerts. Readings wait in pending_ until publish writes them; published_ remembers what the
 * store has of a source, with its last history point. From batteries and published_, reconcile
 * works out which alerts have changed and writes those, with transitions_ holding the last
 * decision for each source and kind. In the other direction, show claims stored alerts for this
 * device before it presents them.
 */
#include "fleet/publications.h"

#include "base/log.h"
#include "cloud/repository_alerts.h"
#include "cloud/repository_reads.h"
#include "cloud/repository_writes.h"
#include "model/identity.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <set>

namespace pelisto::fleet {

using async::Task;
using engine::EngineError;
using engine::EngineResult;
using model::AlertKind;
using model::BatteryAlert;
using model::BatterySource;
using model::SourceId;

namespace {

using namespace std::chrono_literals;

constexpr std::array kAlertKinds{AlertKind::Low, AlertKind::Critical, AlertKind::Full};
// A reading exactly 900 s old still counts.
constexpr Duration kReadingCounts = 900s;  // towards alerts
constexpr Duration kLongestAge = 24h;      // of a reading; older ones count for nothing either
constexpr Duration kAlertLifetime = 24h;

// The reporter becomes raised_by; due_changes has made sure by then that it is this device. The
// level is the lowest of the source, whatever the kind.
BatteryAlert battery_alert(const BatterySource& source, AlertKind kind, Timestamp now) {
    return {.source_id = source.id,
            .kind = kind,
            .level_percent = source.lowest_level(),
            .raised_at = now,
            .raised_by = source.fields.reporter,
            .expire_at = now + kAlertLifetime};
}

template <class Records, class Id>
auto find_by_id(const Records& records, const Id& id) {
    return std::ranges::find(records, id, [](const auto& record) { return record.id; });
}

}  // namespace

// ---- Readings ----

EngineResult<void> Publications::self_reading(std::vector<model::BatteryComponent> components,
                                              Timestamp now) {
    const SourceId id = SourceId::for_device(device());
    // Nothing known of the battery withdraws the waiting reading. What was published before stays.
    if (components.empty()) {
        pending_.erase(id);
        return {};
    }
    auto reading = BatterySource::make(id, {.reporter = device(),
                                            .kind = model::SourceKind::Self,
                                            .name = account_.local.fields.name,
                                            .components = std::move(components)});
    if (!reading) return std::unexpected(EngineError::Temporary("invalid self battery observation"));
    // Kept as a moment of the monotonic clock, so a later change of the wall clock doesn't alter
    // the reading's age.
    pending_.insert_or_assign(id, Reading(*std::move(reading), clock().moment_of(now)));
    return {};
}

std::map<SourceId, BatterySource> Publications::pending() const {
    std::map<SourceId, BatterySource> readings;
    for (const auto& [id, reading] : pending_) {
        // Each reading is dated when asked for, from its monotonic moment. This changes the copy
        // alone: the entry in pending_ keeps the time its reader gave, which accessories compares
        // with later ones.
        readings.emplace(id, reading.source).first->second.fields.observed_at = clock().at(reading.at);
    }
    return readings;
}

void Publications::accessories(std::vector<AccessoryReading> readings) {
    // Two passes: the first finds the ids and drops the waiting readings of accessories that are
    // gone, the second dates and checks the new ones. The list has to be complete, as an accessory
    // missing from it counts as gone.
    std::vector<std::pair<SourceId, AccessoryReading>> known;
    std::set<SourceId> present;
    for (AccessoryReading& reading : readings) {
        const auto id = model::identity::accessory(account_.account, reading.key);
        if (!id) continue;
        // Noted before the reading is checked, so an accessory with an invalid reading still
        // counts as present and keeps its earlier one.
        present.insert(*id);
        known.emplace_back(*id, std::move(reading));
    }
    std::erase_if(pending_, [&](const auto& entry) {
        // This device's own battery comes through self_reading and isn't in the list, so it is
        // spared.
        return !entry.first.is_self() && !present.contains(entry.first);
    });

    const Timestamp now = async::utc_now();  // the readers go by this machine's clock
    for (auto& [id, reading] : known) {
        // A time in the future gives age 0, and one 30 hours back gives 24 hours. Subtracting the
        // age from the monotonic clock then turns the wall time into a moment that clock changes
        // don't touch.
        const Duration age = std::clamp<Duration>(now - reading.observed_at, 0s, kLongestAge);
        async::Instant at = async::MonoClock::now() - age;
        if (const auto before = pending_.find(id); before != pending_.end()) {
            // The same one again, of an accessory that doesn't answer: its age is no more to be had from a
            // clock that was moved meanwhile.
            if (before->second.source.fields.observed_at == reading.observed_at) at = before->second.at;
            // An older reading doesn't replace a newer one. One of the same moment does, so
            // changed details such as the name still get through.
            if (at < before->second.at) continue;
        }
        auto source = BatterySource::make(id, {.reporter = device(),
                                               .kind = model::SourceKind::Accessory,
                                               .accessory_type = reading.accessory_type,
                                               .name = std::move(reading.name),
                                               .components = std::move(reading.components),
                                               .observed_at = reading.observed_at});
        if (source) {
            pending_.insert_or_assign(id, Reading(*std::move(source), at));
        } else {
            log::warn("pelisto_engine::fleet", "Invalid battery observation ignored");
        }
    }
}

Task<EngineResult<void>> Publications::publish(BatterySource reading, Timestamp now) {
    const SourceId id = reading.id;
    // Has to come first: without the stored state, a source that an earlier run published would
    // look new here and be written again.
    if (auto known = co_await take_stored(id); !known) co_return known;

    const auto before = published_.find(id);
    if (before == published_.end() ||
        should_publish(reading, before->second.source, before->second.published_at, now)) {
        auto written = co_await cloud::publish_battery(account_.repository, reading);
        // A stale reading is no failure. It leaves pending_, so it isn't offered again, and
        // published_ stays as it was.
        if (!written && written.error() == cloud::CloudFailure::StaleReading) {
            pending_.erase(id);
            co_return EngineResult<void>();
        }
        if (!written) co_return failure(written);
        // Looked up afresh, since there may have been no entry before and the map may have changed
        // during the write.
        Publication& publication = published_[id];
        publication.source = reading;
        // The moment after the write, which may be later than the now passed in.
        publication.published_at = clock().now();
    }

    // Only who reports a source writes its history.
    if (published_[id].source.fields.reporter != reading.fields.reporter) co_return EngineResult<void>();
    co_return co_await append_history(id, now);
}

// What an earlier run, or another device, has written of a source counts as published.
Task<EngineResult<void>> Publications::take_stored(SourceId source) {
    if (published_.contains(source)) co_return EngineResult<void>();
    const auto stored = find_by_id(batteries, source);
    if (stored == batteries.end()) co_return EngineResult<void>();
    // Copied before the wait, because stored points into batteries, which may be replaced
    // meanwhile.
    Publication publication{.source = *stored, .published_at = stored->fields.observed_at};
    auto sample = co_await cloud::latest_battery_sample(account_.repository, source);
    // Nothing is entered after a failure, so the next publish asks for the sample again.
    if (!sample) co_return failure(sample);
    publication.sample = *std::move(sample);
    // An entry that appeared during the wait is kept, as emplace doesn't overwrite.
    published_.emplace(source, std::move(publication));
    co_return EngineResult<void>();
}

// Also where nothing was written before, so that a point whose writing failed is made up for.
Task<EngineResult<void>> Publications::append_history(SourceId source, Timestamp now) {
    const Publication& publication = published_[source];
    const auto sample = history_sample(publication.source, publication.sample);
    if (!sample) co_return std::unexpected(EngineError::Temporary("invalid history observation"));
    // There are two layers: an error for an observation that makes no sample, and an empty value
    // where no point is due. A point that has already expired isn't written either.
    if (!*sample || (*sample)->fields.expire_at <= now) co_return EngineResult<void>();
    auto appended = co_await cloud::append_battery_sample(account_.repository, **sample);
    if (!appended) co_return failure(appended);
    // Recorded after the append alone, so that after a failure the next call still measures
    // against the older point and finds the missing one due.
    published_[source].sample = *sample;
    co_return EngineResult<void>();
}

void Publications::rename(const SourceId& source, const std::optional<std::string>& name) {
    const auto known = std::ranges::find(batteries, source, &BatterySource::id);
    if (known != batteries.end()) known->fields.custom_name = name;
}

// Forgets the source in all five places. The alert decisions go too, so if the same id comes back,
// it starts with first_transition again.
void Publications::remove(const SourceId& source) {
    pending_.erase(source);
    published_.erase(source);
    std::erase_if(batteries, [&](const BatterySource& battery) { return battery.id == source; });
    std::erase_if(alerts, [&](const BatteryAlert& alert) { return alert.source_id == source; });
    std::erase_if(transitions_, [&](const auto& entry) { return entry.first.first == source; });
}

// ---- Alerts ----

bool Publications::is_open(const AlertKey& key) const {
    return std::ranges::any_of(alerts, [&](const BatteryAlert& alert) {
        return AlertKey(alert.source_id, alert.kind) == key && !alert.cleared_at;
    });
}

// Without an earlier decision nothing is raised, and only what the store holds is cleared.
Publications::AlertTransition Publications::first_transition(const AlertKey& key, AlertAction action) const {
    // A battery already low when first seen gives Raise, not due: no alert until the policy has
    // said Clear and then Raise again. On Hold the store stands in for the earlier decision: with
    // no open alert it becomes Clear, so a later Raise is a change and due.
    const bool open = is_open(key);
    if (action == AlertAction::Hold) return {open ? AlertAction::Raise : AlertAction::Clear, false};
    return {action, open && action == AlertAction::Clear};
}

void Publications::seed_alert_baseline() {
    for (const BatterySource& source : batteries) {
        for (const AlertKind kind : kAlertKinds) {
            const AlertKey key(source.id, kind);
            // Overwrites earlier decisions. A clear that comes out as due is written by the next
            // reconcile.
            transitions_[key] = first_transition(key, policy_.action(source, kind));
        }
    }
}

Task<> Publications::reconcile(WriteBackoff& writes, Timestamp now) {
    for (const AlertChange& change : due_changes(now)) {
        const std::string id = std::apply(BatteryAlert::id_for, change.key);
        const auto written = co_await writes.run("battery-alerts:" + id, false, write(change, now));
        // The mark goes after a successful write alone; otherwise the change stays due and
        // due_changes returns it again next time.
        if (written && *written) transitions_[change.key].due = false;
        if (account_.repository.firestore().away_since()) co_return;  // one is enough to ask it
    }
}

Task<cloud::CloudResult<void>> Publications::write(AlertChange change, Timestamp now) {
    // A change without an alert to raise is a clearing.
    if (!change.raised) {
        co_return co_await cloud::clear_alert(account_.repository,
                                              std::apply(BatteryAlert::id_for, change.key), now);
    }
    auto raised = co_await cloud::raise_alert(account_.repository, *change.raised);
    if (!raised) co_return failure(raised);
    co_return cloud::CloudResult<void>();
}

std::vector<Publications::AlertChange> Publications::due_changes(Timestamp now) {
    std::vector<AlertChange> changes;
    for (const auto& [id, source] : latest_readings(now)) {
        // Each alert is left to the device that reports the source, and an old reading decides
        // nothing.
        if (source->fields.reporter != device() || now - source->fields.observed_at > kReadingCounts)
            continue;
        for (const AlertKind kind : kAlertKinds) {
            const AlertKey key(id, kind);
            const AlertAction action = policy_.action(*source, kind);
            auto transition = transitions_.find(key);
            if (transition == transitions_.end()) {
                transition = transitions_.emplace(key, first_transition(key, action)).first;
            }
            // Hold keeps the last decision. Raise, Hold, Raise therefore gives one alert, not two.
            // A change still due waits until the policy decides again.
            if (action == AlertAction::Hold) continue;
            // A new decision replaces the old one even if that was still unwritten, so Raise
            // followed by Clear leaves just the clearing to write.
            if (transition->second.action != action) transition->second = {action, true};
            if (!transition->second.due) continue;
            // Built anew on each round, so a repeated attempt carries the present level and time.
            changes.push_back({key, action == AlertAction::Raise
                                        ? std::optional(battery_alert(*source, kind, now))
                                        : std::nullopt});
        }
    }
    return changes;
}

// The pointers lead into batteries and published_ and hold until those change. due_changes copies
// what it needs from them before reconcile starts to wait.
std::map<SourceId, const BatterySource*> Publications::latest_readings(Timestamp now) const {
    std::map<SourceId, const BatterySource*> latest;
    const auto take = [&](const BatterySource& source) {
        const Timestamp observed_at = source.fields.observed_at;
        // A reading whose time believed() would alter is left out altogether, not corrected.
        if (cloud::believed(observed_at, now) != observed_at) return;
        const BatterySource*& known = latest[source.id];
        // Published sources are taken second, so at equal times they win over the list.
        if (!known || observed_at >= known->fields.observed_at) known = &source;
    };
    std::ranges::for_each(batteries, take);
    for (const auto& [id, publication] : published_) take(publication.source);
    return latest;
}

Task<EngineResult<void>> Publications::show(AlertPresenter present, Timestamp now) {
    if (!present) co_return EngineResult<void>();
    // The ids are collected first because show_one replaces alerts while this loop runs.
    std::vector<std::string> ids;
    for (const BatteryAlert& alert : alerts) {
        if (can_be_shown(alert, now)) ids.push_back(alert.id());
    }
    for (const std::string& id : ids) {
        if (auto shown = co_await show_one(id, present, now); !shown) co_return shown;
    }
    co_return EngineResult<void>();
}

// What was raised by a device that still belongs to the fleet, and still reports the source.
bool Publications::can_be_shown(const BatteryAlert& alert, Timestamp now) const {
    if (now >= alert.expire_at || !alert.is_claimable(now)) return false;
    const auto& devices = account_.devices.get();
    const auto device = find_by_id(devices, alert.raised_by);
    const auto source = find_by_id(batteries, alert.source_id);
    return device != devices.end() && !device->fields.revoked && source != batteries.end() &&
           source->fields.reporter == alert.raised_by;
}

Task<EngineResult<void>> Publications::show_one(std::string id, AlertPresenter present, Timestamp now) {
    // Firestore keeps timestamps to the microsecond. With finer digits the stored claim would
    // differ from this value, and the comparison below would reject our own claim.
    const Timestamp claimed_at = now.cut_to_microseconds();
    auto claimed = co_await cloud::claim_alert(account_.repository, id, device(), claimed_at);
    if (!claimed) co_return failure(claimed);
    // A claim that wasn't granted is no error; the alert is passed over.
    if (!*claimed) co_return EngineResult<void>();

    // Somebody may have cleared it, or taken it over, while the answer was on its way.
    auto stored = co_await cloud::list_alerts(account_.repository);
    if (!stored) co_return failure(stored);
    alerts = *std::move(stored);
    const auto found = std::ranges::find(alerts, id, &BatteryAlert::id);
    // Comparing the time as well as the device tells this claim from another one made by the same
    // device.
    if (found == alerts.end() || found->dismissed_at || found->cleared_at ||
        found->expire_at <= clock().now() || found->claimed_by != device() ||
        found->claimed_at != claimed_at) {
        co_return EngineResult<void>();
    }
    // Presented before it is marked: if presenting fails, the store isn't told that the alert was
    // shown.
    if (auto presented = co_await present(*found); !presented) co_return presented;
    auto marked = co_await cloud::mark_alert_shown(account_.repository, id, clock().now());
    if (!marked) co_return failure(marked);
    co_return EngineResult<void>();
}

}  // namespace pelisto::fleet
