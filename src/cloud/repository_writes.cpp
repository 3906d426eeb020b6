/*
 * Writes devices, batteries, samples and alerts to the account's documents. Most writes go through
 * mutate_at, whose function sees the stored document and decides on the change; it may be called
 * again after a conflict, so it must leave what it captured intact. Single fields go through
 * patch() without a read. A device's own reports must come from the repository's device, and times
 * older than the stored ones don't replace them. Deletions of several steps carry one epoch
 * through all of them.
 */
#include "cloud/repository_writes.h"

#include "base/log.h"
#include "base/text.h"
#include "cloud/repository_reads.h"

#include <algorithm>
#include <utility>

namespace pelisto::cloud {
namespace {

using model::BatterySample;
using model::BatterySource;
using model::DeviceId;
using model::DeviceRecord;
using model::SourceId;

constexpr std::string_view kTarget = "pelisto_cloud::repository";

void warn(std::string_view message, const CloudFailure& failed) {
    log::warn(kTarget, message, {{"error", failed.debug_text()}});
}

// No time is not later, and any time is later than none stored. An equal time doesn't count as
// later, so repeating a report changes nothing.
bool is_later(const std::optional<Timestamp>& time, const std::optional<Timestamp>& stored, Timestamp now) {
    return time && (!stored || *time > believed(*stored, now));
}

// Times are stored to the microsecond. Uncut, a time ending in .123456789 would look later than
// its own stored copy ending in .123456.
std::optional<Timestamp> as_stored(const std::optional<Timestamp>& time) {
    return time ? std::optional(time->cut_to_microseconds()) : std::nullopt;
}

std::optional<Timestamp> time_of(const std::optional<model::DeviceLocation>& location) {
    return location ? as_stored(location->at) : std::nullopt;
}

// ---- Registration ----

// A device identifier belongs to the key that it was registered with: whoever comes with another one is
// somebody else.
bool is_another(const std::optional<std::string>& key, const std::optional<std::string>& stored) {
    // A key missing on either side is no contradiction, so a device may add one later or leave it
    // out.
    return key && stored && *key != *stored;
}

// Starts from the full encoded record and strikes out what must not replace the stored values. A
// key that contradicts the stored one refuses the whole renewal, not just that field.
CloudResult<DocumentChange> renew(const DeviceRecord& record, const DeviceRecord& stored,
                                  DocumentFields fields, Timestamp time) {
    const model::DeviceFields& now = record.fields;
    const model::DeviceFields& before = stored.fields;
    if (is_another(now.node_id, before.node_id) || is_another(now.service_node_id, before.service_node_id)) {
        return std::unexpected(CloudFailure::RuleDenied);
    }
    // A row with true keeps its field in the change; fields without a row pass as they are.
    // "revoked" is struck out in any case, so a device can't undo its revocation by registering
    // again. Node identifiers pass while none is stored, and a location is judged by its own time.
    const std::pair<const char*, bool> news[] = {
        {"createdAt", false},
        {"revoked", false},
        {"pushToken", now.push_token.has_value()},
        {"nodeId", !before.node_id},
        {"serviceNodeId", !before.service_node_id},
        {"lastSeenAt", is_later(as_stored(now.last_seen_at), before.last_seen_at, time)},
        {"lastInteractionAt", is_later(as_stored(now.last_interaction_at), before.last_interaction_at, time)},
        {"lastLocation", is_later(time_of(now.last_location), time_of(before.last_location), time)},
    };
    for (const auto& [name, is_new] : news) {
        if (!is_new) fields.erase(name);
    }
    return DocumentChange::set(std::move(fields));
}

// ---- Deletion ----

constexpr std::size_t kWritesInOneCommit = 400;

// Deletes all that is listed, unless something there is not of the collection.
CloudResult<json::Value::Array> deletions(const json::Value::Array& listed, const std::string& collection) {
    const std::string prefix = collection + "/";
    json::Value::Array writes;
    for (const json::Value& document : listed) {
        const json::Value* name = document.find("name");
        const auto* text = name ? name->as<std::string>() : nullptr;
        // For a collection C, "C/a" passes, while "C/a/history/b" has a further slash and is
        // refused. One such name refuses the whole list before anything is deleted.
        if (!text || !text->starts_with(prefix) || text->find('/', prefix.size()) != std::string::npos) {
            return std::unexpected(CloudFailure::InvalidData);
        }
        writes.emplace_back()["delete"] = *text;
    }
    return writes;
}

async::Task<CloudResult<void>> delete_collection(const FirestoreFleetRepository& repository,
                                                 std::uint64_t epoch, std::string path) {
    const Firestore& firestore = repository.firestore();
    const auto listed = co_await firestore.list(epoch, path);
    if (!listed) co_return std::unexpected(listed.error());
    auto writes = deletions(*listed, firestore.resource(path));
    if (!writes) co_return failure(writes);
    for (auto next = writes->begin(); next != writes->end();) {
        // The list is cut into commits of at most 400 writes: 900 documents make 400, 400 and 100.
        // Each commit stands by itself, so after a failure the earlier ones stay deleted, and a
        // new call lists what is left.
        const auto end = next + std::min<std::ptrdiff_t>(kWritesInOneCommit, writes->end() - next);
        auto done = co_await firestore.commit_writes(
            epoch, {std::make_move_iterator(next), std::make_move_iterator(end)});
        if (!done) co_return done;
        next = end;
    }
    co_return CloudResult<void>();
}

// Failures here end in a warning and not in a result, so alerts left behind don't make the
// deletion of their battery fail.
async::Task<> delete_alerts(const FirestoreFleetRepository& repository, std::uint64_t epoch,
                            SourceId source) {
    const auto alerts = co_await read_alerts(repository, epoch);
    if (!alerts) co_return warn("Could not list battery alerts for cleanup", alerts.error());
    for (const model::BatteryAlert& alert : *alerts) {
        if (alert.source_id != source) continue;
        const auto deleted = co_await repository.mutate_at(
            epoch, repository.path("alerts", alert.id()), MutationGuard::None,
            [](const Document* stored) -> CloudResult<DocumentChange> {
                // An alert may have gone since the list was read; then there is nothing to do, and
                // that is no failure.
                return DocumentChange{.kind = stored ? DocumentChange::Delete : DocumentChange::Skip};
            });
        if (!deleted) warn("Could not delete a battery alert", deleted.error());
    }
}

// Deletes the battery first, then its history, then its alerts. Once the battery is gone, the
// reporter guard refuses further samples, so the history doesn't grow while it is cleared, unless
// the battery is published again. The result is false if the battery belongs to another reporter
// than the given one.
async::Task<CloudResult<bool>> delete_battery(const FirestoreFleetRepository& repository, SourceId source,
                                              std::optional<DeviceId> reporter, std::uint64_t epoch) {
    if (auto current = repository.check_epoch(epoch); !current) co_return failure(current);
    const std::string path = repository.path("batteries", source.text());
    auto is_gone = co_await repository.mutate_at(epoch, path, MutationGuard::None,
                                                 [&](const Document* stored) -> CloudResult<Mutation<bool>> {
                                                     // A missing battery counts as gone, and the cleanup
                                                     // goes on. That lets a repeated call finish what an
                                                     // earlier one left when it failed after this step.
                                                     if (!stored) return Mutation{true};
                                                     // Without a reporter the stored battery isn't
                                                     // decoded, so even an unreadable one can be deleted.
                                                     if (reporter) {
                                                         const auto battery = stored->battery(source.text());
                                                         if (!battery)
                                                             return std::unexpected(battery.error());
                                                         if (battery->fields.reporter != *reporter)
                                                             return Mutation{false};
                                                     }
                                                     return Mutation{true, {.kind = DocumentChange::Delete}};
                                                 });
    // Stops on a failure as well as on false: the history and alerts of a battery that somebody
    // else reports must stay.
    if (!is_gone || !*is_gone) co_return is_gone;

    auto deleted = co_await delete_collection(repository, epoch, path + "/history");
    if (!deleted) co_return failure(deleted);
    co_await delete_alerts(repository, epoch, source);
    co_return true;
}

// ---- Single fields ----

async::Task<CloudResult<void>> patch_at(const FirestoreFleetRepository& repository, std::uint64_t epoch,
                                        std::string path, std::string field, json::Value value) {
    // The document must exist already. Without this condition, an update would create a document
    // that has this one field and nothing else.
    json::Value precondition;
    precondition["exists"] = true;
    DocumentFields fields;
    fields.emplace(std::move(field), std::move(value));
    const Firestore& firestore = repository.firestore();
    const json::Value write = firestore.update(path, fields, std::move(precondition), true);
    co_return co_await retry([&] { return firestore.commit(epoch, write); }, CloudFailure::RuleDenied);
}

}  // namespace

// ---- Devices ----

async::Task<CloudResult<void>> upsert_device(FirestoreFleetRepository repository, DeviceRecord record) {
    if (record.id != repository.device()) co_return std::unexpected(CloudFailure::RuleDenied);
    auto encoded = documents::encode(record.fields);
    if (!encoded) co_return failure(encoded);
    // The custom name is set by rename_device; left in here, a registration would overwrite it.
    encoded->erase("customName");
    co_return co_await repository.mutate_at(repository.path("devices", record.id.text()), MutationGuard::None,
                                            [&](const Document* stored) -> CloudResult<DocumentChange> {
                                                // A copy, as the function may run again and needs
                                                // the encoded fields whole.
                                                DocumentFields fields = *encoded;
                                                if (!stored) {
                                                    // A new document starts out as not revoked, whatever
                                                    // the record says.
                                                    fields["revoked"] = documents::boolean(false);
                                                    return DocumentChange::set(std::move(fields));
                                                }
                                                const auto before = stored->device(record.id.text());
                                                if (!before) return std::unexpected(before.error());
                                                return renew(record, *before, std::move(fields),
                                                             repository.now());
                                            });
}

async::Task<CloudResult<void>> heartbeat(FirestoreFleetRepository repository, DeviceId device, Timestamp seen,
                                         std::optional<Timestamp> interaction) {
    if (device != repository.device()) co_return std::unexpected(CloudFailure::RuleDenied);
    // Both times are cut before they are compared with stored ones and written.
    seen = seen.cut_to_microseconds();
    interaction = as_stored(interaction);
    const Timestamp now = repository.now();
    co_return co_await repository.mutate_at(
        repository.path("devices", device.text()), MutationGuard::None,
        [&](const Document* stored) -> CloudResult<DocumentChange> {
            // A cloud in trouble doesn't find what is there.
            if (!stored && repository.own_record().is_known) {
                // A record known to be there but not found now is treated as trouble with the
                // cloud, so that the caller doesn't take its device for unregistered.
                return std::unexpected(CloudFailure::NetworkUnavailable);
            }
            if (!stored) return std::unexpected(CloudFailure::NotFound);
            const auto before = stored->device(device.text());
            if (!before) return std::unexpected(before.error());
            DocumentFields fields;
            if (is_later(seen, before->fields.last_seen_at, now)) {
                fields["lastSeenAt"] = documents::timestamp(seen);
            }
            if (is_later(interaction, before->fields.last_interaction_at, now)) {
                fields["lastInteractionAt"] = documents::timestamp(*interaction);
            }
            // A revoked device leaves no more traces, and a report without news costs no write.
            // With 12:05 stored, a heartbeat seen at 12:00 without an interaction leaves `fields`
            // empty.
            if (before->fields.revoked || fields.empty()) return DocumentChange{};
            return DocumentChange::set(std::move(fields));
        });
}

async::Task<CloudResult<void>> set_push_token(FirestoreFleetRepository repository, DeviceId device,
                                              std::string token) {
    if (device != repository.device()) co_return std::unexpected(CloudFailure::RuleDenied);
    // The length is counted in UTF-16 units, so a character outside the basic plane counts as two.
    // Exactly 4096 still passes.
    if (utf16_length(token) > 4096) co_return std::unexpected(CloudFailure::invalid_input("pushToken"));
    co_return co_await patch(std::move(repository), "devices", std::string(device.text()), "pushToken",
                             documents::string(token));
}

async::Task<> delete_batteries_of(FirestoreFleetRepository repository, DeviceId device) {
    // Taken once for the listing and all deletions, so that they don't go on under a later
    // sign-in.
    const std::uint64_t epoch = repository.epoch();
    const auto batteries = co_await read_batteries(repository, epoch);
    if (!batteries) co_return warn("Could not list a revoked device's batteries", batteries.error());
    for (const BatterySource& source : *batteries) {
        if (source.fields.reporter != device) continue;
        // The device is handed on as the expected reporter, and the battery is checked again in
        // the mutation: one that another device has taken over since the listing is spared. That
        // gives false, which is no failure and brings no warning.
        const auto deleted = co_await delete_battery_at(repository, source.id, device, epoch);
        if (!deleted) warn("Could not delete a revoked device's battery", deleted.error());
    }
}

async::Task<CloudResult<void>> revoke_device(FirestoreFleetRepository repository, DeviceId device) {
    // This can return the task without awaiting it because patch() takes its arguments by value.
    // It sets the flag and leaves the device's batteries where they are.
    return patch(std::move(repository), "devices", std::string(device.text()), "revoked",
                 documents::boolean(true));
}

// ---- Batteries ----

async::Task<CloudResult<void>> publish_battery(FirestoreFleetRepository repository, BatterySource source) {
    if (source.fields.reporter != repository.device()) co_return std::unexpected(CloudFailure::RuleDenied);
    auto fields = documents::encode(source.fields);
    if (!fields) co_return failure(fields);
    // As with devices, the custom name is not the reporter's to change.
    fields->erase("customName");
    co_return co_await repository.mutate_at(
        repository.path("batteries", source.id.text()), MutationGuard::ActiveDevice,
        [&](const Document* stored) -> CloudResult<DocumentChange> {
            if (stored) {
                const auto before = stored->battery(source.id.text());
                if (!before) return std::unexpected(before.error());
                const Timestamp observed = believed(before->fields.observed_at, repository.now());
                // A reading as old as the stored one is accepted, so publishing the same reading
                // twice succeeds; an older one is refused as stale.
                if (observed > source.fields.observed_at.cut_to_microseconds()) {
                    return std::unexpected(CloudFailure::StaleReading);
                }
            }
            return DocumentChange::set(*fields);
        });
}

async::Task<CloudResult<void>> append_battery_sample(FirestoreFleetRepository repository,
                                                     BatterySample sample) {
    const auto fields = documents::encode(sample.fields);
    if (!fields) co_return std::unexpected(fields.error());
    const Timestamp observed = sample.fields.observed_at.cut_to_microseconds();
    // The identifier comes from the cut time alone: 1700000000 s and 5000 ns make
    // "1700000000_5000", without padding. The same moment of a source thus leads to the same
    // document.
    const std::string id =
        std::to_string(observed.unix_seconds()) + "_" + std::to_string(observed.nanoseconds());
    co_return co_await repository.mutate_at(
        repository.path("batteries", sample.source.text()) + "/history/" + id,
        MutationGuard::reporter(sample.source), [&](const Document* stored) -> CloudResult<DocumentChange> {
            // The sample of that moment is there already, so a repeated append succeeds and leaves
            // the first one as it was.
            if (stored) return DocumentChange{};
            return DocumentChange{.kind = DocumentChange::Write, .fields = *fields};
        });
}

async::Task<CloudResult<bool>> delete_battery_at(FirestoreFleetRepository repository, SourceId source,
                                                 std::optional<DeviceId> reporter, std::uint64_t epoch) {
    // Awaited here rather than returned, because the function refers to this coroutine's
    // parameters, which must live until the last try. Each try runs the whole deletion from the
    // start.
    co_return co_await retry([&] { return delete_battery(repository, source, reporter, epoch); },
                             CloudFailure::RuleDenied);
}

// ---- What people change ----

async::Task<CloudResult<void>> rename_device(FirestoreFleetRepository repository, model::GraphNodeId target,
                                             std::optional<std::string> name) {
    // Null if the target is a device; this pointer also chooses the collection below.
    const auto* source = std::get_if<SourceId>(&target);
    if (source && source->is_self()) {
        co_return std::unexpected(CloudFailure::invalid_input("SELF sources use the device name"));
    }
    // Two things can be absent: no result at all means that the name is invalid, while a result
    // without a name is valid and is written too.
    const auto custom_name = DeviceRecord::custom_name(name);
    if (!custom_name) co_return std::unexpected(CloudFailure::invalid_input("customName"));
    const std::string id(std::visit([](const auto& its) { return its.text(); }, target));
    co_return co_await patch(std::move(repository), source ? "batteries" : "devices", id, "customName",
                             documents::optional_string(*custom_name));
}

async::Task<CloudResult<void>> patch(FirestoreFleetRepository repository, std::string collection,
                                     std::string id, std::string field, json::Value value) {
    // The repository is held by value in this coroutine, as patch_at takes a mere reference to it.
    co_return co_await patch_at(repository, repository.epoch(), repository.path(collection, id),
                                std::move(field), std::move(value));
}

}  // namespace pelisto::cloud
