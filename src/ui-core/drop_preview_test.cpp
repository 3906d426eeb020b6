/*
 * Checks preview_drop by pointing at pixels of maps that are built from a small desk of devices.
 * map_of and desk.inputs() read the same desk, so a test changes the desk first and then hovers,
 * which keeps the map and the arrangement in step. The cases cover drops on cells and off the map,
 * the judging of the touching sides, refusals, points beside a map without spare cells, and the
 * first drop onto a map where nothing is placed.
 */
#include "ui-core/drop_preview.h"

#include "ui-core/desk_testing.h"
#include "ui-core/device_map.h"

#include <optional>
#include <string_view>
#include <vector>

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

using model::Cell;
using model::DeviceId;
using model::Place;
using model::Unplace;

// Devices are 60 wide and 20 apart. While dragging, cell (0, 0) is at 414,160 and (1, 0) at 526,160.
ManagerView map_of(const Desk& desk, bool dragging) {
    const auto graph = model::FleetGraph::build(desk.devices, {}, {}, {}, {});
    return ManagerView::map(*graph, nullptr,
                            {.available_px = 1000,
                             .node_px = 60,
                             .gap_px = 20,
                             .devices = index_devices(desk.devices),
                             .arrangement = desk.arrangement,
                             .dragging = dragging,
                             .editable = true});
}

// Builds a new map on each call, so changes made to the desk between two calls take effect.
DragPreview hover(const Desk& desk, const DeviceId& device, Point pointer) {
    return preview_drop(desk.inputs(), map_of(desk, true), device, pointer, DropReach::DrawnCells);
}

TEST(DropPreview, TellsWhereTheDeviceWouldStand) {
    const Desk desk;
    struct Case {
        DeviceId device;
        Point pointer;
        DropTarget target;
        std::optional<DeviceId> swap_with;
        ArrangementOps ops;
        std::string_view caption;
    };
    // Pointers aim well inside a node: 444,190 is 30 px into cell (0, 0), which starts at 414,160.
    // Masa stands there already, so the target is set without an edit. Dizüstü at x = -5 is off
    // the map and has no cell to leave, so its target stays Nothing, whereas Tablet at y = 2000
    // loses its place.
    for (const auto& [device, pointer, target, swap_with, ops, caption] : std::vector<Case>{
             {desk.masa, {444, 190}, drop_target::Cell{{0, 0}}, {}, {}, "Bırakınca: değişiklik yok"},
             {desk.masa,
              {556, 190},
              drop_target::Cell{{1, 0}},
              desk.tablet,
              {Place{desk.masa, {1, 0}}},
              "Bırakınca: Masa, Tablet cihazının sağında; imleç Tablet cihazının sağ kenarından Masa "
              "cihazına "
              "geçer"},
             {desk.dizustu,
              {444, 110},
              drop_target::Cell{{0, -1}},
              {},
              {Place{desk.dizustu, {0, -1}}},
              "Bırakınca: Dizüstü, Masa cihazının üstünde; imleç Masa cihazının üst kenarından Dizüstü "
              "cihazına "
              "geçer"},
             {desk.dizustu,
              {364, 110},
              drop_target::Cell{{-1, -1}},
              {},
              {Place{desk.dizustu, {-1, -1}}},
              "Bırakınca: Dizüstü bu hücrede; bitişik cihaz yok, kenar geçişi olmaz"},
             {desk.tablet,
              {444, 2000},
              drop_target::Unplace(),
              {},
              {Unplace{desk.tablet}},
              "Bırakınca: Tablet haritadan kaldırılır"},
             {desk.dizustu, {-5, 190}, drop_target::Nothing(), {}, {}, "Bırakınca: değişiklik yok"},
             {desk.saat, {364, 110}, drop_target::Nothing(), {}, {}, "Bu cihaz haritaya yerleştirilemez"},
         }) {
        const DragPreview preview = hover(desk, device, pointer);
        EXPECT_EQ(preview.caption_tr, caption);
        EXPECT_EQ(preview.target, target) << caption;
        EXPECT_EQ(preview.swap_with, swap_with) << caption;
        EXPECT_EQ(preview.ops, ops) << caption;
        // Holds because none of these edits is refused; a refused one would also end up with empty
        // ops.
        EXPECT_EQ(preview.valid, !ops.empty()) << caption;

        // Applies the expected edits separately, so the resulting arrangement is checked as well
        // as the edits. Where there are none, this demands that the arrangement is unchanged.
        model::DeviceArrangement after = desk.arrangement;
        for (const auto& op : ops) ASSERT_TRUE(after.apply(op));
        EXPECT_EQ(preview.arrangement, after) << caption;
    }
    // The corner of the map lies on no drawn cell, so Tablet would be taken off, and only a
    // removal fills confirm_tr.
    EXPECT_EQ(hover(desk, desk.tablet, {0, 0}).confirm_tr, "Tablet cihazına kenar geçişi kapanacak");
}

