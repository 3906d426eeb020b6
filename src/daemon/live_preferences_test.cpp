#include "daemon/live_preferences.h"

#include "async/async.h"
#include "engine/testing.h"

#include <chrono>

#include <gtest/gtest.h>

namespace pelisto::daemon {
namespace {

using namespace std::chrono_literals;
using async::Task;
using engine::AccountContext;
using engine::EngineResult;
using model::KnownCapability;
using model::SyncFeatureModule;
using ui_core::Preferences;

constexpr KnownCapability kSource = "screen.source.v1";
constexpr KnownCapability kSink = "screen.sink.v1";

// A feature that counts its starts and tells what it sees.
struct Feature {
    static Task<EngineResult<void>> run(Feature& self, AccountContext account) {
        ++self.starts;
        self.account.emplace(std::move(account));
        // Clears the account even when the coroutine is destroyed in the middle of its sleep,
        // which is how the wrapper stops a feature. An empty account thus means that it isn't
        // running.
        struct Gone {
            ~Gone() { self.account.reset(); }
            Feature& self;
        } const gone{self};
        // Stays running until stopped from outside, so a further start can only come from the
        // wrapper.
        co_await async::sleep_until(async::Instant::max());
        co_return EngineResult<void>();
    }

    int starts = 0;
    std::optional<AccountContext> account;  // while it runs
};

Task<> follow(cloud::testing::TestFleet& fleet) {
    engine::testing::TestAccount account(fleet);
    account.context.local.fields.capabilities = {kSource, kSink};
    model::DeviceRecord other{model::device_id(2), {.name = "Telefon", .capabilities = {kSource}}};
    account.devices.set({account.context.local, other});

    async::Watch<Preferences> preferences;
    Feature feature;
    // Stands for what runs while the module is off, with a count of its own.
    Feature substitute;
    const auto wrapped = follow_preferences(
        {.name = "screen",
         .run = [&](AccountContext its) { return Feature::run(feature, std::move(its)); },
         .run_switched_off = [&](AccountContext its) { return Feature::run(substitute, std::move(its)); }},
        preferences.subscribe());
    // Has to stay alive to the end of the test, as the wrapped feature runs inside it.
    const auto running = async::start(wrapped.run(account.context));
    // Publishes a changed copy and returns the sleep to be awaited, which gives the wrapper time
    // to react before the next expectation.
    const auto change = [&](auto how) -> async::Sleep {
        Preferences next = preferences.get();
        how(next);
        preferences.set(std::move(next));
        return async::sleep(1s);
    };
    co_await async::sleep(1s);
    EXPECT_EQ(feature.starts, 1);

    co_await change([](Preferences& next) { next.setup_cursor = ui_core::SetupStep(); });
    // Another device's capability is no reason to restart; the running feature finds it gone from
    // its device list instead.
    co_await change([&](Preferences& next) { next.toggles.off[other.id] = {kSource}; });
    EXPECT_EQ(feature.starts, 1) << "nothing of this device has changed";
    EXPECT_FALSE(feature.account->devices.get().at(1).has(kSource));

    // Of the two relevant capabilities of this device one is left, so the feature starts a second
    // time without the source.
    co_await change([&](Preferences& next) { next.toggles.off[account.context.local.id] = {kSource}; });
    EXPECT_EQ(feature.starts, 2);
    EXPECT_FALSE(feature.account->local.has(kSource));
    // Now none is left and "screen" needs one. The module is still on, so the substitute must not
    // start either.
    co_await change([&](Preferences& next) { next.toggles.off[account.context.local.id].insert(kSink); });
    EXPECT_FALSE(feature.account) << "it can't run without any";
    EXPECT_EQ(substitute.starts, 0);
    co_await change([](Preferences& next) { next.toggles.off.clear(); });
    EXPECT_EQ(feature.starts, 3);

    // With the module off the two change places: the feature stops and the substitute runs.
    co_await change([](Preferences& next) { next.modules.erase(SyncFeatureModule::ScreenControl); });
    EXPECT_FALSE(feature.account);
    EXPECT_TRUE(substitute.account);
    co_await change([](Preferences& next) { next.modules.insert(SyncFeatureModule::ScreenControl); });
    EXPECT_EQ(feature.starts, 4);
    EXPECT_FALSE(substitute.account);
}
TEST(LivePreferences, SwitchFeaturesOnAndOff) {
    cloud::testing::play(follow);
}

TEST(LivePreferences, LeaveFeaturesWithoutAModuleAlone) {
    const async::Watch<Preferences> preferences;
    // No rule has this name, so the feature comes back unwrapped.
    follow_preferences({.name = "desktop-account"}, preferences.subscribe());
    EXPECT_EQ(preferences.readers(), 0);
}

}  // namespace
}  // namespace pelisto::daemon
