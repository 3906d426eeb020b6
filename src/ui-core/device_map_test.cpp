/*
 * Runs small fleets through ManagerView::map and compares the result with expected positions.
 * Scene builds the records, arrangement and graph for one map, and picture writes its layout as
 * one line of text, so that a table of cases can state each layout in full. Larger fleets are
 * checked by distances between nodes instead of fixed pixels. The remaining tests cover the cell
 * under a point, which nodes may be dragged and the written JSON.
 */
#include "ui-core/device_map.h"

#include "base/json_testing.h"
#include "model/battery.h"
#include "model/ids_testing.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

using model::Cell;
using model::device_id;
using enum model::FormFactor;

// Devices "1", "2" and so on; accessories "a", "b" and so on.
struct Scene {
    // Device numbers start at 1, so the first entry is device 1; cells and reporters refer to
    // these numbers.
    std::vector<model::FormFactor> devices;
    std::map<int, Cell> cells;
    std::vector<int> reporters;  // of the accessories
    std::vector<model::FleetLink> links;
    std::int64_t available_px = 0;
    bool dragging = false;

    ManagerView map() const {
        std::vector<model::DeviceRecord> records;
        for (const model::FormFactor form_factor : devices) {
            // Taken before the push, so numbers run from 1 here and from 0 for the accessories
            // below, where number 0 gives the name "a".
            const int number = static_cast<int>(records.size()) + 1;
            records.push_back(
                {device_id(number), {.name = std::to_string(number), .form_factor = form_factor}});
        }
        std::vector<model::BatterySource> accessories;
        for (const int reporter : reporters) {
            const auto number = static_cast<int>(accessories.size());
            accessories.push_back({model::accessory_id(number),
                                   {.reporter = device_id(reporter),
                                    .kind = model::SourceKind::Accessory,
                                    .name = std::string(1, static_cast<char>('a' + number))}});
        }
        model::DeviceArrangement arrangement;
        for (const auto& [number, cell] : cells) arrangement.tiles[device_id(number)] = cell;
        const auto graph = model::FleetGraph::build(records, accessories, {}, links, {});
        // The first node is selected, so a scene needs at least one. The index is a temporary
        // bound to a reference member and lasts until the call is over; it points into records,
        // which outlive the call as well.
        return ManagerView::map(*graph, &graph->nodes.front(),
                                {.available_px = available_px,
                                 .node_px = 60,
                                 .gap_px = 20,
                                 .devices = index_devices(records),
                                 .arrangement = arrangement,
                                 .dragging = dragging,
                                 .editable = true});
    }
};

// Width, height, the hub's centre and size, and the corner and size of each node.
std::string picture(const ManagerView& view) {
    // Joins numbers with commas: 400 and 240 give "400,240". The test for an empty string keeps a
    // comma away from the front.
    const auto text = [](auto... numbers) {
        std::string all;
        ((all += (all.empty() ? "" : ",") + std::to_string(numbers)), ...);
        return all;
    };
    std::string all = text(view.width_px, view.height_px) + " hub " +
                      text(view.hub_center_px.x, view.hub_center_px.y, view.hub_px);
    // Follows the order of the view, so the expected texts fix the order of the nodes as well as
    // their places.
    for (const PositionedNode& node : view.nodes) {
        all += " | " + node.display_name + (node.tray ? " tray " : " ") +
               text(node.x_px, node.y_px, node.size_px);
    }
    return all;
}

struct Case {
    Scene scene;
    std::string_view picture;
};

void expect(const std::vector<Case>& cases) {
    for (const auto& [scene, expected] : cases) EXPECT_EQ(picture(scene.map()), expected);
}

TEST(DeviceMap, StandsUnplacedDevicesAroundTheHub) {
    // In the first case the phone's centre is (200, 40), 80 px above the hub. Without available
    // width the second case gets the 250 px its content needs, and the devices follow clockwise
    // from the top. In the third the accessories share a circle about 176 px from the hub, with
    // centres at (120, 35), (205, 57) and (35, 57).
    expect({
        {{.devices = {Phone}, .available_px = 400}, "400,240 hub 200,120,45 | 1 170,10,60"},
        {{.devices = {Phone, Watch, Laptop, Laptop, Laptop}},
         "250,260 hub 125,130,45 | 1 95,11,60 | 2 180,72,60 | 3 147,172,60 | 4 43,172,60 | 5 10,72,60"},
        // Accessories spread to both sides of their device.
        {{.devices = {Phone}, .reporters = {1, 1, 1}},
         "240,422 hub 120,211,45 | 1 90,101,60 | a 96,11,48 | b 181,33,48 | c 11,33,48"},
    });
}

