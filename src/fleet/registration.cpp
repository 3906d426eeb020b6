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
using cloud::CloudResult;
using model::DeviceRecord;

namespace {

constexpr Duration kFirstRetry = std::chrono::seconds(1);
constexpr Duration kLongestRetry = std::chrono::seconds(60);

Task<CloudResult<std::vector<DeviceRecord>>> attempt(cloud::FirestoreFleetRepository repository,
                                                     DeviceRecord local) {
    auto devices = co_await cloud::list_devices(repository);
    if (!devices) co_return devices;
    const bool is_revoked = std::ranges::any_of(
        *devices, [&](const DeviceRecord& each) { return each.id == local.id && each.fields.revoked; });
    if (is_revoked) co_return devices;
    local.fields.last_seen_at = repository.now();
    auto written = co_await cloud::upsert_device(repository, std::move(local));
    if (!written) co_return failure(written);
    co_return co_await cloud::list_devices(repository);
}

}  // namespace

Task<CloudResult<std::vector<DeviceRecord>>> register_device(engine::AccountContext account) {
    async::Pauses pauses(account.comeback, kFirstRetry, kLongestRetry);
    for (;;) {
        auto devices = co_await attempt(account.repository, account.local);
        const bool passes = !devices && (devices.error() == CloudFailure::NetworkUnavailable ||
                                         devices.error() == CloudFailure::Conflict);
        if (!passes) co_return devices;
        log::warn("pelisto_engine::fleet", "Fleet registration will retry",
                  {{"error", devices.error().text()}});
        co_await pauses.next();
    }
}

}  // namespace pelisto::fleet
