#pragma once

#include "async/async.h"
#include "cloud/document.h"
#include "cloud/firestore.h"
#include "model/ids.h"

#include <array>
#include <chrono>
#include <concepts>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

namespace pelisto::cloud {

// What must hold, at the moment of the commit, for a document to be changed. A commit always fails if the
// document itself has changed since it was read; with any guard but None, also if that is so of a document
// that the guard has looked at.
struct MutationGuard {
    enum Kind : std::uint8_t {
        None,
        ActiveDevice,  // this device is registered and not revoked
        Reporter,      // and it is the one that reports the source
        AlertReporter  // the same for the source of the alert that is changed, if there is one
    };

    constexpr MutationGuard(Kind its_kind) : kind(its_kind) {}
    static MutationGuard reporter(const model::SourceId& its_source) {
        MutationGuard guard(Reporter);
        guard.source = its_source;
        return guard;
    }

    Kind kind;
    model::SourceId source;  // of Reporter
};

// What is to become of a document. By default it stays as it is.
struct DocumentChange {
    enum Kind : std::uint8_t { Skip, Write, Delete };

    Kind kind = Skip;
    DocumentFields fields;
    bool mask = false;                     // only these fields are replaced, else the whole document
    std::vector<std::string> server_time;  // fields that get the store's own time

    // Replaces these fields and leaves the others.
    static DocumentChange set(DocumentFields fields) {
        return {.kind = Write, .fields = std::move(fields), .mask = true};
    }
};

// The same, and what the caller gets once it has been done.
template <class T>
struct Mutation {
    T value;
    DocumentChange change{};
};

// A cloud in trouble doesn't find what is there, or refuses what it takes a moment later. So such an answer
// counts only once it has stood for a minute, in which there was no other.
class Standing {
public:
    // Hears of each answer whether it is such a one, and tells whether it counts.
    bool lasts(bool is_so);

private:
    std::optional<async::Instant> since_;
};

// This device's own record. No device leaves the list that it has been in: one that is put out is revoked.
struct OwnRecord {
    bool is_known = false;  // to be there
    Standing loss{};
};

// The latest answer to those who follow the alerts, which they share (alerts in repository_reads.h).
struct FollowedAlerts {
    async::Mutex asking{};
    async::Instant at = async::Instant::min();
    CloudResult<std::vector<model::BatteryAlert>> answer{};
};

// The signed-in person's account in the document store, as this device sees it. A small value whose copies
// share the session.
//
// What can be asked and told of the account are free functions that take the repository by value, so that
// each task owns what it uses. They stand by subject: repository_reads.h, repository_writes.h,
// repository_alerts.h, repository_commands.h and the arrangement's own files. All of them are made of what is
// here, and all fail with Unauthorized if the account changes before they end, even where the store has
// already done as it was told.
//
//     apps/pelisto/users/USER/devices/DEVICE
//                             batteries/SOURCE              and below it history/SECONDS_NANOSECONDS
//                             alerts/SOURCE__KIND
//                             commands/COMMAND
//                             arrangement/current
class FirestoreFleetRepository {
public:
    // InvalidInput for a user who can't have documents.
    static CloudResult<FirestoreFleetRepository> create(std::shared_ptr<FirebaseAuthSession> session,
                                                        const model::DeviceId& device, std::string user_id);

    const Firestore& firestore() const { return firestore_; }
    const model::DeviceId& device() const { return device_; }  // this machine

    // Identifiers from outside have been checked before (validate_id).
    std::string path(std::string_view collection, std::string_view id) const;
    std::string arrangement_path() const { return path("arrangement", "current"); }

    const FleetClock& clock() const { return firestore_.session().clock(); }
    Timestamp now() const { return clock().now(); }

    // The documents of a collection that could not be read the last time.
    std::set<std::string>& unreadable(std::string_view collection) const {
        return (*unreadable_)[std::string(collection)];
    }

    OwnRecord& own_record() const { return *own_record_; }

    FollowedAlerts& followed_alerts() const { return *followed_alerts_; }

    std::uint64_t epoch() const { return firestore_.session().epoch(); }
    CloudResult<void> check_epoch(std::uint64_t epoch) const;

