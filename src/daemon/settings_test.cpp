/*
 * Checks that the values held in memory and the files agree: after a change, after a change to
 * nothing new, after a failed write and after the asker has left. Desk gives the tests a Settings
 * in a folder of its own and a reader that notices changes. The last test loads files written by
 * hand and counts the warnings.
 */
#include "daemon/settings.h"

#include "base/file.h"
#include "base/json.h"
#include "base/testing.h"

#include <gtest/gtest.h>

namespace pelisto::daemon {
namespace {

using async::Task;
using model::SyncFeatureModule;
using ui_core::Preferences;
using ui_core::ReleaseProfile;

// Runs a coroutine to its end on a loop with virtual time, so a sleep would cost no real time.
void play(Task<> test) {
    async::Loop(async::Loop::Time::Virtual).run(std::move(test));
}

// The order of the members counts: settings needs the folder, and the reader needs settings.
struct Desk {
    // Gives an empty string for success and the error text otherwise, so that one comparison
    // covers both.
    Task<std::string> switch_off(SyncFeatureModule module) {
        const auto done = co_await settings.change_preferences(
            [module](Preferences now) -> Result<Preferences, std::string> {
                now.modules.erase(module);
                return now;
            });
        co_return done ? "" : done.error();
    }
    std::string file(const char* name) const { return read_file(folder / name, 1000).value_or("none"); }

    pelisto::testing::TestFolder folder;
    pelisto::testing::LogCapture log;
    Settings settings{folder / "preferences.json", ReleaseProfile::Full};
    async::WatchReader<Preferences> preferences = settings.preferences();
};

Task<> change_preferences() {
    Desk desk;
    EXPECT_EQ(co_await desk.switch_off(SyncFeatureModule::Terminal), "");
    // Marks the value as seen, so has_changed below tells only of what comes later.
    EXPECT_FALSE(desk.preferences.get_and_mark().modules.contains(SyncFeatureModule::Terminal));
    const std::string file = desk.file("preferences.json");
    EXPECT_EQ(file, json::write_text(desk.preferences.get()).value());
    EXPECT_EQ(co_await desk.switch_off(SyncFeatureModule::Terminal), "");
    EXPECT_FALSE(desk.preferences.has_changed()) << "it was off";
    {
        // While this lives, writes to the folder fail. Camera must then stay on in memory, the
        // file must keep its old text, and the alert switch must still be true.
        const pelisto::testing::UnwritableFolder full(desk.folder.path());
        EXPECT_EQ(co_await desk.switch_off(SyncFeatureModule::Camera), "Could not persist UI preferences");
        EXPECT_FALSE(desk.preferences.has_changed());
        EXPECT_EQ(desk.file("preferences.json"), file);
        EXPECT_TRUE(desk.log.contains("Could not save desktop preferences"));
        EXPECT_EQ((co_await desk.settings.show_alerts(false)).error(), "Uyarı ayarı kaydedilemedi.");
        EXPECT_TRUE(desk.settings.alerts_shown().get());
    }
    // Whoever asked leaves while the file is written: what it then says holds here too.
    auto asked = async::start(desk.switch_off(SyncFeatureModule::Camera));
    // The yields let the change get as far as its write. If it were stopped before that, nothing
    // would be saved and Camera would still be on.
    co_await async::yield();
    co_await async::yield();
    asked.stop();
    // Waits for the lock that the abandoned write holds, and so starts from preferences without
    // Camera. Had it started from the older ones, its own write would have brought Camera back.
    EXPECT_EQ(co_await desk.switch_off(SyncFeatureModule::Audio), "");
    EXPECT_FALSE(desk.preferences.get().modules.contains(SyncFeatureModule::Camera));
    EXPECT_EQ(desk.file("preferences.json"), json::write_text(desk.preferences.get()).value());
}
TEST(Settings, HoldAsTheFileSays) {
    play(change_preferences());
}

Task<> hide_alerts() {
    Desk desk;
    EXPECT_TRUE(co_await desk.settings.show_alerts(false));
    EXPECT_FALSE(desk.settings.alerts_shown().get());
    EXPECT_EQ(desk.file("alerts.json"), R"({"shown":false})");
    // A second Settings on the same folder has only the file to go by, so false here shows that
    // the switch was read back.
    EXPECT_FALSE(Settings(desk.folder / "preferences.json", ReleaseProfile::Full).alerts_shown().get());
}
TEST(Settings, RememberWhetherAlertsAreShown) {
    play(hide_alerts());
}

TEST(Settings, StartWithAnyFile) {
    struct Case {
        const char* file;
        std::string text;
        std::size_t warnings;
    };
    const pelisto::testing::LogCapture log;
    const pelisto::testing::TestFolder folder;
    // Missing fields and unknown keys are accepted, while a doubled key, an empty text and a
    // string in place of a boolean each give one warning. The other file is absent in each case
    // and adds none.
    for (const auto& [file, text, warnings] : {
             Case{"preferences.json", R"({"modules":["camera"]})", 0},
             Case{"preferences.json", R"({"modules":[],"modules":[]})", 1},
             Case{"preferences.json", "", 1},
             Case{"alerts.json", R"({"shown":false,"other":1})", 0},
             Case{"alerts.json", R"({"shown":"no"})", 1},
         }) {
        EXPECT_TRUE(replace_file(folder / file, text));
        // One capture serves all the cases, so each counts only the lines that its own Settings
        // has added.
        const std::size_t before = log.lines().size();
        const Settings settings(folder / "preferences.json", ReleaseProfile::Full);
        EXPECT_EQ(log.lines().size() - before, warnings) << text;
        // Loading must leave the file as it is, even one that it can't read.
        EXPECT_EQ(read_file(folder / file, 1000), text);
        std::filesystem::remove(folder / file);
    }
}

}  // namespace
}  // namespace pelisto::daemon
