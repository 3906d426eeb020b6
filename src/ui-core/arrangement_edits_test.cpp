#include "ui-core/arrangement_edits.h"

#include "ui-core/desk_testing.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

using model::Place;
using model::ScreenEdge;
using model::Unplace;

TEST(ArrangementEdits, NudgesAPlacedDeviceWithinTheGrid) {
    Desk desk;
    EXPECT_EQ(nudge_ops(desk.inputs(), desk.masa, ScreenEdge::Right),
              (ArrangementOps{Place{desk.masa, {1, 0}}}));
    EXPECT_EQ(nudge_ops(desk.inputs(), desk.masa, ScreenEdge::Top),
              (ArrangementOps{Place{desk.masa, {0, -1}}}));
    desk.arrangement.tiles[desk.masa] = {31, 0};
    EXPECT_EQ(nudge_ops(desk.inputs(), desk.masa, ScreenEdge::Right), std::nullopt);
}

TEST(ArrangementEdits, NudgesAnUnplacedDeviceToTheOthers) {
    Desk desk;
    const auto nudge = [&](const model::DeviceId& device, ScreenEdge toward) {
        return nudge_ops(desk.inputs(), device, toward);
    };
    EXPECT_EQ(nudge(desk.dizustu, ScreenEdge::Right), (ArrangementOps{Place{desk.dizustu, {2, 0}}}));
    desk.arrangement.tiles = {{desk.tablet, {0, 31}}};
    EXPECT_EQ(nudge(desk.dizustu, ScreenEdge::Bottom), std::nullopt);

    // Into an empty arrangement it takes a neighbour along: the local device, or else the first that is no
    // watch.
    desk.arrangement.tiles.clear();
    EXPECT_EQ(nudge(desk.dizustu, ScreenEdge::Left),
              (ArrangementOps{Place{desk.masa, {0, 0}}, Place{desk.dizustu, {-1, 0}}}));
    EXPECT_EQ(nudge(desk.masa, ScreenEdge::Left),
              (ArrangementOps{Place{desk.tablet, {0, 0}}, Place{desk.masa, {-1, 0}}}));
    desk.devices.erase(desk.devices.begin(), desk.devices.begin() + 2);
    EXPECT_EQ(nudge(desk.dizustu, ScreenEdge::Left), (ArrangementOps{Place{desk.dizustu, {0, 0}}}));
}

TEST(ArrangementEdits, AnEditCanBeUndone) {
    const Desk desk;
    const model::DeviceArrangement& before = desk.arrangement;
    const ArrangementOps swap{Place{desk.masa, {1, 0}}};
    EXPECT_EQ(inverse_ops(before, swap),
              (ArrangementOps{Unplace{desk.masa}, Unplace{desk.tablet}, Place{desk.masa, {0, 0}},
                              Place{desk.tablet, {1, 0}}}));

    for (const ArrangementOps& ops :
         {swap, ArrangementOps{Place{desk.dizustu, {0, 0}}}, ArrangementOps{Unplace{desk.tablet}},
          ArrangementOps{Place{desk.masa, {5, 5}}, Place{desk.tablet, {0, 0}}}}) {
        model::DeviceArrangement arrangement = before;
        for (const auto& op : ops) ASSERT_TRUE(arrangement.apply(op));
        const ArrangementOps undo = inverse_ops(before, ops).value();
        for (const auto& op : undo) ASSERT_TRUE(arrangement.apply(op));
        EXPECT_EQ(arrangement, before);
    }
    EXPECT_EQ(inverse_ops(before, ArrangementOps{Unplace{desk.masa}, Place{desk.masa, {32, 0}}}),
              std::nullopt);
}

TEST(ArrangementEdits, AsksBeforeARunningCrossingEnds) {
    Desk desk;
    EXPECT_EQ(unplace_confirmation(desk.inputs(), desk.tablet), "Tablet cihazına kenar geçişi kapanacak");
    EXPECT_EQ(unplace_confirmation(desk.inputs(), desk.masa), "Bu cihazın kenar geçişleri kapanacak");
    EXPECT_EQ(unplace_confirmation(desk.inputs(), desk.dizustu), std::nullopt);
    desk.runtime.clear();
    EXPECT_EQ(unplace_confirmation(desk.inputs(), desk.tablet), std::nullopt);
}

}  // namespace
}  // namespace pelisto::ui_core
