/*
 * Reads the arrangement document, and changes it by replaying edits on what is stored. An attempt
 * turns the present document into a snapshot, takes out revoked devices, applies the edits and
 * answers with a write or with no change. As this depends on nothing but the document and the
 * arguments, it can be repeated when the store refuses.
 */
#include "cloud/arrangement_document.h"

#include "base/log.h"

#include <utility>

namespace pelisto::cloud {
namespace {

// No document gives an empty snapshot and is no failure; a document whose fields or update time
// can't be read is one.
CloudResult<ArrangementSnapshot> snapshot_of(const Document* document) {
    if (!document) return ArrangementSnapshot{};
    auto fields = document->arrangement();
    if (!fields) return failure(fields);
    const auto update_time = document->update_time();
    if (!update_time) return std::unexpected(update_time.error());
    return ArrangementSnapshot{*std::move(fields), *update_time};
}

CloudFailure broken_rule(model::ArrangementError error) {
    switch (error.kind()) {
        case model::ArrangementError::OutOfRange:
            return CloudFailure::invalid_input("arrangement cell out of range");
        case model::ArrangementError::Full: return CloudFailure::invalid_input("arrangement is full");
        // The shared constant, because callers compare failures with it to tell this case from
        // other invalid input.
        case model::ArrangementError::ReadOnly: return kNewerArrangement;
        case model::ArrangementError::DuplicateCell:
            return CloudFailure::invalid_input("two devices share one arrangement cell");
    }
    return CloudFailure::Unexpected;
}

using Change = Mutation<DeviceArrangement>;

CloudResult<Change> change(const ArrangementSnapshot& stored, const std::vector<ArrangementOp>& ops,
                           const std::set<DeviceId>& revoked, const DeviceId& writer) {
    DeviceArrangement arrangement;
    // Tiles that were dropped on loading are already missing from the arrangement, so the
    // comparison below can't notice them. This flag has the document rewritten without them even
    // when the edits change nothing.
    bool is_clean = true;
    if (stored.fields) {
        auto [placed, dropped] = DeviceArrangement::from_stored(*stored.fields);
        arrangement = std::move(placed);
        is_clean = dropped.empty();
    }
    // Comes before any change, so that a map in a newer schema isn't written back in this one.
    if (arrangement.read_only) return std::unexpected(kNewerArrangement);

    // Copied before revoked devices go, so that taking one out counts as a change and is written
    // even without edits.
    const DeviceArrangement before = arrangement;
    arrangement.retain_devices([&](const DeviceId& device) { return !revoked.contains(device); });
    for (const ArrangementOp& op : ops) {
        if (const auto applied = arrangement.apply(op); !applied) {
            log::debug("pelisto_cloud::repository", "Skipped an arrangement change that no longer applies",
                       {{"error", applied.error().text()}});
        }
    }
    if (arrangement == before && is_clean) return Change{std::move(arrangement)};

    if (const auto sound = arrangement.validate(); !sound) return std::unexpected(broken_rule(sound.error()));
    const ArrangementFields fields = arrangement.to_stored(writer);
    auto encoded = documents::encode(fields);
    if (!encoded) return failure(encoded);
    // The arrangement is built from the fields that were just encoded, not from the working copy,
    // so the caller gets it as a later read would decode it.
    return Change{
        DeviceArrangement::from_stored(fields).first,
        {.kind = DocumentChange::Write, .fields = *std::move(encoded), .server_time = {"updatedAt"}}};
}

}  // namespace

async::Task<CloudResult<ArrangementSnapshot>> read_arrangement(FirestoreFleetRepository repository,
                                                               std::uint64_t epoch) {
    const auto document = co_await repository.firestore().get(epoch, repository.arrangement_path());
    if (!document) co_return std::unexpected(document.error());
    // The outer layer tells whether the read worked, the inner one whether there is a document.
    co_return snapshot_of(*document ? &**document : nullptr);
}

async::Task<CloudResult<DeviceArrangement>> change_arrangement(FirestoreFleetRepository repository,
                                                               std::uint64_t epoch,
                                                               std::vector<ArrangementOp> ops,
                                                               std::set<DeviceId> revoked) {
    // Both lambdas capture by reference. That holds because the retry is awaited in this frame;
    // handing its task out unawaited would leave them dangling.
    const auto attempt = [&] {
        return repository.mutate_at(epoch, repository.arrangement_path(), MutationGuard::None,
                                    [&](const Document* document) -> CloudResult<Change> {
                                        const auto stored = snapshot_of(document);
                                        if (!stored) return std::unexpected(stored.error());
                                        return change(*stored, ops, revoked, repository.device());
                                    });
    };
    // The store also refuses what doesn't follow from its present document, and in trouble now this, now
    // that. A refusal is only final if it stands.
    co_return co_await retry(attempt, CloudFailure::RuleDenied);
}

}  // namespace pelisto::cloud
