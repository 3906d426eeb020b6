/*
 * Checks the dispatch rules on a Household, whose accept returns the effect of an intent and whose
 * refuse returns the error text. State carries over from one accept to the next, so the order of
 * calls within a test matters. Between calls the tests change the host data, the fleet or the
 * clock directly to bring about the situation they need. They go from effects and refusals through
 * pages, selections and preferences to the map with its drags, confirmations and undo.
 */
#include "ui-core/household_testing.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

using model::SyncFeatureModule;
using std::chrono::milliseconds;

// The text that the common refusal carries; validation errors have texts of their own and are
// compared in full.
constexpr auto kUnavailable = "The requested control is unavailable";

TEST(Dispatch, HandsOnWhatIsDoneElsewhere) {
    Household home;
    // This request may be remembered, in contrast to "7", so the cases below cover both outcomes
    // of the remember flag.
    home.host.pending_consents.push_back({.id = "8", .peer = home.laptop, .can_remember = true});
    const std::vector<std::pair<Intent, Effect>> cases{
        {intent::RenameDevice{home.phone, "Cep"}, effect::RenameDevice{home.phone, "Cep"}},
        {intent::RenameAccessory{home.mouse, {}}, effect::RenameAccessory{home.mouse, {}}},
        {intent::RevokeDevice{home.phone}, effect::RevokeDevice{home.phone}},
        {intent::DeleteAccessory{home.mouse}, effect::DeleteAccessory{home.mouse}},
        {intent::Activate{home.laptop, DeviceAction::OpenTerminal},
         effect::Activate{home.laptop, DeviceAction::OpenTerminal}},
        {intent::Activate{home.laptop, DeviceAction::EdgeSwitch},
         effect::Activate{home.laptop, DeviceAction::EdgeSwitch}},
        {intent::StartSetupStep{SetupStep::Bluetooth}, effect::StartSetupStep{SetupStep::Bluetooth}},
        {intent::SetPeerTrust{home.laptop, true}, effect::SetPeerTrust{home.laptop, true}},
        {intent::AnswerConsent{"7", true, true}, effect::AnswerConsent{"7", true, false}},  // can't remember
        {intent::AnswerConsent{"8", false, true}, effect::AnswerConsent{"8", false, true}},
        {intent::SetEdgeCrossing{false}, effect::SetEdgeCrossing{false}},
    };
    const UiState before = home.state;
    // The index of the intent in its variant tells which case failed.
    for (const auto& [asked, effect] : cases) EXPECT_EQ(home.accept(asked), effect) << asked.index();
    // One comparison is enough for all cases: none of them may touch the state, as the work is
    // done by whoever takes the effect.
    EXPECT_EQ(home.state, before);
}

