#include "daemon/account_features.h"

#include "async/async.h"
#include "engine/testing.h"

#include <chrono>

#include <gtest/gtest.h>

namespace pelisto::daemon {
namespace {

using namespace std::chrono_literals;

// The window hides them while the cloud is away. What it shows after that must not be the old ones for long.
async::Task<> follow_alerts_through_an_outage(cloud::testing::TestFleet& fleet) {
    const engine::testing::TestAccount account(fleet);
    const model::BatteryAlert alert{.source_id = model::SourceId::for_device(model::device_id(2)),
                                    .raised_at = async::utc_now(),
                                    .raised_by = model::device_id(2),
                                    .expire_at = async::utc_now() + 24h};
    fleet.put("alerts/" + alert.id(), alert);
    async::Watch<std::vector<model::BatteryAlert>> alerts;
    const auto running = async::start(publish_battery_alerts(alerts).run(account.context));
    co_await async::sleep(1s);
    fleet.cloud().reachable = false;
    co_await async::sleep(1min);
    EXPECT_EQ(alerts.get().size(), 1) << "it may be short";

    fleet.remove("alerts/" + alert.id());
    fleet.cloud().reachable = true;
    account.context.comeback.tell();
    co_await async::sleep(1ms);
    EXPECT_EQ(alerts.get().size(), 0);
}
TEST(AccountFeatures, ReadTheAlertsAsSoonAsTheCloudIsBack) {
    cloud::testing::play(follow_alerts_through_an_outage);
}

}  // namespace
}  // namespace pelisto::daemon