// Whoever opens the map in its middle sees devices there, however many there are.
TEST(DeviceMap, KeepsLargeFleetsTogether) {
    // Device 1 is the only one with an accessory, and it is node 0 because devices come before
    // accessories.
    for (const std::size_t devices : {13, 50, 200}) {
        const ManagerView map = Scene{.devices = std::vector(devices, Laptop), .reporters = {1}}.map();
        const auto distance = [&](std::size_t node, Point from) {
            const Point center = map.nodes[node].center();
            return std::hypot(center.x - from.x, center.y - from.y);
        };
        double nearest = 1000;
        for (std::size_t i = 0; i < devices; ++i) {
            const double to_hub = distance(i, map.hub_center_px);
            nearest = std::min(nearest, to_hub);
            EXPECT_LE(to_hub, distance(0, map.hub_center_px) + 2) << "those with accessories stand outside";
            // The diagonal of a 60 px square is about 84.9 px; with the gap of 20 and 3 px off for
            // rounding, centres have to be more than about 101.9 px apart.
            for (std::size_t other = 0; other < i; ++other)
                EXPECT_GT(distance(i, map.nodes[other].center()), 60 * std::numbers::sqrt2 + 20 - 3);
        }
        EXPECT_LT(nearest, 110) << devices;
    }
}

TEST(DeviceMap, DrawsTheArrangementAroundTheHub) {
    // Two devices and the hub's lane take 60 + 52 + 60 = 172 px, centred in 1000 from 414 on.
    // Three in a row get a lane of 132 px, which puts the hub at the middle of the whole row. For
    // 150 px the size is 51: two devices, a hub of 25 and 22 px of space make 149. For 10 px the
    // size stops at 40 and the map grows to 122.
    expect({
        {{.devices = {Phone}, .cells = {{1, {5, 5}}}, .available_px = 1000},
         "1000,60 hub 530,30,30 | 1 444,0,60"},
        {{.devices = {Phone, Phone}, .cells = {{1, {1, 0}}, {2, {0, 0}}}, .available_px = 1000},
         "1000,60 hub 500,30,30 | 2 414,0,60 | 1 526,0,60"},
        {{.devices = {Phone, Phone, Phone},
          .cells = {{1, {-1, 0}}, {2, {0, 0}}, {3, {1, 0}}},
          .available_px = 1000},
         "1000,60 hub 500,30,30 | 1 334,0,60 | 2 414,0,60 | 3 606,0,60"},
        {{.devices = {Phone, Phone, Phone},
          .cells = {{1, {0, 0}}, {2, {0, 1}}, {3, {0, 2}}},
          .available_px = 1000},
         "1000,332 hub 500,166,30 | 1 470,0,60 | 2 470,80,60 | 3 470,272,60"},
        // Devices shrink to fit, but not below 40.
        {{.devices = {Phone, Phone}, .cells = {{1, {0, 0}}, {2, {1, 0}}}, .available_px = 150},
         "150,51 hub 74,25,25 | 1 0,0,51 | 2 98,0,51"},
        {{.devices = {Phone, Phone}, .cells = {{1, {0, 0}}, {2, {1, 0}}}, .available_px = 10},
         "122,40 hub 61,20,20 | 1 0,0,40 | 2 82,0,40"},
    });
}

