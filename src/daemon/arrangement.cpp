#include "daemon/arrangement.h"

#include "async/async.h"
#include "daemon/published.h"

#include <cstdint>
#include <utility>

namespace pelisto::daemon {

using async::Task;
using cloud::ArrangementStore;
using cloud::ArrangementSyncStatus;
using engine::AccountContext;
using engine::EngineError;
using engine::EngineResult;

namespace {

ui_core::ArrangementSyncState sync_state(const cloud::ArrangementView& view) {
    namespace is = ui_core::arrangement_sync;
    switch (view.status) {
        case ArrangementSyncStatus::Synced: return is::Synced();
        case ArrangementSyncStatus::Pending: return is::Pending(view.pending.size());
        case ArrangementSyncStatus::Offline: return is::Offline(view.pending.size());
        case ArrangementSyncStatus::ReadOnly: return is::ReadOnly();
        case ArrangementSyncStatus::Diverged: return is::Conflict();
    }
    return is::ReadOnly();
}

Task<EngineResult<void>> follow_arrangement(AccountContext account,
                                            async::Watch<std::optional<AccountMap>>& watch,
                                            cloud::FileCache cache) {
    Published<std::optional<AccountMap>> published(watch);
    const std::shared_ptr<ArrangementStore> store =
        co_await ArrangementStore::open(account.repository, std::move(cache));
    store->set_devices(account.devices.get_and_mark());
    if (account.offline) store->show_offline();
    auto views = store->subscribe();
    Task<cloud::CloudFailure> synchronising;  // never ready while there is nobody to do it for
    if (!account.offline) synchronising = store->run();
    for (;;) {
        published.set(AccountMap{account.account, account.local.id, views.get_and_mark(), store});
        const auto event = co_await async::select(synchronising, account.devices.changed(), views.changed());
        if (event.index() == 0) {
            co_return std::unexpected(EngineError::Temporary("arrangement session ended"));
        }
        if (event.index() == 1) {
            if (!std::get<1>(event)) co_return EngineResult<void>();  // the account is going
            store->set_devices(account.devices.get());
        }
    }
}

}  // namespace

void project(const cloud::ArrangementView& view, ui_core::FleetSnapshot& fleet) {
    fleet.arrangement = view.arrangement;
    fleet.arrangement_state = sync_state(view);
    fleet.arrangement_updated_by = view.updated_by;
    fleet.arrangement_updated_at = view.updated_at;
}

engine::AccountFeature publish_arrangement(async::Watch<std::optional<AccountMap>>& map,
                                           cloud::FileCache cache) {
    return {.name = "desktop-arrangement", .run = [&map, cache = std::move(cache)](AccountContext account) {
                return follow_arrangement(std::move(account), map, cache);
            }};
}

}  // namespace pelisto::daemon
