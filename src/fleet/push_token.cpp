/*
 * Asks the source for the push token at a fixed period and writes it to the cloud only when it
 * differs from the last one known to be stored. The first comparison is with the account's device
 * list, later ones with what this loop has written itself.
 */
#include "fleet/push_token.h"

#include "async/loop.h"
#include "base/log.h"
#include "cloud/repository_writes.h"

#include <algorithm>
#include <chrono>

namespace pelisto::fleet {

namespace {

constexpr Duration kPeriod = std::chrono::seconds(300);

// Empty if the list lacks this device or its record has no token; either way the first token
// counts as new.
std::optional<std::string> stored_token(const engine::AccountContext& account) {
    const auto& devices = account.devices.get();
    const auto own = std::ranges::find(devices, account.local.id, &model::DeviceRecord::id);
    return own == devices.end() ? std::nullopt : own->fields.push_token;
}

}  // namespace

async::Task<engine::EngineResult<void>> register_token(engine::AccountContext account,
                                                       PushTokenSource source) {
    std::optional<std::string> last = stored_token(account);
    async::Interval period(kPeriod);
    for (;;) {
        co_await period.tick();
        auto token = co_await source();
        if (!token) co_return failure(token);
        // A machine without a token right now keeps the stored one; nothing is erased.
        if (!*token || *token == last) continue;
        auto stored = co_await cloud::set_push_token(account.repository, account.local.id, **token);
        if (!stored) co_return failure(stored);
        last = *std::move(token);
        log::info("pelisto_engine::fleet", "Push token updated");
    }
}

}  // namespace pelisto::fleet