TEST(DeviceMap, HangsWatchesAndAccessoriesUnderTheirDevice) {
    using enum model::LinkPath;
    // The watch is linked to both phones, directly to the second and by relay to the first, so it
    // belongs to device 2.
    const std::vector<model::FleetLink> links{{device_id(1), device_id(3), Relay},
                                              {device_id(2), device_id(3), Direct}};
    // Satellites are 28 px wide, two to a row under a device of 60: 28 + 4 + 28. They start 10 px
    // below it, at 80 + 60 + 10 = 150, and b begins the next row at 150 + 28 + 4 = 182.
    expect({
        {{.devices = {Phone, Phone, Watch},
          .cells = {{2, {0, 0}}},
          .reporters = {2, 2},
          .links = links,
          .available_px = 1000},
         "1000,290 hub 530,110,30 | 2 444,80,60 | 3 444,150,28 | a 476,150,28 | b 444,182,28 | "
         "1 tray 364,0,60"},
        // The better linked phone has no cell, so the watch waits with it.
        {{.devices = {Phone, Phone, Watch}, .cells = {{1, {0, 0}}}, .links = links, .available_px = 1000},
         "1000,220 hub 530,110,30 | 1 444,80,60 | 2 tray 364,0,60 | 3 tray 576,160,60"},
    });
}

// In the tray too, whose inner rings are higher for them.
TEST(DeviceMap, HangsAccessoriesUnderDevicesThatWait) {
    // Device 10, the one with an accessory, takes the first tray place ahead of 2 to 9. Room for
    // accessories adds 38 px under both tray rows of the inner ring, so the map is 456 px high,
    // not 380 as for the same fleet without accessories.
    expect({{{.devices = std::vector(10, Laptop),
              .cells = {{1, {0, 0}}},
              .reporters = {10},
              .available_px = 1000},
             "1000,456 hub 530,228,30 | 1 444,198,60 | 10 tray 364,80,60 | 2 tray 444,80,60 | "
             "3 tray 524,80,60 | 4 tray 576,278,60 | 5 tray 496,278,60 | 6 tray 416,278,60 | "
             "7 tray 284,0,60 | 8 tray 656,80,60 | 9 tray 496,396,60 | a 364,150,28"}});
}

// However many devices have a place, nobody takes an accessory for that of another device.
TEST(DeviceMap, KeepsAccessoriesClearOfOtherDevices) {
    using Place = std::complex<double>;
    const auto place = [](Point point) {
        return Place(static_cast<double>(point.x), static_cast<double>(point.y));
    };
    // The real part of a product with the conjugate is the dot product, and std::norm is the
    // squared length. Clamping keeps to the drawn line and not its extension: from 0 with way 100,
    // the point 130+40i gives 1.3, clamped to 1, and so a distance of 50.
    const auto distance = [](Place from, Place way, Place other) {  // of the other one from the line
        const double along = ((other - from) * std::conj(way)).real() / std::norm(way);
        return std::abs(from + std::clamp(along, 0.0, 1.0) * way - other);
    };
    for (const int devices : {4, 12, 50}) {
        for (const int placed : {0, 1, 2, devices / 2, std::min(devices, 32)}) {
            Scene scene{.devices = std::vector(static_cast<std::size_t>(devices), Laptop),
                        .available_px = 1000};
            for (int i = 0; i < placed; ++i) scene.cells[i + 1] = {i % 5, i / 5};
            // The remainder is taken before 1 is added, so the numbers run from 1 to devices. As 7
            // shares no factor with 4, 12 or 50, the accessories go round different devices before
            // one gets a second: with 4 devices, to 1, 4, 3, 2 and again.
            for (int i = 0; i < 12; ++i) scene.reporters.push_back(1 + 7 * i % devices);
            const ManagerView map = scene.map();
            for (const PositionedEdge& edge : map.edges) {
                const Place from = place(edge.from_center_px);
                const Place way = place(edge.to_center_px) - from;
                for (const PositionedNode& other : map.nodes) {
                    // The line starts at its own device, and accessories are not compared with one
                    // another, so only other devices are checked.
                    if (other.id == edge.from || other.satellite_of) continue;
                    EXPECT_GT(distance(from, way, place(other.center())),
                              static_cast<double>(other.size_px) / 2)
                        << placed << " of " << devices << ": " << other.display_name;
                }
            }
        }
    }
}

