/*
 * Changes single Firestore documents so that a concurrent change makes the write fail instead of
 * being overwritten. mutate() repeats mutation_attempt(), which opens a transaction if there is a
 * guard and rolls it back if nothing was committed. In between, mutate_in() reads the document,
 * has check_guard() look at the device and battery it depends on, lets the caller's decide()
 * choose a change, and commits that on the condition that the document is as it was read. An
 * Attempt carries the epoch, the path, the transaction and the extra checks through these steps.
 */
#include "cloud/repository.h"

#include "base/text.h"

#include <algorithm>
#include <utility>

namespace pelisto::cloud {
namespace {

constexpr Duration kLongestTrouble = std::chrono::minutes(1);

}  // namespace

// ---- Layout ----

CloudResult<FirestoreFleetRepository> FirestoreFleetRepository::create(
    std::shared_ptr<FirebaseAuthSession> session, const model::DeviceId& device, std::string user_id) {
    auto valid = validate_id(user_id);
    if (!valid) return failure(valid);
    return FirestoreFleetRepository(Firestore(std::move(session), std::move(user_id)), device);
}

std::string FirestoreFleetRepository::path(std::string_view collection, std::string_view id) const {
    return firestore_.collection(collection).append("/").append(id);
}

// Work begun under one epoch must not count under another, so a mismatch gives Unauthorized.
CloudResult<void> FirestoreFleetRepository::check_epoch(std::uint64_t epoch) const {
    if (epoch != this->epoch()) return std::unexpected(CloudFailure::Unauthorized);
    return {};
}

// A slash would make further segments in a path that is put together by path(), and the dots and
// the double underscores are names that Firestore keeps for itself. Spaces around an ID are
// allowed, as trim() only serves to find blank ones.
CloudResult<void> validate_id(std::string_view id) {
    const bool reserved = id.size() >= 2 && id.starts_with("__") && id.ends_with("__");
    if (id.size() > 1500 || trim(id).empty() || id.contains('/') || id == "." || id == ".." || reserved) {
        return std::unexpected(CloudFailure::invalid_input("Firestore document ID"));
    }
    return {};
}

// An alert's ID is a source ID, "__" and the name of a kind, split at the first "__". The source
// has to parse, and the kind has to be one of the model's names.
CloudResult<void> validate_alert_id(std::string_view id) {
    constexpr auto kKinds = json_names(model::AlertKind());
    const std::size_t end = std::min(id.find("__"), id.size());
    // Without a "__" end is the size, and end < id.size() stops the test before substr(end + 2),
    // which would throw beyond the end.
    const bool valid = model::SourceId::parse(id.substr(0, end)) && end < id.size() &&
                       std::ranges::find(kKinds, id.substr(end + 2)) != kKinds.end();
    if (!valid) return std::unexpected(CloudFailure::invalid_input("alert ID"));
    return {};
}

// Counts from the first call that says so, and a single call with false starts over. True at 0 s
// and at 59 s gives false, true at 60 s gives true.
bool Standing::lasts(bool is_so) {
    const async::Instant now = async::MonoClock::now();
    since_ = is_so ? since_.value_or(now) : std::optional<async::Instant>();
    return since_ && now - *since_ >= kLongestTrouble;
}

// ---- Changing a document ----

async::Task<CloudResult<void>> FirestoreFleetRepository::mutate(std::uint64_t epoch, std::string path,
                                                                MutationGuard guard, Decide decide) const {
    // The attempts take their arguments by reference, and this coroutine keeps them alive. decide
    // may be called once per attempt, each time with a newly read document, so it shouldn't rely
    // on being called once.
    co_return co_await retry([&] { return mutation_attempt(epoch, path, guard, decide); });
}

async::Task<CloudResult<void>> FirestoreFleetRepository::mutation_attempt(std::uint64_t epoch,
                                                                          const std::string& path,
                                                                          const MutationGuard& guard,
                                                                          const Decide& decide) const {
    Attempt attempt{.epoch = epoch, .path = path};
    // Without a guard a single document is involved, and the precondition on its version is
    // enough.
    if (guard.kind != MutationGuard::None) {
        auto begun = co_await firestore_.begin(epoch);
        if (!begun) co_return failure(begun);
        attempt.transaction = *std::move(begun);
    }
    auto result = co_await mutate_in(attempt, guard, decide);
    // Covers each way out without a commit: a failed read, a guard that refuses, a Skip and a
    // failed commit.
    if (attempt.transaction && !attempt.committed) {
        co_await firestore_.rollback(epoch, *std::move(attempt.transaction));
    }
    // The epoch may have changed during the waits. Then the caller gets Unauthorized whatever the
    // result was, even after a commit that went through.
    if (auto current = check_epoch(epoch); !current) co_return current;
    co_return result;
}

async::Task<CloudResult<void>> FirestoreFleetRepository::mutate_in(Attempt& attempt,
                                                                   const MutationGuard& guard,
                                                                   const Decide& decide) const {
    const auto read = co_await firestore_.get(attempt.epoch, std::string(attempt.path), attempt.transaction);
    if (!read) co_return std::unexpected(read.error());
    // Null where there is no such document; decide() gets it like that and can create one.
    const Document* stored = *read ? &**read : nullptr;
    auto allowed = co_await check_guard(attempt, guard, stored);
    if (!allowed) co_return allowed;

    auto change = decide(stored);
    if (!change) co_return failure(change);
    if (change->kind == DocumentChange::Skip) co_return CloudResult<void>();

    // Ties the write to what decide() saw: the same version, or still no document. If somebody
    // else was faster, the commit fails.
    json::Value precondition;
    if (stored) {
        auto version = stored->version();
        if (!version) co_return failure(version);
        precondition = *std::move(version);
    } else {
        precondition["exists"] = false;
    }

    // Has to be worked out before the next line moves the checks away.
    const bool rests_on_documents = stored || !attempt.checks.empty();
    json::Value::Array writes = std::move(attempt.checks);
    // The change itself goes first, and the checks on other documents follow in the same commit,
    // so they hold together or not at all.
    writes.insert(writes.begin(), write_of(attempt.path, *change, std::move(precondition)));
    auto done = co_await firestore_.commit_writes(attempt.epoch, std::move(writes), attempt.transaction);
    // mutation_attempt() reads this to know whether a rollback is due.
    attempt.committed = done.has_value();
    // It was there when it was read, so somebody has removed it since.
    if (!done && rests_on_documents && done.error() == CloudFailure::NotFound) {
        co_return std::unexpected(CloudFailure::Conflict);
    }
    co_return done;
}

json::Value FirestoreFleetRepository::write_of(std::string_view path, const DocumentChange& change,
                                               json::Value precondition) const {
    // A deletion has no fields, so mask and server times don't apply to it.
    if (change.kind == DocumentChange::Delete) {
        json::Value write;
        write["currentDocument"] = std::move(precondition);
        write["delete"] = firestore_.resource(path);
        return write;
    }
    json::Value write = firestore_.update(path, change.fields, std::move(precondition), change.mask);
    if (change.server_time.empty()) return write;
    json::Value::Array transforms;
    for (const std::string& name : change.server_time) {
        json::Value& transform = transforms.emplace_back();
        transform["fieldPath"] = name;
        // The server fills these in with its own time, so the device's clock has no part in them.
        transform["setToServerValue"] = "REQUEST_TIME";
    }
    write["updateTransforms"] = std::move(transforms);
    return write;
}

// ---- Guards ----

async::Task<CloudResult<void>> FirestoreFleetRepository::check_guard(Attempt& attempt,
                                                                     const MutationGuard& guard,
                                                                     const Document* stored) const {
    switch (guard.kind) {
        case MutationGuard::None: break;
        case MutationGuard::ActiveDevice: co_return co_await require_active_device(attempt);
        case MutationGuard::Reporter: co_return co_await require_reporter(attempt, guard.source);
        case MutationGuard::AlertReporter:
            // An alert that doesn't exist yet names no source to check against, so the change may
            // go on.
            if (!stored) break;
            // The document's ID is what follows the last slash: "z" for "x/y/z".
            auto alert = stored->alert(attempt.path.substr(attempt.path.rfind('/') + 1));
            if (!alert) co_return failure(alert);
            co_return co_await require_reporter(attempt, alert->source_id);
    }
    co_return CloudResult<void>();
}

// This device's own document has to exist, or the result is NotFound, and must not be revoked, or
// it is RuleDenied.
async::Task<CloudResult<void>> FirestoreFleetRepository::require_active_device(Attempt& attempt) const {
    const auto stored = co_await look_at(attempt, path("devices", device_.text()));
    if (!stored) co_return std::unexpected(stored.error());
    const auto device = stored->device(device_.text());
    if (!device) co_return std::unexpected(device.error());
    if (device->fields.revoked) co_return std::unexpected(CloudFailure::RuleDenied);
    co_return CloudResult<void>();
}

// Two documents decide: the battery has to name this device as its reporter, and then the device
// itself has to be active. So a revoked reporter is refused as well.
async::Task<CloudResult<void>> FirestoreFleetRepository::require_reporter(
    Attempt& attempt, const model::SourceId& source) const {
    const auto stored = co_await look_at(attempt, path("batteries", source.text()));
    if (!stored) co_return std::unexpected(stored.error());
    const auto battery = stored->battery(source.text());
    if (!battery) co_return std::unexpected(battery.error());
    if (battery->fields.reporter != device_) co_return std::unexpected(CloudFailure::RuleDenied);
    co_return co_await require_active_device(attempt);
}

async::Task<CloudResult<Document>> FirestoreFleetRepository::look_at(Attempt& attempt,
                                                                     std::string path) const {
    auto stored = co_await firestore_.get(attempt.epoch, path, attempt.transaction);
    if (!stored) co_return failure(stored);
    if (!*stored) co_return std::unexpected(CloudFailure::NotFound);
    // Outside a transaction nothing ties this read to the later commit. So the version goes along
    // as a check, and the commit fails if the document has changed by then.
    if (!attempt.transaction) {
        auto version = (*stored)->version();
        if (!version) co_return failure(version);
        attempt.checks.push_back(firestore_.verify(path, *std::move(version)));
    }
    co_return **std::move(stored);
}

}  // namespace pelisto::cloud