TEST(Dispatch, RefusesWhatIsNotOnOffer) {
    Household home;
    // One unit beyond the online window, the nearest value outside it.
    home.fleet.devices[2].fields.last_seen_at = home.now - model::kOnlineWindow - Duration(1);
    // A refusal leaves the state alone, so the entries do not influence each other. MoveDrag and
    // Drop fail because no drag is running, and UndoArrangement because nothing has been changed
    // yet.
    for (const Intent& asked : std::initializer_list<Intent>{
             intent::OpenPage{page::Feature{FeaturePage::Edges}},
             intent::ShowDetail{home.stranger},
             intent::ShowDetail{home.own_battery},
             intent::FocusNode{model::accessory_id(8)},
             intent::SetCapability{home.stranger, kTerminal, false},
             intent::Activate{home.stranger, DeviceAction::OpenTerminal},
             intent::Activate{home.phone, DeviceAction::OpenTerminal},  // lacks the capability
             intent::Activate{home.desk, DeviceAction::OpenTerminal},   // not toward oneself
             intent::SetupPrevious{},
             intent::StartSetupStep{SetupStep::Location},
             intent::SetPeerTrust{home.desk, true},
             intent::SetPeerTrust{home.phone, true},
             intent::SetPeerTrust{home.watch, true},
             intent::AnswerConsent{"8", true, false},
             intent::StartDrag{home.watch},
             intent::StartDrag{home.stranger},
             intent::MoveDrag{1, 1},
             intent::Drop{1, 1},
             intent::Nudge{home.watch, model::ScreenEdge::Left},
             intent::Unplace{home.phone},
             intent::UndoArrangement{},
         }) {
        EXPECT_EQ(home.refuse(asked), kUnavailable) << asked.index();
    }
    // The next three are turned down for a reason of their own and have to say so.
    EXPECT_EQ(home.refuse(intent::RenameAccessory{home.own_battery, "x"}),
              "Invalid fleet or capability: invalid SELF sources use the device name");
    EXPECT_EQ(home.refuse(intent::DeleteAccessory{home.own_battery}),
              "Invalid fleet or capability: invalid SELF sources cannot be removed as accessories");
    // Even switching off is an error where the device does not support the capability.
    EXPECT_EQ(home.refuse(intent::SetCapability{home.phone, kTerminal, false}),
              "Invalid fleet or capability: invalid unsupported capability");

    // The same activation is accepted in the first test, so the missing module alone makes the
    // difference here.
    home.state.preferences.modules.erase(SyncFeatureModule::Terminal);
    EXPECT_EQ(home.refuse(intent::Activate{home.laptop, DeviceAction::OpenTerminal}), kUnavailable);
    // Emptied, not set to false: without a value there is no setting to change.
    home.host.edge_enabled.reset();
    EXPECT_EQ(home.refuse(intent::SetEdgeCrossing{true}), kUnavailable);
}

TEST(Dispatch, OffersNoFeaturesInTheBatteryRelease) {
    Household home(ReleaseProfile::BatteryV1);
    for (const Intent& asked : std::initializer_list<Intent>{
             intent::OpenPage{page::Requests()},
             intent::OpenPage{page::Feature{FeaturePage::Terminal}},
             intent::SetModule{SyncFeatureModule::Camera, false},
             intent::ApplyPreset{model::SyncModulePreset::Minimal},
             intent::SetCapability{home.laptop, kTerminal, false},
             intent::Activate{home.laptop, DeviceAction::OpenTerminal},
             intent::AnswerConsent{"7", true, false},
         }) {
        EXPECT_EQ(home.refuse(asked), kUnavailable) << asked.index();
    }
    // Reporting the battery remains switchable under this profile, although the terminal
    // capability of the same laptop is refused above.
    EXPECT_EQ(home.accept(intent::SetCapability{home.laptop, model::kBatteryReport, false}),
              Effect(effect::CapabilityPreferenceChanged{home.laptop, model::kBatteryReport, false}));
    // Details and dragging have to work in this profile too.
    home.accept(intent::ShowDetail{home.mouse});
    home.accept(intent::StartDrag{home.phone});
}

