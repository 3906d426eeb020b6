/*
 * Raises, claims, marks as shown and clears battery alerts. Each call first refuses what it can
 * judge without the store, then gives mutate_at a function that looks at the stored alert and
 * either changes it or leaves it. A conflict makes that function run again, so it uses only the
 * stored alert and values fixed beforehand. Showing needs an earlier claim, which names the device
 * in claimedBy.
 */
#include "cloud/repository_alerts.h"

#include <type_traits>
#include <utility>

namespace pelisto::cloud {
namespace {

using model::BatteryAlert;

constexpr std::string_view kAlerts = "alerts";

// Has `decide` say what is to become of a stored alert. Where there is none, nothing happens.
template <class Decide>
auto change_alert(const FirestoreFleetRepository& repository, const std::string& id, MutationGuard guard,
                  Decide decide) {
    using Decided = std::invoke_result_t<Decide&, const BatteryAlert&>;
    // This can return before the task is done, so the lambda owns the ID and `decide`. What
    // `decide` refers to lives in the calling coroutine, which awaits the task.
    return repository.mutate_at(repository.path(kAlerts, id), std::move(guard),
                                [id, decide = std::move(decide)](const Document* stored) -> Decided {
                                    // An empty value is Skip, and false where the caller gets a
                                    // bool.
                                    if (!stored) return typename Decided::value_type{};
                                    auto alert = stored->alert(id);
                                    if (!alert) return failure(alert);
                                    return decide(*alert);
                                });
}

// Both times are cut as the store keeps them: raised at 100 ns and expiring at 900 ns of the same
// microsecond, an alert would have no duration and is refused.
bool is_new_episode(const BatteryAlert& alert) {
    return !alert.claimed_by && !alert.shown_at && !alert.dismissed_at && !alert.cleared_at &&
           alert.expire_at.cut_to_microseconds() > alert.raised_at.cut_to_microseconds();
}

}  // namespace

async::Task<CloudResult<bool>> raise_alert(FirestoreFleetRepository repository, BatteryAlert alert) {
    if (alert.raised_by != repository.device()) co_return std::unexpected(CloudFailure::RuleDenied);
    if (const auto valid = alert.validate(); !valid) {
        CloudFailure refused = CloudFailure::InvalidInput;
        refused.input = valid.error().what();
        co_return std::unexpected(refused);
    }
    if (!is_new_episode(alert)) {
        co_return std::unexpected(CloudFailure::invalid_input("new alert episode"));
    }
    const auto fields = documents::encode(alert);
    if (!fields) co_return std::unexpected(fields.error());

    const std::string id = alert.id();
    const Timestamp raised_at = alert.raised_at.cut_to_microseconds();
    co_return co_await repository.mutate_at(
        repository.path(kAlerts, id), MutationGuard::reporter(alert.source_id),
        [&](const Document* stored) -> CloudResult<Mutation<bool>> {
            if (stored) {
                auto running = stored->alert(id);
                if (!running) return failure(running);
                // If the stored alert expires at 13:00, one raised at 12:59 gives false, and one
                // raised at 13:00 replaces it.
                if (!running->cleared_at && raised_at < running->expire_at) return Mutation{false};
            }
            // Without the mask the whole document is replaced, so no claim or clearing of the
            // former episode survives. The fields are copied, not moved, since this may run again.
            return Mutation{true, {.kind = DocumentChange::Write, .fields = *fields}};
        });
}

async::Task<CloudResult<bool>> claim_alert(FirestoreFleetRepository repository, std::string id,
                                           model::DeviceId device, Timestamp now) {
    if (device != repository.device()) co_return std::unexpected(CloudFailure::RuleDenied);
    if (auto valid = validate_alert_id(id); !valid) co_return failure(valid);
    now = now.cut_to_microseconds();
    co_return co_await change_alert(
        repository, id, MutationGuard::ActiveDevice,
        [&](const BatteryAlert& alert) -> CloudResult<Mutation<bool>> {
            // The instant of expiry already counts as over.
            if (now >= alert.expire_at || !alert.is_claimable(now)) {
                return Mutation{false};
            }
            return Mutation{true, DocumentChange::set({{"claimedBy", documents::string(device.text())},
                                                       {"claimedAt", documents::timestamp(now)}})};
        });
}

async::Task<CloudResult<void>> mark_alert_shown(FirestoreFleetRepository repository, std::string id,
                                                Timestamp now) {
    if (auto valid = validate_alert_id(id); !valid) co_return valid;
    now = now.cut_to_microseconds();
    co_return co_await change_alert(repository, id, MutationGuard::ActiveDevice,
                                    [&](const BatteryAlert& alert) -> CloudResult<DocumentChange> {
                                        // This comes first, so a device without the claim is
                                        // denied even when the alert is over. An unclaimed alert
                                        // is denied too, since an empty optional equals no device.
                                        if (alert.claimed_by != repository.device())
                                            return std::unexpected(CloudFailure::RuleDenied);
                                        const bool is_over =
                                            alert.dismissed_at || alert.cleared_at || now >= alert.expire_at;
                                        // A repeated report succeeds without a commit, and the
                                        // first time stands.
                                        if (is_over || alert.shown_at) return DocumentChange();
                                        return DocumentChange::set({{"shownAt", documents::timestamp(now)}});
                                    });
}

async::Task<CloudResult<void>> clear_alert(FirestoreFleetRepository repository, std::string id,
                                           Timestamp now) {
    if (auto valid = validate_alert_id(id); !valid) co_return valid;
    now = now.cut_to_microseconds();
    co_return co_await change_alert(
        repository, id, MutationGuard::AlertReporter,
        [&](const BatteryAlert& alert) -> CloudResult<DocumentChange> {
            // A clearing decided before this episode was raised leaves it running, and a second
            // clearing keeps the time of the first.
            if (alert.cleared_at || now < believed(alert.raised_at, now)) return DocumentChange();
            return DocumentChange::set({{"clearedAt", documents::timestamp(now)}});
        });
}

}  // namespace pelisto::cloud