TEST(DropPreview, JudgesTheSidesThatWouldTouch) {
    Desk desk;
    // Leaves cell (1, 0) free between the two, so a device dropped there touches one on each side.
    desk.arrangement.tiles = {{desk.masa, {0, 0}}, {desk.tablet, {2, 0}}};
    // These sets count in place of the records. Masa can send the pointer but not receive it, as
    // it lacks input.inject.v1, and the empty set makes Tablet unable to do either.
    desk.capabilities[desk.masa] = {"input.capture.v1", "input.edge.v1"};
    desk.capabilities[desk.tablet] = {};

    // Between the two. What is known of the crossing on the right of Masa was about another neighbour.
    const DragPreview preview = hover(desk, desk.dizustu, {500, 190});
    EXPECT_EQ(preview.target, DropTarget(drop_target::Cell{{1, 0}}));
    EXPECT_EQ(
        preview.caption_tr,
        "Bırakınca: Dizüstü, Masa cihazının sağında; imleç Masa cihazının sağ kenarından Dizüstü cihazına "
        "geçer · Dizüstü, Tablet cihazının solunda; Sağ kenar → Tablet: desteklenmiyor");
    std::vector<SideStatus> statuses;
    statuses.reserve(preview.would_sides.size());
    for (const SideBadge& side : preview.would_sides) statuses.push_back(side.status);
    using enum SideStatus;
    // The left neighbour comes first: Dizüstü to Masa, Masa to Dizüstü, then Dizüstü to Tablet and
    // Tablet to Dizüstü. Only Masa to Dizüstü has a route, and it is Connecting because the known
    // runtime state belongs to another neighbour.
    EXPECT_EQ(statuses, (std::vector{Unsupported, Connecting, Unsupported, Unsupported}));
}

TEST(DropPreview, RefusesWhatTheArrangementCannotTake) {
    Desk desk;
    desk.arrangement.read_only = true;
    // The same drop swaps Masa and Tablet in the first test, so only the read-only flag stops it
    // here.
    EXPECT_EQ(hover(desk, desk.masa, {556, 190}).caption_tr,
              "Bu harita daha yeni bir sürümle düzenlendi; güncelleyin");

    desk.arrangement.read_only = false;
    // Fills rows 1 to 3 with ten devices each, from (0, 1) for i = 0 to (9, 3) for i = 29, so that
    // Dizüstü would be one too many.
    for (int i = 0; i < 30; ++i) {
        const DeviceId id = model::device_id(100 + i);
        desk.devices.push_back(Desk::device(id, "Ekran", model::FormFactor::Desktop));
        desk.arrangement.tiles[id] = {i % 10, 1 + i / 10};
    }
    // Built after the tiles were added. The larger grid moves the cells, so the pointer is derived
    // from this map instead of fixed pixels.
    const ManagerView map = map_of(desk, true);
    // Row -1 is the spare row above the arrangement, and 10 px in from its corner is inside the
    // cell.
    const Point above{map.grid->column_x(0) + 10, map.grid->row_y(-1) + 10};
    const DragPreview full = preview_drop(desk.inputs(), map, desk.dizustu, above, DropReach::DrawnCells);
    EXPECT_EQ(full.caption_tr, "Harita dolu");
    EXPECT_FALSE(full.valid);
    // aim did find an edit here; the refusal keeps it out of the preview.
    EXPECT_EQ(full.ops, ArrangementOps());
}

TEST(DropPreview, TakesPointsBesideAMapWithoutSpareCells) {
    const Desk desk;
    const ManagerView map = map_of(desk, false);
    const auto drop = [&](std::int64_t x) {
        const Point pointer{x, map.grid->row_y(0) + 10};
        return preview_drop(desk.inputs(), map, desk.masa, pointer, DropReach::OneBeyond).ops;
    };
    const std::int64_t right = map.grid->area_px.right;
    // The last pixel that still means the cell beyond Tablet, which stands on (1, 0). One pixel
    // further there is no cell, and Masa, being placed, is taken off.
    EXPECT_EQ(drop(right + 80), (ArrangementOps{Place{desk.masa, {2, 0}}}));
    EXPECT_EQ(drop(right + 81), (ArrangementOps{Unplace{desk.masa}}));
}

TEST(DropPreview, FirstDropPlacesTheNearestDeviceToo) {
    Desk desk;
    // With no tiles the map has no placed grid, which sends the drop through first_drop.
    desk.arrangement.tiles.clear();
    const ManagerView map =
        map_of(desk, true);  // a circle: Masa above, Tablet right, Saat below, Dizüstü left
    const Point masa = map.nodes[0].center();
    const Point hub = map.hub_center_px;
    const auto drop = [&](Point pointer) { return hover(desk, desk.dizustu, pointer).ops; };
    const auto beside = [&](const DeviceId& nearest, Cell cell) {
        return ArrangementOps{Place{nearest, {0, 0}}, Place{desk.dizustu, cell}};
    };
    EXPECT_EQ(drop({masa.x - 10, masa.y + 10}), beside(desk.masa, {-1, 0}));  // diagonal
    // One pixel more upwards than sideways turns the side from left to top.
    EXPECT_EQ(drop({masa.x - 10, masa.y - 11}), beside(desk.masa, {0, -1}));
    // The hub is equally far from both, so the smaller id decides for Masa. The pointer is
    // straight below Masa, hence cell (0, 1).
    EXPECT_EQ(drop(hub), beside(desk.masa, {0, 1}));  // as far from Tablet
    // One pixel to the right makes Tablet the nearest, with the pointer on its left.
    EXPECT_EQ(drop({hub.x + 1, hub.y}), beside(desk.tablet, {-1, 0}));
    EXPECT_EQ(drop({hub.x, map.height_px + 1}), ArrangementOps());

    // Leaves Dizüstü as the only device, so no neighbour can be found and it is placed alone.
    desk.devices = {desk.devices[3]};
    EXPECT_EQ(drop({0, 0}), (ArrangementOps{Place{desk.dizustu, {0, 0}}}));
}

}  // namespace
}  // namespace pelisto::ui_core