TEST(Dispatch, GoesFromPageToPage) {
    Household home;
    const Page camera = page::Feature{FeaturePage::Camera};
    const Page terminal = page::Feature{FeaturePage::Terminal};
    // Compares the current page and the way back together, since most steps below are about the
    // second.
    const auto expect_pages = [&](const Page& page, const Page& back) {
        EXPECT_EQ(home.state.page, page);
        EXPECT_EQ(home.state.back_page, back);
    };

    home.accept(intent::OpenPage{page::Settings()});
    home.accept(intent::OpenPage{camera});
    // Opening the page a second time must not replace the settings as the way back.
    home.accept(intent::OpenPage{camera});
    expect_pages(camera, page::Settings());
    // From one feature to another the way back is home, not the earlier feature.
    home.accept(intent::OpenPage{terminal});
    expect_pages(terminal, page::Home());

    home.accept(intent::OpenPage{page::Settings()});
    home.accept(intent::OpenPage{terminal});
    // Opened two pages away from home, to show that the details outlast both steps back and close
    // only with the third, which is asked on the home page.
    home.accept(intent::ShowDetail{home.laptop});
    home.accept(intent::Back{});
    expect_pages(page::Settings(), page::Home());
    home.accept(intent::Back{});
    EXPECT_NE(home.state.detail_node, std::nullopt);
    home.accept(intent::Back{});
    expect_pages(page::Home(), page::Home());
    EXPECT_EQ(home.state.detail_node, std::nullopt);

    // The page that a person is on can go away under them.
    home.accept(intent::OpenPage{page::Settings()});
    home.accept(intent::OpenPage{camera});
    // The way back was the settings, yet both have to be home afterwards, because a vanished page
    // resets the two together.
    home.accept(intent::SetModule{SyncFeatureModule::Camera, false});
    expect_pages(page::Home(), page::Home());

    // With the edges page on offer, the activation that gave an effect in the first test opens
    // that page instead.
    home.host.pages.insert(FeaturePage::Edges);
    EXPECT_EQ(home.accept(intent::Activate{home.laptop, DeviceAction::EdgeSwitch}), std::nullopt);
    expect_pages(page::Feature{FeaturePage::Edges}, page::Home());
}

TEST(Dispatch, SelectsForDetailsAndOnTheMapApart) {
    Household home;
    // Two different nodes, so that a mix-up of the two selections would show. Each is then cleared
    // while the other is watched or already gone.
    home.accept(intent::ShowDetail{home.mouse});
    home.accept(intent::FocusNode{home.phone});
    EXPECT_EQ(home.state.detail_node, model::GraphNodeId(home.mouse));
    home.accept(intent::CloseDetail{});
    EXPECT_EQ(home.state.detail_node, std::nullopt);
    EXPECT_EQ(home.state.focus_node, model::GraphNodeId(home.phone));
    home.accept(intent::ClearFocus{});
    EXPECT_EQ(home.state.focus_node, std::nullopt);
}

TEST(Dispatch, ChangesPreferences) {
    Household home;
    // A reference into the state, so every check below sees the preferences as the last accept
    // left them.
    const Preferences& chosen = home.state.preferences;
    // The guide has Bluetooth before Location: one step forward and one back ends at Bluetooth,
    // and from Location there is no next step.
    home.accept(intent::SetupNext{});
    home.accept(intent::SetupPrevious{});
    EXPECT_EQ(chosen.setup_cursor, SetupStep::Bluetooth);
    home.accept(intent::SetupNext{});
    EXPECT_EQ(chosen.setup_cursor, SetupStep::Location);
    EXPECT_EQ(home.refuse(intent::SetupNext{}), kUnavailable);

    home.accept(intent::ApplyPreset{model::SyncModulePreset::Daily});
    // The terminal module is gone, as a preset replaces the set and does not add to it.
    EXPECT_EQ(chosen.modules,
              (model::ModuleSet{SyncFeatureModule::ScreenControl, SyncFeatureModule::EverydaySharing,
                                SyncFeatureModule::Communication}));
    // The preset still needs this step, so the cursor stays; without everyday sharing it is
    // cleared below.
    EXPECT_EQ(chosen.setup_cursor, SetupStep::Location);
    home.accept(intent::SetModule{SyncFeatureModule::EverydaySharing, false});  // which needs the location
    EXPECT_EQ(chosen.setup_cursor, std::nullopt);
    home.accept(intent::SetModule{SyncFeatureModule::Terminal, true});
    EXPECT_TRUE(chosen.modules.contains(SyncFeatureModule::Terminal));

    const intent::SetCapability off{home.laptop, kTerminal, false};
    EXPECT_EQ(home.accept(off), Effect(effect::CapabilityPreferenceChanged{home.laptop, kTerminal, false}));
    EXPECT_FALSE(chosen.toggles.is_enabled(home.laptop, kTerminal));
    // The capability is already off, so the repeated request is accepted but there is nothing to
    // hand on.
    EXPECT_EQ(home.accept(off), std::nullopt);
}

