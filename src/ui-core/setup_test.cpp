/*
 * Exercises `SetupView::build` from three sides: which steps the enabled modules bring in, where
 * the guide stands for a given cursor, and what is left when nothing is pending. The helpers
 * reduce the first question to comparing lists of steps. The last test compares the written JSON
 * and so also covers the texts and the names of the fields.
 */
#include "ui-core/setup.h"

#include "base/json_testing.h"
#include "ui-core/preferences.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

using enum SetupStep;
using model::SyncFeatureModule;

// Counts through the names to reach each step, which relies on the enumerators running from 0
// without gaps.
SetupSteps all_steps() {
    SetupSteps steps;
    for (std::size_t i = 0; i < json_names(SetupStep()).size(); ++i) steps[static_cast<SetupStep>(i)] = false;
    return steps;
}

// Sets nothing but the modules, so the cursor and the completed steps are empty and cannot
// influence the result.
std::vector<SetupStep> shown(const SetupSteps& steps, const model::ModuleSet& modules) {
    std::vector<SetupStep> shown;
    for (const auto& step : SetupView::build(steps, {.modules = modules}).steps) shown.push_back(step.id);
    return shown;
}

TEST(SetupView, ShowsTheStepsThatTheModulesNeed) {
    using Steps = std::vector<SetupStep>;
    SetupSteps steps = all_steps();
    // Without modules there remain the four steps whose row in the table names no module.
    EXPECT_EQ(shown(steps, {}), (Steps{LocalNetwork, Bluetooth, PostNotifications, PersistentConnection}));
    EXPECT_EQ(shown(steps, {SyncFeatureModule::ScreenControl}),
              (Steps{RestrictedSettings, LocalNetwork, Bluetooth, PostNotifications, Accessibility,
                     PersistentConnection, ScreenComponents}));

    // Calls and messages wait for the watch, unless there is none to pair.
    const Steps without_calls{RestrictedSettings, NotificationListener, CompanionWatch, LocalNetwork,
                              Bluetooth,          PostNotifications,    DoNotDisturb,   PersistentConnection};
    EXPECT_EQ(shown(steps, {SyncFeatureModule::Communication}), without_calls);
    // A paired watch stays in the list as done and releases the phone and SMS steps: 8 + 2 = 10.
    steps[CompanionWatch] = true;
    EXPECT_EQ(shown(steps, {SyncFeatureModule::Communication}).size(), without_calls.size() + 2);
    // Without a watch step the two are released as well, but the step itself is gone: 8 - 1 + 2 =
    // 9.
    steps.erase(CompanionWatch);
    EXPECT_EQ(shown(steps, {SyncFeatureModule::Communication}).size(), without_calls.size() + 1);
}

TEST(SetupView, WalksThroughThePendingSteps) {
    // One of the four steps is done, so the positions run from 1 to 3 and Bluetooth is passed over
    // as a neighbour.
    const SetupSteps steps{
        {LocalNetwork, false}, {Bluetooth, true}, {PostNotifications, false}, {PersistentConnection, false}};
    struct Case {
        std::optional<SetupStep> cursor;
        std::optional<SetupStep> previous;
        SetupStep current;
        std::optional<SetupStep> next;
        std::size_t position;
    };
    for (const Case& expected : {
             Case{{}, {}, LocalNetwork, PostNotifications, 1},
             Case{PostNotifications, LocalNetwork, PostNotifications, PersistentConnection, 2},
             Case{PersistentConnection, PostNotifications, PersistentConnection, {}, 3},
             Case{Bluetooth, {}, LocalNetwork, PostNotifications, 1},  // done meanwhile
             Case{Location, {}, LocalNetwork, PostNotifications, 1},   // not of this host
         }) {
        // The modules keep their default, the full preset; the steps used here need none, so that
        // has no effect.
        const auto view = SetupView::build(steps, {.setup_cursor = expected.cursor});
        // The cursor moves the place in the guide but never changes how many steps are pending.
        EXPECT_EQ(view.pending, 3);
        EXPECT_EQ(view.previous, expected.previous);
        EXPECT_EQ(view.current, expected.current);
        EXPECT_EQ(view.next, expected.next);
        EXPECT_EQ(view.position, expected.position);
    }
}

TEST(SetupView, HasNoPlaceWhenAllIsDone) {
    // Location was completed before but is not among the reported steps, so it must be missing
    // from "previously_completed".
    const auto view = SetupView::build({{Bluetooth, true}}, {.setup_completed = {Bluetooth, Location}});
    EXPECT_EQ(json::write_text(view),
              R"({"steps":[{"id":"bluetooth","title":"Bluetooth izni",)"
              R"("detail":"Saat eşleştirme ve yakındaki cihazlar için gerekli.",)"
              R"("action_label":"İzin ver","done":true}],"pending":0,"current":null,"position":null,)"
              R"("previous":null,"next":null,"previously_completed":["bluetooth"]})");
}

}  // namespace
}  // namespace pelisto::ui_core
