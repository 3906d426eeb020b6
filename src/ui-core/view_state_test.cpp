/*
 * Checks the view as a whole against a Household, which holds a fleet, a host and a state. Each
 * test starts from a fresh one, changes what it is about and calls home.view() again, since a view
 * does not follow later changes. The first two tests cover the Full release and BatteryV1; the
 * others look at single rules, often right at their limits.
 */
#include "ui-core/view_state.h"

#include "base/json.h"
#include "ui-core/household_testing.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

using std::chrono::milliseconds;

std::vector<std::string> names(const auto& views) {
    std::vector<std::string> names;
    names.reserve(views.size());
    for (const auto& view : views) names.push_back(view.name);
    return names;
}

TEST(ViewState, HoldsTheWholeScreenOfTheFullRelease) {
    Household home;
    home.state.page = page::Feature{FeaturePage::Terminal};
    home.state.detail_node = home.laptop;
    home.state.focus_node = home.mouse;
    const ViewState view = home.view();

    EXPECT_EQ(view.page, home.state.page);
    EXPECT_EQ(names(view.devices), (std::vector<std::string>{"Masa", "Dizüstü", "Telefon", "Saat"}));
    EXPECT_EQ(names(view.accessories), std::vector<std::string>{"Fare"});
    ASSERT_TRUE(view.detail);
    EXPECT_EQ(std::get<DeviceView>(view.detail->identity).id, home.laptop);
    EXPECT_EQ(view.detail->modules.size(), 2);
    EXPECT_TRUE(view.detail->tree.categories.contains(model::CapabilityCategory::ScreenAndInput));
    EXPECT_EQ(view.consent_banner, home.host.pending_consents);
    EXPECT_EQ(view.setup->steps.size(), 2);
    EXPECT_EQ(view.setup_banner_pending, 2);
    EXPECT_EQ(view.settings.size(), 9);
    EXPECT_EQ(view.settings[6].pages.size(), 1);
    EXPECT_EQ(view.profiles.size(), 4);
    EXPECT_TRUE(view.coming_soon.empty());
    EXPECT_EQ(view.widget.selected->display_name, "Fare");

    EXPECT_EQ(view.manager.mode, MapMode::Placed);
    EXPECT_EQ(view.manager.selected, model::GraphNodeId(home.mouse));
    EXPECT_EQ(view.manager.nodes.size(), 5);
    EXPECT_TRUE(view.manager.editable);
    EXPECT_EQ(view.manager.sync_tr, "Eşitlendi");
    EXPECT_EQ(view.manager.banner_tr, std::nullopt);
    ASSERT_EQ(view.manager.sides.size(), 1);
    EXPECT_EQ(view.edge_crossing.rows[1].peer, home.laptop);
    EXPECT_TRUE(view.edge_crossing.edge_switch.enabled);

    const auto tree = json::write_tree(view);
    ASSERT_TRUE(tree) << tree.error().text();
    const auto& members = *tree->as<json::Value::Object>();
    // One member for each field of ViewState::json_table, so a new field changes this count. The
    // tree does not keep the order of the table, which begins with page and ends with
    // edge_crossing.
    EXPECT_EQ(members.size(), 15);
    EXPECT_EQ(members.front().key, "accessories");
    EXPECT_EQ(members.back().key, "widget");
}

TEST(ViewState, HoldsNoFeatureOfTheBatteryRelease) {
    Household home(ReleaseProfile::BatteryV1);
    home.state.page = page::Requests();
    home.state.detail_node = home.laptop;
    home.state.focus_node = home.mouse;
    // Without tiles the map is drawn as a Topology, the mode in which the invitation is given.
    home.fleet.arrangement.tiles.clear();
    const ViewState view = home.view();

    EXPECT_EQ(view.page, Page(page::Home()));
    EXPECT_EQ(view.devices.size(), 4);
    ASSERT_TRUE(view.detail);
    EXPECT_TRUE(view.detail->modules.empty());
    EXPECT_TRUE(view.detail->add_modules.empty());
    EXPECT_EQ(view.detail->coming_soon.size(), 27);
    // Categories whose entries the release does not allow are gone altogether, not left empty.
    ASSERT_EQ(view.detail->tree.categories.size(), 1);
    EXPECT_EQ(view.detail->tree.categories.begin()->first, model::CapabilityCategory::Battery);
    EXPECT_TRUE(view.consent_banner.empty());
    EXPECT_EQ(view.setup_banner_pending, 1);
    EXPECT_TRUE(view.settings.empty());
    EXPECT_TRUE(view.profiles.empty());
    EXPECT_EQ(view.coming_soon.size(), 27);
    EXPECT_EQ(view.manager.mode, MapMode::Topology);
    EXPECT_EQ(view.manager.banner_tr, "Cihazlarını sürükleyerek masandaki gibi diz.");
    // The mouse is selected, so this is the list for its icon and not the 27 of the release.
    ASSERT_EQ(view.manager.coming_soon.size(), 1);
    EXPECT_EQ(view.manager.coming_soon[0].title, "Kulaklık kaynak anahtarlama");
}