// Gives an empty list both for no effect and for an effect of another kind, so either one fails a
// comparison with expected operations.
std::vector<model::ArrangementOp> changes(const std::optional<Effect>& effect) {
    const auto* change = effect ? std::get_if<effect::ChangeArrangement>(&*effect) : nullptr;
    return change ? change->ops : std::vector<model::ArrangementOp>();
}

TEST(Dispatch, DragsDevicesAcrossTheMap) {
    Household home;
    // One pixel right of and below the cell's start, so the point lies inside the cell and not on
    // its border.
    const auto corner_of = [&](const ViewState& view, const model::Cell& cell) {
        return Point{view.manager.grid->column_x(cell.x) + 1, view.manager.grid->row_y(cell.y) + 1};
    };
    home.accept(intent::StartDrag{home.phone});
    home.accept(intent::MoveDrag{0, 0});
    // Taken during the drag, because Drop also lays out the map before it ends the drag, and the
    // coordinates have to match.
    const ViewState view = home.view();
    ASSERT_TRUE(view.manager.drag);
    const Point beside = corner_of(view, {2, 0});
    const auto placed = home.accept(intent::Drop{beside.x, beside.y});
    EXPECT_THAT(changes(placed), testing::ElementsAre(model::Place{home.phone, {2, 0}}));
    EXPECT_EQ(home.state.drag, std::nullopt);

    // A drop that changes nothing ends the drag too.
    home.accept(intent::StartDrag{home.phone});
    // Far outside the map: the drop is accepted without an effect, and the state has to be kept so
    // that the drag ends.
    EXPECT_EQ(home.accept(intent::Drop{-100, -100}), std::nullopt);
    EXPECT_EQ(home.state.drag, std::nullopt);

    // The desktop application tells the measures of the map that it has drawn.
    home.host.graph_width_px = 500;
    // The point is measured on a map 500 wide, then the host is set to 2000. PlaceAt brings its
    // own 500 and so must still find cell 1, 0.
    const Point drawn = corner_of(home.view(), {1, 0});
    home.host.graph_width_px = 2000;
    intent::PlaceAt place{home.phone, drawn.x, drawn.y, 500, 56, 16};
    EXPECT_THAT(changes(home.accept(place)), testing::ElementsAre(model::Place{home.phone, {1, 0}}));

    const auto refuses = [&](std::uint32_t width, std::uint32_t node, std::uint32_t gap) {
        return home.refuse(intent::PlaceAt{home.phone, 0, 0, width, node, gap}) == kUnavailable;
    };
    // The smallest and the largest value of each measure are let through together; the lines below
    // go one past each limit. The gap has no lower case, since 0 is the least an unsigned number
    // can be.
    EXPECT_FALSE(refuses(1, 24, 0) || refuses(8192, 128, 64));
    EXPECT_TRUE(refuses(0, 56, 16) && refuses(8193, 56, 16));
    EXPECT_TRUE(refuses(500, 23, 16) && refuses(500, 129, 16) && refuses(500, 56, 65));
}

