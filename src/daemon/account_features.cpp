#include "daemon/account_features.h"

#include "async/async.h"
#include "cloud/repository_reads.h"
#include "daemon/consent.h"
#include "daemon/published.h"

#include <utility>

namespace pelisto::daemon {

using async::Task;
using engine::AccountContext;
using engine::EngineError;
using engine::EngineResult;

namespace {

struct WithdrawQuestions {
    ~WithdrawQuestions() { consent->clear(); }
    std::shared_ptr<DesktopConsent> consent;
};

Task<EngineResult<void>> hold_account(AccountContext account,
                                      async::Watch<std::optional<AccountContext>>& watch,
                                      std::shared_ptr<DesktopConsent> consent) {
    Published<std::optional<AccountContext>> published(watch);
    const WithdrawQuestions questions{std::move(consent)};
    published.set(std::move(account));
    co_await async::sleep_until(async::Instant::max());
    co_return EngineResult<void>();
}

Task<EngineResult<void>> follow_alerts(AccountContext account,
                                       async::Watch<std::vector<model::BatteryAlert>>& watch) {
    Published<std::vector<model::BatteryAlert>> published(watch);
    if (account.offline) co_await async::sleep_until(async::Instant::max());
    auto lists = cloud::alerts(account.repository);
    auto back = account.comeback.subscribe();
    std::optional<EngineError> failed;  // the latest list, which may pass: then there are more
    for (;;) {
        auto event = co_await async::select(lists.next(), async::when(failed.has_value(), back.changed()));
        if (event.index() == 1) {
            // The window shows the old list again, and what was asked for may be lost.
            lists = cloud::alerts(account.repository);
            continue;
        }
        auto& list = std::get<0>(event);
        if (!list)
            co_return std::unexpected(failed.value_or(EngineError::Temporary("battery alert watch ended")));
        if (*list) {
            published.set(**std::move(list));
            failed.reset();
        } else {
            failed = EngineError(list->error());
        }
    }
}

}  // namespace

engine::AccountFeature publish_account(async::Watch<std::optional<AccountContext>>& account,
                                       std::shared_ptr<DesktopConsent> consent) {
    return {.name = "desktop-account",
            .run = [&account, consent = std::move(consent)](AccountContext context) {
                return hold_account(std::move(context), account, consent);
            }};
}

engine::AccountFeature publish_battery_alerts(async::Watch<std::vector<model::BatteryAlert>>& alerts) {
    return {.name = "desktop-battery-alerts",
            .run = [&alerts](AccountContext context) { return follow_alerts(std::move(context), alerts); }};
}

}  // namespace pelisto::daemon