// A person may have selected what has left the fleet since.
TEST(ViewState, LeavesOutWhatIsGone) {
    Household home;
    // The fleet knows own_battery as the source of an alert, which ShowsAlertsUntilTheyAreOver
    // relies on, and yet it is neither opened nor selected.
    for (const model::GraphNodeId& gone :
         {model::GraphNodeId(home.stranger), model::GraphNodeId(home.own_battery),
          model::GraphNodeId(model::accessory_id(8))}) {
        home.state.detail_node = gone;
        home.state.focus_node = gone;
        const ViewState view = home.view();
        EXPECT_EQ(view.detail, std::nullopt);
        EXPECT_EQ(view.manager.selected, std::nullopt);
    }
    // The only step counts as done, so the count is empty and not 0, although setup itself is
    // still there. Once the host has no setup, that is empty too.
    home.host.setup = {{SetupStep::Bluetooth, true}};
    EXPECT_EQ(home.view().setup_banner_pending, std::nullopt);
    home.host.setup.reset();
    EXPECT_EQ(home.view().setup, std::nullopt);
}

// The last sign of life reaches the fleet late; a link is seen at once.
TEST(ViewState, ShowsLinkedDevicesAsReachable) {
    Household home;
    // One tick beyond kOnlineWindow, so by its last sign of life alone the laptop is offline.
    home.fleet.devices[1].fields.last_seen_at = home.now - model::kOnlineWindow - Duration(1);
    const auto shown = [&] {
        const ViewState view = home.view();
        EXPECT_EQ(view.manager.nodes[1].id, model::GraphNodeId(home.laptop));
        return std::pair(view.manager.nodes[1].offline, view.manager.sides.at(0).status);
    };
    EXPECT_EQ(shown(), std::pair(true, SideStatus::Offline));
    // The link alone makes the node reachable, as last_seen_at is as old as before; the side gets
    // only as far as Connecting.
    home.host.hello_capabilities[home.laptop] = {"input.inject.v1", "input.edge.v1"};
    EXPECT_EQ(shown(), std::pair(false, SideStatus::Connecting));
}

TEST(ViewState, FitsTheWindow) {
    struct Case {
        std::uint32_t width;
        std::uint32_t height;
        FleetLayout layout;
    };
    Household home;
    // The limits are met from both sides: 599 and 600, 1199 and 1200 in width, 480 and 479 in
    // height. The last case shows that a low window is a List however wide.
    for (const Case& window : {
             Case{599, 900, FleetLayout::List},
             Case{600, 480, FleetLayout::TwoPane},
             Case{1199, 480, FleetLayout::TwoPane},
             Case{1200, 480, FleetLayout::Grid},
             Case{1600, 479, FleetLayout::List},
         }) {
        home.host.width_dp = window.width;
        home.host.height_dp = window.height;
        EXPECT_EQ(home.view().layout, window.layout) << window.width << " x " << window.height;
    }
}

