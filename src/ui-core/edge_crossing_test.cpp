/*
 * Puts small changes on a prepared Desk and checks the SideBadge that comes out, either for one
 * chosen side through Pairs or for the whole map through EdgePlan. The first two tests feed lists
 * of changes to one helper that keeps a single desk going, so the order of a list is part of what
 * is tested. The third works from tile positions to sides, and the last pins the JSON form of
 * EdgeRuntime with its error texts.
 */
#include "ui-core/edge_crossing.h"

#include "base/json_testing.h"
#include "ui-core/desk_testing.h"

#include <functional>

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

using model::ScreenEdge;

// One step of a list: a change to the desk, then what the badge must say after it. A reason of
// nullopt demands that the badge has none; it does not skip the check.
struct Case {
    std::function<void(Desk&)> change;
    SideStatus status;
    std::optional<std::string> reason;
};

// Each case comes on top of those before it: what is wrong later in the list is told first.
void expect_in_turn(Desk desk, const model::DeviceId& owner, ScreenEdge edge, const model::DeviceId& peer,
                    const std::vector<Case>& cases) {
    // The desk was taken by value and is not reset between cases, so changes pile up here while
    // the caller's desk stays as it was for a second list.
    for (const auto& [change, status, reason] : cases) {
        change(desk);
        const SideBadge side = Pairs(desk.inputs()).badge(owner, edge, peer);
        EXPECT_EQ(side.status, status) << reason.value_or("");
        EXPECT_EQ(side.reason_tr, reason);
        // Ties the route to the status in every case: even a disabled or offline side still names
        // its route, and only an unsupported one has none.
        EXPECT_EQ(side.route.has_value(), status != SideStatus::Unsupported);
    }
}

TEST(EdgeCrossing, TellsTheMostBasicObstacle) {
    const Desk desk;
    const auto can = [](const model::DeviceId& device,
                        const std::set<std::string, std::less<>>& capabilities) {
        // Replaces the whole set rather than adding to it, so a device given one capability loses
        // the others. Captures by copy, as the arguments are gone by the time the change runs.
        return [=](Desk& changed) { changed.capabilities[device] = capabilities; };
    };
    const auto forget = [](std::size_t index) {
        return [=](Desk& changed) {
            // Revokes only the device at this index, but drops the capabilities of all devices.
            changed.devices[index].fields.revoked = true;
            changed.capabilities.clear();
        };
    };

    // Each later obstacle hides the earlier ones. At the fifth step, for instance, crossing is
    // still off, the tablet is still offline and still short of capabilities, yet the badge tells
    // of the owner's own lack.
    expect_in_turn(
        desk, desk.masa, ScreenEdge::Right, desk.tablet,
        {{[](Desk&) {}, SideStatus::Ready, std::nullopt},
         {[](Desk& changed) { changed.edges_enabled = false; }, SideStatus::Disabled,
          "Bu cihazda kenar geçişi kapalı"},
         {[](Desk& changed) { changed.online.clear(); }, SideStatus::Offline, "Tablet çevrimdışı"},
         {can(desk.tablet, {"input.inject.v1"}), SideStatus::Unsupported, "Tablet imleç alamaz"},
         {can(desk.masa, {"input.capture.v1"}), SideStatus::Unsupported, "Bu cihaz imleç gönderemez"},
         {forget(1), SideStatus::Unsupported, "Cihaz bilgisi henüz yok"}});

    // The same pair seen from the tablet. The runtime entry for the left edge does not make this
    // side busy: it stays Possible without a reason, as the owner is not the device whose runtime
    // the desk holds.
    expect_in_turn(desk, desk.tablet, ScreenEdge::Left, desk.masa,
                   {{[](Desk& changed) { changed.runtime[ScreenEdge::Left] = edge_runtime::Busy(); },
                     SideStatus::Possible, std::nullopt},
                    {can(desk.tablet, {}), SideStatus::Unsupported, "Tablet imleç gönderemez"},
                    {forget(1), SideStatus::Unsupported, "Cihaz bilgisi henüz yok"}});
}