    // Reads a document, has the operation decide what is to become of it, and commits that. If somebody else
    // was faster it begins anew, up to five times in all, so an operation has to give the same answer to the
    // same document. It is a function of `const Document*`, null where there is none, and gives a
    // CloudResult<Mutation<T>>, or a CloudResult<DocumentChange> if there is nothing to hand back:
    //
    //     auto claimed = co_await repository.mutate_at(
    //         path, MutationGuard::ActiveDevice, [&](const Document* stored) -> CloudResult<Mutation<bool>> {
    //             if (!stored) return Mutation{false};
    //             return Mutation{true, {.kind = DocumentChange::Write, .fields = fields, .mask = true}};
    //         });
    //
    // The repository has to outlive it.
    template <class Operation>
    auto mutate_at(std::string path, MutationGuard guard, Operation operation) const {
        return mutate_at(epoch(), std::move(path), std::move(guard), std::move(operation));
    }
    template <class Operation>
    auto mutate_at(std::uint64_t epoch, std::string path, MutationGuard guard, Operation operation) const {
        using Decided = typename std::invoke_result_t<Operation&, const Document*>::value_type;
        if constexpr (std::same_as<Decided, DocumentChange>) {
            return mutate(epoch, std::move(path), std::move(guard), std::move(operation));
        } else {
            return mutate_for<decltype(Decided::value)>(epoch, std::move(path), std::move(guard),
                                                        std::move(operation));
        }
    }

private:
    using Decide = std::function<CloudResult<DocumentChange>(const Document*)>;

    FirestoreFleetRepository(Firestore firestore, const model::DeviceId& device)
        : firestore_(std::move(firestore)),
          device_(device) {}

    async::Task<CloudResult<void>> mutate(std::uint64_t epoch, std::string path, MutationGuard guard,
                                          Decide decide) const;
    // One attempt at a change. What its guard has looked at must still be so at the commit: the transaction
    // sees to that or, where there is none, a check of each document that is committed with the change.
    struct Attempt {
        std::uint64_t epoch;
        std::string_view path;
        std::optional<std::string> transaction;
        json::Value::Array checks;
        bool committed = false;
    };
    async::Task<CloudResult<void>> mutation_attempt(std::uint64_t epoch, const std::string& path,
                                                    const MutationGuard& guard, const Decide& decide) const;
    async::Task<CloudResult<void>> mutate_in(Attempt& attempt, const MutationGuard& guard,
                                             const Decide& decide) const;
    json::Value write_of(std::string_view path, const DocumentChange& change, json::Value precondition) const;

    async::Task<CloudResult<void>> check_guard(Attempt& attempt, const MutationGuard& guard,
                                               const Document* stored) const;
    async::Task<CloudResult<void>> require_active_device(Attempt& attempt) const;
    async::Task<CloudResult<void>> require_reporter(Attempt& attempt, const model::SourceId& source) const;
    async::Task<CloudResult<Document>> look_at(Attempt& attempt, std::string path) const;

    template <class T>
    async::Task<CloudResult<T>> mutate_for(
        std::uint64_t epoch, std::string path, MutationGuard guard,
        std::function<CloudResult<Mutation<T>>(const Document*)> operation) const {
        std::optional<T> value;
        auto done = co_await mutate(epoch, std::move(path), std::move(guard),
                                    [&](const Document* stored) -> CloudResult<DocumentChange> {
                                        auto mutation = operation(stored);
                                        if (!mutation) return failure(mutation);
                                        value = std::move(mutation->value);
                                        return std::move(mutation->change);
                                    });
        if (!done) co_return failure(done);
        co_return *std::move(value);
    }

    Firestore firestore_;
    model::DeviceId device_;
    std::shared_ptr<std::map<std::string, std::set<std::string>>> unreadable_ =
        std::make_shared<std::map<std::string, std::set<std::string>>>();
    std::shared_ptr<OwnRecord> own_record_ = std::make_shared<OwnRecord>();
    std::shared_ptr<FollowedAlerts> followed_alerts_ = std::make_shared<FollowedAlerts>();
};

// Before the second to the fifth attempt at something that others change too.
inline constexpr std::array<Duration, 4> kRetryPauses{
    std::chrono::milliseconds(15), std::chrono::milliseconds(30), std::chrono::milliseconds(60),
    std::chrono::milliseconds(120)};

// Runs what `attempt()` gives until it ends otherwise than with the failure that may pass, with a pause after
// each, and five times at most. For what people change, RuleDenied may: in trouble the store denies now this,
// now that.
template <class Attempt>
std::invoke_result_t<Attempt&> retry(Attempt attempt, CloudFailure::Kind passing = CloudFailure::Conflict) {
    for (const Duration pause : kRetryPauses) {
        auto result = co_await attempt();
        if (result || result.error() != passing) co_return result;
        co_await async::sleep(pause);
    }
    co_return co_await attempt();
}

// Whether a text from outside may name a document, or an alert. Both give InvalidInput.
CloudResult<void> validate_id(std::string_view id);
CloudResult<void> validate_alert_id(std::string_view id);

}  // namespace pelisto::cloud