TEST(ViewState, TellsOfChangesOfTheMapForAMoment) {
    Household home;
    // Adds a mark to the text when undo is offered, so that one comparison covers both; no notice
    // gives an empty string.
    const auto notice = [&] {
        const auto notice = home.view().manager.notice;
        return notice ? notice->text_tr + (notice->undo ? " (undo)" : "") : "";
    };
    EXPECT_EQ(notice(), "");

    home.fleet.arrangement_updated_at = home.now - milliseconds(4999);
    home.fleet.arrangement_updated_by = home.laptop;
    EXPECT_EQ(notice(), "Yerleşim Dizüstü cihazında değiştirildi");
    // No device of the household has this id, so the sentence does without a name.
    home.fleet.arrangement_updated_by = model::device_id(8);
    EXPECT_EQ(notice(), "Yerleşim başka bir cihazında değiştirildi");
    // The desk shows the interface, so its own change is no news from elsewhere, yet last_change
    // still names it.
    home.fleet.arrangement_updated_by = home.desk;
    EXPECT_EQ(notice(), "");
    EXPECT_EQ(home.view().manager.last_change->by_name, "Masa");

    // Lies ahead of now, as when a clock is behind; 4999 ms counts in this direction as well.
    home.state.last_change = {{}, home.now + milliseconds(4999)};
    EXPECT_EQ(notice(), "Harita kaydedildi · Geri al (undo)");
    home.fleet.arrangement_state = arrangement_sync::Pending{1};
    EXPECT_EQ(notice(), "Yerleşim kaydediliyor · Geri al (undo)");
    home.fleet.arrangement_state = arrangement_sync::Offline{1};
    EXPECT_EQ(notice(), "Yerleşim sıraya alındı · Geri al (undo)");
    // Exactly at the limit the notice is gone, and none from elsewhere steps in, since the fleet
    // still credits the desk.
    home.state.last_change->at = home.now - milliseconds(5000);
    EXPECT_EQ(notice(), "");
    home.fleet.arrangement_state = arrangement_sync::Conflict();
    EXPECT_EQ(notice(), "Harita başka bir cihazda değişti");
}

TEST(ViewState, ShowsAlertsUntilTheyAreOver) {
    Household home;
    const model::BatteryAlert alert{.source_id = home.own_battery,
                                    .kind = model::AlertKind::Critical,
                                    .raised_at = home.now,
                                    .expire_at = home.now + Duration(1)};
    // Starts from a fresh copy of the alert each time, so that one change does not carry over into
    // the next.
    const auto shown = [&](auto change) {
        home.fleet.alerts = {alert};
        change(home.fleet.alerts[0]);
        return home.view().alerts.size();
    };
    EXPECT_EQ(shown([](auto&) {}), 1);
    EXPECT_EQ(shown([&](auto& over) { over.expire_at = home.now; }), 0);
    EXPECT_EQ(shown([&](auto& over) { over.dismissed_at = home.now; }), 0);
    EXPECT_EQ(shown([&](auto& over) { over.cleared_at = home.now; }), 0);
    EXPECT_EQ(shown([&](auto& over) { over.source_id = model::accessory_id(8); }), 0);

    // 0.5 is exact both as float and as double, so the comparison below holds; 0.16F would differ
    // from 0.16 once widened.
    const auto written = json::write_tree(AlertView{alert, {.tint_alpha = 0.5F}});
    ASSERT_TRUE(written) << written.error().text();
    EXPECT_EQ(*written->find("kind"), json::Value("CRITICAL"));
    EXPECT_EQ(*written->find("tone")->find("tint_alpha"), json::Value(0.5));
}

TEST(ViewState, InvitesToArrangeWhatCanBeArranged) {
    Household home;
    home.fleet.arrangement.tiles.clear();
    EXPECT_EQ(home.view().manager.banner_tr, "Cihazlarını masandaki gibi diz, imleç kenarlardan geçsin.");
    // Takes out the laptop and the phone, at 1 and 2. Of the two left the watch does not count,
    // and one device is not enough for the invitation.
    home.fleet.devices.erase(home.fleet.devices.begin() + 1, home.fleet.devices.begin() + 3);
    EXPECT_EQ(names(home.view().devices), (std::vector<std::string>{"Masa", "Saat"}));
    EXPECT_EQ(home.view().manager.banner_tr, std::nullopt);
}

TEST(ViewState, ShowsWhereThePointerIs) {
    Household home;
    home.host.cursor_on = home.laptop;
    EXPECT_EQ(home.view().manager.cursor->device_name, "Dizüstü");
    // The desk is the local device, whose own pointer gets no badge.
    home.host.cursor_on = home.desk;
    EXPECT_EQ(home.view().manager.cursor, std::nullopt);
}

}  // namespace
}  // namespace pelisto::ui_core