TEST(EdgeCrossing, TellsHowARunningOneIsDoing) {
    // Overwrites the whole runtime map, so here the states do not add up as the changes in the
    // test above do.
    const auto runs = [](const EdgeRuntime& state) {
        return [=](Desk& changed) { changed.runtime = {{ScreenEdge::Right, state}}; };
    };
    const Desk desk;
    // The last case empties the map: an enabled side with no runtime entry reads as Connecting,
    // with the same words as the explicit state. The 42 of Waiting does not show in the reason.
    expect_in_turn(
        desk, desk.masa, ScreenEdge::Right, desk.tablet,
        {{runs(edge_runtime::Connecting()), SideStatus::Connecting, "Bağlanıyor"},
         {runs(edge_runtime::AwaitingPeer()), SideStatus::Connecting, "Tablet cihazının onayı bekleniyor"},
         {runs(edge_runtime::Refused()), SideStatus::Refused, "Tablet kenar geçişini reddetti"},
         {runs(edge_runtime::Stopped()), SideStatus::Refused, "Kenar geçişi durduruldu"},
         {runs(edge_runtime::Waiting{42}), SideStatus::Retrying, "Bağlantı koptu; yeniden denenecek"},
         {runs(edge_runtime::CompositorRefused()), SideStatus::CompositorRefused,
          "Masaüstü sağ kenarda imleci yakalayamıyor: ekranları o kenarda hizalayın"},
         {runs(edge_runtime::Busy()), SideStatus::Retrying, "Tablet meşgul; yeniden denenecek"},
         {[](Desk& changed) { changed.runtime.clear(); }, SideStatus::Connecting, "Bağlanıyor"}});
}

TEST(EdgeCrossing, PlansTheSidesWithNeighbours) {
    Desk desk;
    // The second coordinate grows downwards: the tablet at {0, 1} is below this device at {0, 0},
    // and {-1, 0} is to its left.
    desk.arrangement.tiles = {{desk.masa, {0, 0}},
                              {desk.tablet, {0, 1}},
                              {desk.dizustu, {-1, 0}},
                              {model::device_id(9), {1, 0}}};  // the fleet does not know it
    desk.devices[1].fields.custom_name = "Çizim";
    desk.devices[3].fields.revoked = true;  // keeps its cell, but has no name any more

    const EdgePlan plan = EdgePlan::from_inputs(desk.inputs());
    EXPECT_TRUE(plan.placed);
    EXPECT_EQ(plan.note, std::nullopt);
    // Four tiles give two sides, since the one to the right is unknown. Must stop the test on
    // failure, because the next check indexes the list.
    ASSERT_EQ(plan.sides.size(), 2);
    // Members not named here stay empty, so the comparison also demands that the revoked peer has
    // neither a peer_name nor a route.
    EXPECT_EQ(plan.sides[0], (SideBadge{.owner = desk.masa,
                                        .edge = ScreenEdge::Left,
                                        .peer = desk.dizustu,
                                        .status = SideStatus::Unsupported,
                                        .reason_tr = "Cihaz bilgisi henüz yok"}));
    EXPECT_EQ(plan.side(ScreenEdge::Bottom)->peer_name, "Çizim");
    // An unknown neighbour gives no side at all, unlike the revoked one, which keeps an
    // unsupported side.
    EXPECT_EQ(plan.side(ScreenEdge::Right), nullptr);
}

TEST(EdgeCrossing, StatesReadAndWrite) {
    // The first text is read, the second is what must be written back, or the error if reading
    // fails. The tag may come anywhere on reading but is written first.
    json::text<EdgeRuntime>(R"({"retry_at_ms":42,"state":"waiting"})",
                            R"({"state":"waiting","retry_at_ms":42})");
    // A field the state does not know is dropped without an error.
    json::text<EdgeRuntime>(R"({"state":"compositor_refused","note":1})",
                            R"({"state":"compositor_refused"})");
    json::text<EdgeRuntime>(R"({"state":"waiting"})", "missing field `retry_at_ms`");
    // State names are matched with their case.
    json::text<EdgeRuntime>(
        R"({"state":"Active"})",
        "unknown variant `Active`, expected one of `connecting`, `active`, `awaiting_peer`, "
        "`refused`, `stopped`, `waiting`, `compositor_refused`, `busy`");
}

}  // namespace
}  // namespace pelisto::ui_core
