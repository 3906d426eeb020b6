/*
 * Tests the model at moments the tests choose, without waiting: every time is counted from the
 * household's own now. Some take the model out of an open desktop, others make it from a
 * household's snapshot, and both then change the snapshot directly to play the daemon. As dispatch
 * leaves the model alone, a test that needs its outcome stores the new state itself.
 */
#include "desktop/model.h"

#include "desktop/testing.h"

namespace pelisto::desktop {
namespace {

using ui_core::FleetLayout;
using ui_core::Household;
using ui_core::ReleaseProfile;

namespace intent = ui_core::intent;
namespace page = ui_core::page;

// The widths lie on both sides of each bound, so a shift by one pixel fails.
TEST(Model, LaysOutByTheWidth) {
    const OpenHousehold home;
    const Model& model = *home.desktop.model();
    for (const auto& [width, layout] :
         {std::pair(719U, FleetLayout::List), std::pair(720U, FleetLayout::TwoPane),
          std::pair(1199U, FleetLayout::TwoPane), std::pair(1200U, FleetLayout::Grid)}) {
        EXPECT_EQ(model.view({width, 300}, home.now)->layout, layout) << width;
    }
    // Narrower than the margins of 120: without the check the unsigned difference would wrap to a
    // huge width.
    EXPECT_EQ(map_width_px({80, 0}), 0);
    EXPECT_EQ(map_width_px({1360, 0}), 1240);
}

// The household starts with one request, whose id is "7".
TEST(Model, ShowsOnlyRequestsThatCanStillBeAnswered) {
    OpenHousehold home(ReleaseProfile::Full);
    auto& deadlines = home.desktop.model()->snapshot.consent_deadlines;
    const auto shown = [&] { return home.desktop.model()->view({}, home.now)->consent_banner.size(); };
    EXPECT_EQ(shown(), 1);
    // At the very moment of the deadline it is gone.
    deadlines.at("7") = home.now;
    EXPECT_EQ(shown(), 0);
    // No deadline counts as ended, not as endless.
    deadlines.clear();
    EXPECT_EQ(shown(), 0);
}

// One that comes, or moves up as another goes, may lie where a click was meant for something else.
TEST(Model, LetsRequestsLieStillBeforeTheyTakeClicks) {
    using namespace std::chrono_literals;
    OpenHousehold home(ReleaseProfile::Full);
    Model& model = *home.desktop.model();
    auto& waiting = model.snapshot.host.pending_consents;
    // A request needs both entries, as one without a deadline isn't shown. Its end is counted from
    // the start of the test, not from when it is added.
    const auto add = [&](const std::string& id, Duration ends) {
        waiting.push_back({.id = id});
        model.snapshot.consent_deadlines[id] = home.now + ends;
    };
    // Follows the requests first and asks at the same moment. Nothing is taken out of the waiting
    // list when it ends, so the model itself must leave late ones out. The ids come joined, such
    // as "12" for both.
    const auto taking = [&](Duration after) {
        model.follow_consents(home.now + after);
        std::string all;
        for (const auto& each : waiting) {
            if (model.takes_clicks(each.id, home.now + after)) all += each.id;
        }
        return all;
    };
    waiting.clear();
    add("1", 10s);
    EXPECT_EQ(taking(0s), "");
    // The end of the half second comes before the deadline at 10 s.
    EXPECT_EQ(model.next_end(home.now), home.now + 500ms);
    EXPECT_EQ(taking(499ms), "");
    EXPECT_EQ(taking(500ms), "1");
    // First noticed at 5 s, so it takes clicks from 5.5 s on, while the first keeps its time.
    add("2", 20s);
    EXPECT_EQ(taking(5s), "1") << "the new one lies below";
    EXPECT_EQ(taking(6s), "12");
    // The order is the same, so the times remain, and now lies before both of them.
    EXPECT_EQ(taking(-1h), "12") << "the clock was put back";
    // The second has moved up and its half second starts again at 10 s.
    EXPECT_EQ(taking(10s), "") << "the first has ended";
    EXPECT_EQ(taking(11s), "2");
    add("3", 15s);
    EXPECT_EQ(taking(12s), "2");
    EXPECT_EQ(taking(13s), "23");
    // With the third gone, the second is all that is left, but it restarts at 15 s because the old
    // list is no longer the beginning of the new.
    EXPECT_EQ(taking(15s), "") << "the last has ended, and what was scrolled moves down";
    EXPECT_EQ(taking(16s), "2");
}

TEST(Model, KnowsWhenAControlEnds) {
    using namespace std::chrono_literals;
    OpenHousehold home(ReleaseProfile::Full);
    Model& model = *home.desktop.model();
    // The answer is counted from the start, whenever it is asked, so 5 s stays 5 s when asked at 4
    // s.
    const auto ends_in = [&](Duration after) { return model.next_end(home.now + after).value() - home.now; };
    EXPECT_EQ(ends_in(0s), 1min) << "a request";
    // A nudge can be undone for 5 s, and that ends before the request does.
    model.ui = model.dispatch(intent::Nudge(home.laptop, model::ScreenEdge::Top), home.now)->ui;
    const auto can_undo = [&](Duration after) {
        return model.view({}, home.now + after)->manager.notice.has_value();
    };
    EXPECT_EQ(ends_in(4s), 5s);
    // The notice in the view and the reported end must agree to the millisecond, or the button
    // would stay after its time.
    EXPECT_TRUE(can_undo(5s - 1ms));
    EXPECT_FALSE(can_undo(5s));
    // The undo has passed and is skipped, which leaves the request.
    EXPECT_EQ(ends_in(5s), 1min);
    EXPECT_EQ(model.next_end(home.now + 1min), std::nullopt);
}

// A snapshot comes every 1.4 seconds, also while somebody drags a device across the map.
TEST(Model, KeepsThePersonsPlace) {
    Household home;
    Model model = Model::make(snapshot_of(home), ReleaseProfile::Full);
    // Stores the state at once, even if there was a command.
    const auto go = [&](ui_core::Intent asked) { model.ui = model.dispatch(std::move(asked), home.now)->ui; };
    go(intent::OpenPage(page::Settings()));
    go(intent::ShowDetail(home.phone));
    go(intent::FocusNode(home.mouse));
    // The drag tells the two cases below apart: it isn't among what is restored.
    go(intent::StartDrag(home.laptop));
    const ui_core::UiState before = model.ui;

    // Same device, same preferences: the whole state must be untouched, drag included.
    model.install(snapshot_of(home), home.now);
    EXPECT_EQ(model.ui, before);

    // Changed on another device: what was begun here has no ground any more.
    home.state.preferences.modules.erase(model::SyncFeatureModule::Terminal);
    // Now the state is built anew, and page, detail and selection are gone back to one by one.
    model.install(snapshot_of(home), home.now);
    EXPECT_EQ(model.ui.preferences, home.state.preferences);
    EXPECT_EQ(model.ui.page, before.page);
    EXPECT_EQ(model.ui.detail_node, before.detail_node);
    EXPECT_EQ(model.ui.focus_node, before.focus_node);
    EXPECT_FALSE(model.ui.drag);

    ipc::DesktopSnapshot another = snapshot_of(home);
    // With another local device not even the page is kept.
    another.local_device = home.laptop;
    model.install(another, home.now);
    EXPECT_EQ(model.ui, ui_core::UiState::with_profile(ReleaseProfile::Full, home.state.preferences));
}

// The daemon of another edition may send modules that this one doesn't offer.
TEST(Model, TakesPreferencesAsItsOwnEditionHasThem) {
    Household home;
    Model model = Model::make(snapshot_of(home), ReleaseProfile::BatteryV1);
    // Set by hand as a mark: it would be lost if the state were built anew.
    model.ui.drag = {home.laptop, std::nullopt};
    // The same snapshot must count as unchanged although it is cut down to this edition each time.
    model.install(snapshot_of(home), home.now);
    EXPECT_TRUE(model.ui.drag);
}

TEST(Model, MakesCommandsOfWhatChangesSomething) {
    const Household home;
    const Model model = Model::make(snapshot_of(home), ReleaseProfile::Full);
    const auto command = [&](ui_core::Intent asked) {
        return model.dispatch(std::move(asked), home.now)->command;
    };
    // Throws if there is no command or one of another kind, so the test fails there.
    const auto apply = [&](ui_core::Intent asked) {
        return std::get<ipc::desktop_command::Apply>(command(std::move(asked)).value());
    };
    // Opening a detail changes just what is seen here.
    EXPECT_FALSE(command(intent::ShowDetail(home.phone)));

    // A rename is an effect and leaves the preferences out; the module below is the reverse.
    const auto rename = apply(intent::RenameDevice(home.phone, "Işıl"));
    EXPECT_EQ(rename.effect, ipc::DesktopEffect(ui_core::effect::RenameDevice(home.phone, "Işıl")));
    EXPECT_FALSE(rename.preferences);

    const auto module = apply(intent::SetModule(model::SyncFeatureModule::Audio, false));
    EXPECT_FALSE(module.effect);
    EXPECT_EQ(module.preferences->previous, home.state.preferences);
    EXPECT_FALSE(module.preferences->next.modules.contains(model::SyncFeatureModule::Audio));
}

TEST(Model, KnowsWhereAnActionStands) {
    using namespace ipc::action_scope;
    const ipc::FeatureAction stop{.id = "stop", .label = "Durdur"};
    // Differs from the first in its inputs alone, so a comparison by id would be caught.
    const ipc::FeatureAction other{.id = "stop", .label = "Durdur", .inputs = {{.id = "why"}}};
    const ipc::FeatureScreen in_row{.sections = {{.rows = {{.actions = {stop}}}}}};
    const ipc::FeatureScreen in_section{.sections = {{.actions = {stop}}}};
    Household home;
    Model model = Model::make(snapshot_of(home), ReleaseProfile::Full);
    const ipc::ActionScope terminal = Feature(ui_core::FeaturePage::Terminal);
    // Before the daemon has sent any screen, no scope may offer the action.
    for (const ipc::ActionScope& scope : {terminal, ipc::ActionScope(Diagnostics()),
                                          ipc::ActionScope(Privacy()), ipc::ActionScope(Settings())}) {
        EXPECT_FALSE(model.has_action(scope, stop));
    }
    model.snapshot.features[ui_core::FeaturePage::Terminal] = in_row;
    EXPECT_TRUE(model.has_action(terminal, stop));
    EXPECT_FALSE(model.has_action(terminal, other));
    // An action on one screen must not count for another.
    EXPECT_FALSE(model.has_action(Settings(), stop));
    model.snapshot.settings = in_section;
    EXPECT_TRUE(model.has_action(Settings(), stop));
    EXPECT_FALSE(model.has_action(Diagnostics(), stop));
    // Here the action belongs to a notice instead of a section or row.
    model.snapshot.privacy = {{"Dizüstü kabuğu kullanıyor.", stop}};
    EXPECT_TRUE(model.has_action(Privacy(), stop));
}

}  // namespace
}  // namespace pelisto::desktop