TEST(Dispatch, AsksBeforeARunningEdgeCrossingEnds) {
    Household home;
    home.fleet.arrangement.tiles[home.phone] = {0, 1};
    // The running crossing is at the right edge, toward the laptop, so taking away either the
    // laptop or the desktop would end it.
    home.host.edge_runtime = {{model::ScreenEdge::Right, edge_runtime::Active()}};

    EXPECT_EQ(home.accept(intent::Unplace{home.laptop}), std::nullopt);
    EXPECT_EQ(home.view().manager.confirm->text_tr, "Dizüstü cihazına kenar geçişi kapanacak");
    // A question about the laptop is open, but it does not count for another device: this first
    // request for the desktop only asks again.
    EXPECT_EQ(home.accept(intent::Unplace{home.desk}), std::nullopt);
    EXPECT_EQ(home.state.pending_confirm, home.desk);
    // The second request for the same device goes through and clears the question.
    EXPECT_THAT(changes(home.accept(intent::Unplace{home.desk})),
                testing::ElementsAre(model::Unplace{home.desk}));
    EXPECT_EQ(home.state.pending_confirm, std::nullopt);

    // So does dropping it beside the map.
    home.accept(intent::StartDrag{home.laptop});
    EXPECT_EQ(home.accept(intent::Drop{-100, -100}), std::nullopt);
    // The drop gives no effect, but unlike an empty drop it leaves a question behind, which
    // CancelDrag takes back even though the drag is already over.
    EXPECT_EQ(home.state.pending_confirm, home.laptop);
    home.accept(intent::CancelDrag{});
    EXPECT_EQ(home.state.pending_confirm, std::nullopt);
    // No crossing runs toward the phone, so it is removed at the first request.
    EXPECT_FALSE(changes(home.accept(intent::Unplace{home.phone})).empty());
}

TEST(Dispatch, UndoesAChangeForFiveSeconds) {
    Household home;
    const auto moved = home.accept(intent::Nudge{home.desk, model::ScreenEdge::Right});
    EXPECT_THAT(changes(moved), testing::ElementsAre(model::Place{home.desk, {1, 0}}));

    const Timestamp changed = home.now;
    // The nearest refused values on both sides: a clock set back by the full five seconds, and one
    // millisecond past the last accepted moment.
    for (const milliseconds late : {milliseconds(-5000), milliseconds(5001)}) {
        home.now = changed + late;
        EXPECT_EQ(home.refuse(intent::UndoArrangement{}), kUnavailable);
    }
    home.now = changed + milliseconds(5000);
    // The nudge took the laptop's cell, so the undo has to restore both devices. It lifts both off
    // first, so that neither returns to a cell that is still taken.
    EXPECT_THAT(changes(home.accept(intent::UndoArrangement{})),
                testing::ElementsAre(model::Unplace{home.desk}, model::Unplace{home.laptop},
                                     model::Place{home.desk, {0, 0}}, model::Place{home.laptop, {1, 0}}));
    // The clock has not moved since, so this refusal shows that an undo can be taken only once.
    EXPECT_EQ(home.refuse(intent::UndoArrangement{}), kUnavailable);
}

TEST(Dispatch, LeavesTheMapAloneWhileItCannotBeStored) {
    Household home;
    // Sets the sync state and checks that the drawn map and the rules agree on it. An empty text
    // from refuse means that the intent was accepted.
    const auto editable = [&](const ArrangementSyncState& state) {
        home.fleet.arrangement_state = state;
        const bool drawn = home.view().manager.editable;
        EXPECT_EQ(home.refuse(intent::Nudge{home.desk, model::ScreenEdge::Top}).empty(), drawn);
        EXPECT_EQ(home.refuse(intent::Unplace{home.desk}).empty(), drawn);
        return drawn;
    };
    EXPECT_TRUE(editable(arrangement_sync::Conflict()));
    // The limit lies between 15 and 16, for pending and offline alike.
    EXPECT_TRUE(editable(arrangement_sync::Pending{15}));
    EXPECT_FALSE(editable(arrangement_sync::Pending{16}));
    EXPECT_TRUE(editable(arrangement_sync::Offline{15}));
    EXPECT_FALSE(editable(arrangement_sync::Offline{16}));
    EXPECT_FALSE(editable(arrangement_sync::ReadOnly()));
    // A read-only arrangement blocks changes even when the sync state alone would allow them.
    home.fleet.arrangement.read_only = true;
    EXPECT_FALSE(editable(arrangement_sync::Synced()));
}

}  // namespace
}  // namespace pelisto::ui_core
