/*
 * Compares the two profiles on the same inputs: the full one must pass each of them through
 * unchanged, the battery one must cut them down to its own part. The first test asks the
 * predicates and filters, the second applies `constrain` to stored preferences, and the third
 * checks the announcements of what the battery release lacks.
 */
#include "ui-core/release_profile.h"

#include "ui-core/coming_soon.h"
#include "ui-core/preferences.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

using enum ReleaseProfile;
using model::SyncFeatureModule;

// Neither this capability nor the next is in the battery release's list, so both must disappear
// when filtered for it.
constexpr model::KnownCapability kScreenSource = "screen.source.v1";
constexpr model::KnownCapability kLanLink = "link.lan.v1";

TEST(ReleaseProfile, LimitsTheBatteryReleaseToWhatItIsFor) {
    for (const Page& page : {Page(page::Home()), Page(page::Settings()), Page(page::Setup())}) {
        EXPECT_TRUE(allows_page(BatteryV1, page));
    }
    // Both pages depend on modules: requests on there being one at all, the feature page on the
    // one it belongs to.
    for (const Page& page : {Page(page::Requests()), Page(page::Feature{FeaturePage::Edges})}) {
        EXPECT_TRUE(allows_page(Full, page));
        EXPECT_FALSE(allows_page(BatteryV1, page));
    }
    EXPECT_TRUE(allows_preset(Full, model::SyncModulePreset::Minimal));
    EXPECT_FALSE(allows_preset(BatteryV1, model::SyncModulePreset::Minimal));
    EXPECT_TRUE(allows_module_change(Full, SyncFeatureModule::Camera, true));
    // Even switching off is refused, since the battery release has no modules to change.
    EXPECT_FALSE(allows_module_change(BatteryV1, SyncFeatureModule::Camera, false));

    // Two of the four are in the battery list, so two must remain.
    const model::CapabilitySet capabilities{model::kBatteryReport, model::kPeerLink, kScreenSource, kLanLink};
    EXPECT_EQ(filter_capabilities(Full, capabilities), capabilities);
    EXPECT_EQ(filter_capabilities(BatteryV1, capabilities),
              (model::CapabilitySet{model::kBatteryReport, model::kPeerLink}));

    // Location is marked as done and still has to go, which shows that the state of a step does
    // not count.
    const SetupSteps steps{{SetupStep::Location, true}, {SetupStep::Bluetooth, true}};
    EXPECT_EQ(filter_setup(Full, steps), steps);
    EXPECT_EQ(filter_setup(BatteryV1, steps), (SetupSteps{{SetupStep::Bluetooth, true}}));

    const DeviceActions routes{DeviceAction::Ring};
    EXPECT_EQ(filter_routes(Full, routes), routes);
    // The battery release has an empty module set, so no route can find its module there.
    EXPECT_EQ(filter_routes(BatteryV1, routes), DeviceActions());
}

TEST(ReleaseProfile, TakesOutOfPreferencesWhatItDoesNotOffer) {
    const Preferences chosen{.modules = {SyncFeatureModule::Camera},
                             .toggles = {{{model::DeviceId(), {kScreenSource}}}},
                             .setup_completed = {SetupStep::Bluetooth, SetupStep::Location},
                             .setup_cursor = SetupStep::Location};
    Preferences preferences = chosen;
    // False means that nothing was taken out; the comparison below confirms it.
    EXPECT_FALSE(constrain(Full, preferences));
    EXPECT_EQ(preferences, chosen);

    EXPECT_TRUE(constrain(BatteryV1, preferences));
    // The toggles stay although they name a capability that the battery release does not allow.
    // The cursor stood on Location and must now be empty.
    EXPECT_EQ(
        preferences,
        (Preferences{.modules = {}, .toggles = chosen.toggles, .setup_completed = {SetupStep::Bluetooth}}));
    // With the modules and steps already reduced, the result now depends on the cursor alone: a
    // permitted step gives false, a forbidden one gives true.
    preferences.setup_cursor = SetupStep::Bluetooth;
    EXPECT_FALSE(constrain(BatteryV1, preferences));
    preferences.setup_cursor = SetupStep::Location;
    EXPECT_TRUE(constrain(BatteryV1, preferences));
}

TEST(ReleaseProfile, AnnouncesWhatTheBatteryReleaseLacks) {
    EXPECT_TRUE(coming_soon(Full).empty());
    const auto announced = coming_soon(BatteryV1);
    // Size, first and last entry are fixed here, so a change to the list of announcements has to
    // be repeated in these lines. The size is asserted first because `front` and `back` need a
    // list that is not empty.
    ASSERT_EQ(announced.size(), 27);
    EXPECT_EQ(announced.front(), (ComingSoon{"Çağrılar ve kişiler", "İletişim", true}));
    EXPECT_EQ(announced.back(), (ComingSoon{"Sinyal ve ağ durumu", "Bağlantı", true}));

    EXPECT_TRUE(accessory_coming_soon(Full, DeviceIcon::Earbuds).empty());
    // An accessory may have nothing to announce even in the battery release.
    EXPECT_TRUE(accessory_coming_soon(BatteryV1, DeviceIcon::Gamepad).empty());
    EXPECT_EQ(accessory_coming_soon(BatteryV1, DeviceIcon::Earbuds),
              (std::vector<ComingSoon>{{"Kulaklık kaynak anahtarlama", "Medya", true}}));
}

}  // namespace
}  // namespace pelisto::ui_core