TEST(DeviceMap, SpreadsTheTrayOverItsLastRing) {
    // Seven waiting devices go clockwise from the top left corner at (364, 0). With nine, the
    // eight places of the inner ring are full and device 10 opens the next ring at its top left
    // corner. That ring adds 80 px above and below: 220 becomes 380.
    expect({
        {{.devices = std::vector(8, Laptop), .cells = {{1, {0, 0}}}, .available_px = 1000},
         "1000,220 hub 530,110,30 | 1 444,80,60 | 2 tray 364,0,60 | 3 tray 444,0,60 | 4 tray 524,0,60 | "
         "5 tray 576,80,60 | 6 tray 576,160,60 | 7 tray 496,160,60 | 8 tray 416,160,60"},
        {{.devices = std::vector(10, Laptop), .cells = {{1, {0, 0}}}, .available_px = 1000},
         "1000,380 hub 530,190,30 | 1 444,160,60 | 2 tray 364,80,60 | 3 tray 444,80,60 | 4 tray 524,80,60 | "
         "5 tray 576,160,60 | 6 tray 576,240,60 | 7 tray 496,240,60 | 8 tray 416,240,60 | "
         "9 tray 364,160,60 | 10 tray 284,0,60"},
    });
    // A ring that is exactly full brings no further one.
    const Scene full{.devices = std::vector(9, Laptop), .cells = {{1, {0, 0}}}, .available_px = 1000};
    EXPECT_EQ(full.map().height_px, 220);
}

TEST(DeviceMap, TellsWhichCellAPointMeans) {
    // Cells (0, 0) and (1, 0) with the hub between them: 414 to 474 and 526 to 586, 60 high.
    const ManagerView view =
        Scene{.devices = {Phone, Phone}, .cells = {{1, {0, 0}}, {2, {1, 0}}}, .available_px = 1000}.map();
    struct Probe {
        Point point;
        std::optional<Cell> at;
        std::optional<Cell> at_drop;
    };
    // cell_at reaches half the gap, 10 px, beyond the cells: x = 596 is still in column 1 and 597
    // is not. cell_at_drop also knows the next row and column outside, up to x = 586 + 80 = 666
    // and y = 60 + 80 = 140; one pixel further there is none.
    for (const auto& [point, at, at_drop] :
         std::vector<Probe>{{{500, 30}, Cell{0, 0}, Cell{0, 0}},  // as near to one as to the other
                            {{501, 30}, Cell{1, 0}, Cell{1, 0}},
                            {{596, 70}, Cell{1, 0}, Cell{1, 0}},
                            {{597, 30}, std::nullopt, Cell{2, 0}},
                            {{666, 140}, std::nullopt, Cell{2, 1}},
                            {{403, -11}, std::nullopt, Cell{-1, -1}},
                            {{667, 30}, std::nullopt, std::nullopt},
                            {{500, 141}, std::nullopt, std::nullopt}}) {
        EXPECT_EQ(view.grid->cell_at(point), at) << point.x << "," << point.y;
        EXPECT_EQ(view.grid->cell_at_drop(point), at_drop) << point.x << "," << point.y;
    }

    // A drag adds a spare cell on every side, where the grid does not end.
    const ManagerView corner =
        Scene{.devices = {Phone}, .cells = {{1, {31, -32}}}, .available_px = 1000, .dragging = true}.map();
    // Column 32 and row -33 would lie beyond the end of the grid, so only the left and lower sides
    // grow. A point 80 px to the right therefore still means the device's own cell.
    EXPECT_EQ(corner.grid->min_cell, (Cell{30, -32}));
    EXPECT_EQ(corner.grid->max_cell, (Cell{31, -31}));
    EXPECT_EQ(corner.grid->cell_at_drop({corner.grid->area_px.right + 80, 0}), (Cell{31, -32}));
}

TEST(DeviceMap, OnlyDevicesThatCanHaveACellAreDragged) {
    Scene scene{.devices = {Phone, Watch}, .reporters = {1}};
    for (const bool placed : {false, true}) {
        if (placed) scene.cells[1] = {0, 0};
        const ManagerView view = scene.map();
        EXPECT_EQ(view.editable, placed);
        for (const PositionedNode& node : view.nodes) {
            // The watch and the accessory stay fixed in both layouts; the phone may be dragged
            // even while the view itself is not editable.
            EXPECT_EQ(node.draggable, node.display_name == "1") << node.display_name;
        }
    }
}

