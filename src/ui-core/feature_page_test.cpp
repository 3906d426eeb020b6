/*
 * Checks which pages settings() lists for a given set of modules, and which preset profiles()
 * marks as selected.
 */
#include "ui-core/feature_page.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

using enum model::SyncFeatureModule;

TEST(Settings, ListThePagesOfModulesThatAreOn) {
    // Edges and Screen are offered, but their modules are off. Terminal is on, but its page is not
    // offered. So just the two pages of ProximityHid may come out, in the order of the table.
    const FeaturePages offered{FeaturePage::Edges, FeaturePage::BluetoothHid, FeaturePage::Proximity,
                               FeaturePage::Screen};
    std::vector<PageChip> pages;
    const auto list = settings({ProximityHid, Terminal}, offered);
    for (const SettingsModule& module : list) {
        EXPECT_EQ(module.enabled, module.module == ProximityHid || module.module == Terminal);
        pages.insert(pages.end(), module.pages.begin(), module.pages.end());
    }
    EXPECT_EQ(list.size(), 9);
    EXPECT_EQ(pages, (std::vector<PageChip>{{FeaturePage::Proximity, "Yakınlık kilidi"},
                                            {FeaturePage::BluetoothHid, "Bluetooth klavye ve fare"}}));
}

TEST(Settings, SelectThePresetThatFitsExactly) {
    // Joins the titles of all selected presets, so a second selected one would show up in the
    // comparison too.
    const auto selected = [](const model::ModuleSet& modules) {
        std::string titles;
        for (const ProfileChip& chip : profiles(modules)) {
            if (chip.selected) titles += chip.title;
        }
        return titles;
    };
    EXPECT_EQ(selected({}), "Yalnız pil");
    EXPECT_EQ(selected({ScreenControl}), "Pil & ekran");
    // Camera is one module too many for the preset of screen and battery, and no other preset
    // fits.
    EXPECT_EQ(selected({ScreenControl, Camera}), "");
    EXPECT_EQ(selected({ScreenControl, EverydaySharing, Communication}), "Günlük");
}

}  // namespace
}  // namespace pelisto::ui_core
