/*
 * Registers a device by reading the account's list, writing its own record and reading the list
 * again, so that the result includes what was just written. An attempt has no memory of the one
 * before: after a failure that may pass, the whole sequence starts over with a pause in between.
 */
#include "fleet/registration.h"

#include "base/log.h"
#include "cloud/repository_reads.h"
#include "cloud/repository_writes.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace pelisto::fleet {

using async::Task;
using cloud::CloudFailure;
using engine::EngineError;
using model::DeviceRecord;
using Registered = engine::EngineResult<std::vector<DeviceRecord>>;

namespace {

constexpr Duration kFirstRetry = std::chrono::seconds(1);
constexpr Duration kLongestRetry = std::chrono::seconds(60);

Task<Registered> attempt(cloud::FirestoreFleetRepository repository, DeviceRecord local) {
    auto devices = co_await cloud::list_devices(repository);
    if (!devices) co_return failure(devices);
    const auto known = std::ranges::find(*devices, local.id, &DeviceRecord::id);
    if (known != devices->end()) {
        if (known->fields.revoked) co_return *std::move(devices);
        const std::optional<std::string>& key = known->fields.node_id;
        // Only two keys that differ are a conflict. If either side has none, the record is written
        // as usual.
        if (key && local.fields.node_id && *key != *local.fields.node_id) {
            co_return std::unexpected(
                EngineError(link::LinkError(link::LinkError::ReplacedKey, "the account knows another one")));
        }
    }
    local.fields.last_seen_at = repository.now();
    auto written = co_await cloud::upsert_device(repository, std::move(local));
    if (!written) co_return failure(written);
    // Set only once the write has succeeded, and before the list is read, so it holds even if that
    // read fails.
    repository.own_record().is_known = true;
    devices = co_await cloud::list_devices(repository);
    if (!devices) co_return failure(devices);
    co_return *std::move(devices);
}

}  // namespace

Task<Registered> register_device(engine::AccountContext account) {
    async::Pauses pauses(account.comeback, kFirstRetry, kLongestRetry);
    for (;;) {
        auto devices = co_await attempt(account.repository, account.local);
        // A conflict is worth another try because the next attempt reads the list afresh. Any
        // other error goes to the caller at once.
        const bool passes = !devices && (devices.error() == CloudFailure(CloudFailure::NetworkUnavailable) ||
                                         devices.error() == CloudFailure(CloudFailure::Conflict));
        if (!passes) co_return devices;
        log::warn("pelisto_engine::fleet", "Fleet registration will retry",
                  {{"error", devices.error().text()}});
        co_await pauses.next();
    }
}

}  // namespace pelisto::fleet