TEST(DeviceMap, Writes) {
    const model::DeviceId device = device_id(1);
    const SideBadge side{.owner = device, .edge = model::ScreenEdge::Top, .peer = device};
    // The pixel fields count up, so two that swapped their keys would show in the text. The badge
    // is built from an empty map and so has a null center_px.
    const ManagerView view{
        .width_px = 1,
        .height_px = 2,
        .nodes = {{.id = device, .display_name = "n", .x_px = 3, .y_px = 4, .size_px = 5, .level = 6}},
        .edges = {{device,
                   model::accessory_id(1),
                   {7, 8},
                   {9, 10},
                   model::FleetLink{device, device, model::LinkPath::Relay}}},
        .selected = device,
        .quick_actions = {{model::kBatteryReport, false}},
        .mode = MapMode::Placed,
        .hub_center_px = {11, 12},
        .hub_px = 13,
        .grid = GridGeometry{.lane_x = GridLane{14, 15},
                             .min_cell = {16, 17},
                             .max_cell = {18, 19},
                             .cell_px = 20,
                             .gap_px = 21,
                             .pitch_x_px = 22,
                             .pitch_y_px = 23,
                             .origin_px = {24, 25},
                             .satellite_px = 26,
                             .area_px = {27, 28, 29, 30}},
        .editable = true,
        .sides = {side},
        .drag = DragPreview{.device = device, .pointer = {-1, -2}, .target = drop_target::Cell{{3, 4}}},
        .notice = ArrangementNotice{ArrangementNoticeKind::ChangedElsewhere, "a", true},
        .banner_tr = "b",
        .sync_tr = "c",
        .last_change = LastArrangementChange{device, "d", Timestamp()},
        .confirm = UnplaceConfirm{device, "e"},
        .cursor = CursorBadge::build({}, device, "f"),
    };
    std::string text = *json::write_text(view);
    // Replaces one id per round, and ends because "ID" does not contain the digits. The prefix of
    // an accessory id is not part of them, which leaves "acc_ID".
    for (const std::string id = model::digits(1); text.contains(id);) text.replace(text.find(id), 32, "ID");
    EXPECT_EQ(
        text,
        R"({"width_px":1,"height_px":2,"nodes":[{"id":"ID","display_name":"n","x_px":3,"y_px":4,"size_px":5,)"
        R"("cell":null,"tray":false,"satellite_of":null,"draggable":false,"icon":"other","level":6,)"
        R"("charging":false,"offline":false}],"edges":[{"from":"ID","to":"acc_ID","from_center_px":[7,8],)"
        R"("to_center_px":[9,10],"relation":{"kind":"link","first":"ID","second":"ID","path":"RELAY"}}],)"
        R"("selected":"ID","quick_actions":[{"capability":"battery.report","enabled":false}],)"
        R"("coming_soon":[],"mode":"placed","hub_center_px":[11,12],"hub_px":13,)"
        R"("grid":{"lane_x":{"after":14,"px":15},"lane_y":null,"min_cell":{"x":16,"y":17},)"
        R"("max_cell":{"x":18,"y":19},"cell_px":20,"gap_px":21,"pitch_x_px":22,"pitch_y_px":23,)"
        R"("origin_px":[24,25],"satellite_px":26,"area_px":[27,28,29,30]},)"
        R"("sides":[{"owner":"ID","edge":"TOP","peer":"ID","peer_name":null,"route":null,"status":"ready",)"
        R"("reason_tr":null}],"drag":{"device":"ID","pointer":[-1,-2],)"
        R"("target":{"kind":"cell","cell":{"x":3,"y":4}},"swap_with":null,"valid":false,"caption_tr":"",)"
        R"("would_sides":[],"ops":[],"arrangement":{"tiles":{},"revision":0,"readOnly":false},)"
        R"("confirm_tr":null},"notice":{"kind":"changed_elsewhere","text_tr":"a","undo":true},)"
        R"("banner_tr":"b","sync_tr":"c",)"
        R"("last_change":{"by":"ID","by_name":"d","at":"1970-01-01T00:00:00Z"},"editable":true,)"
        R"("confirm":{"device":"ID","text_tr":"e"},"cursor":{"device":"ID","device_name":"f",)"
        R"("center_px":null,"title":"İmleç burada","reclaim_title":"Girişi geri al"}})");
}

}  // namespace
}  // namespace pelisto::ui_core
