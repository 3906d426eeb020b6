#include "model/arrangement.h"

#include "base/json_testing.h"
#include "model/ids_testing.h"

#include <limits>

#include <gtest/gtest.h>

namespace pelisto::model {
namespace {

using enum ScreenEdge;
using enum TileDropReason;

// Devices 0, 1, ... from the upper left corner, 16 to a row.
DeviceArrangement arrangement_of(int count) {
    DeviceArrangement arrangement;
    for (int i = 0; i < count; ++i) arrangement.tiles[device_id(i)] = {i % 16 - 32, i / 16 - 32};
    return arrangement;
}

TEST(Arrangement, OperationsInJson) {
    const std::string a = digits(1);
    const std::string place = R"({"op":"PLACE","device":")" + a + R"(","cell":{"x":-5,"y":7}})";
    const std::string unplace = R"({"op":"UNPLACE","device":")" + a + R"("})";
    json::text<ArrangementOp>(place, place);
    json::text<ArrangementOp>(R"({"cell":0,"device":")" + a + R"(","op":"UNPLACE"})", unplace);
    json::text<ArrangementOp>(R"(["PLACE",")" + a + R"(",[-5,7]])", place);
    json::text<ArrangementOp>(R"({"op":"place"})",
                              "unknown variant `place`, expected one of `PLACE`, `UNPLACE`");
    json::text<ArrangementOp>(R"({"device":"x"})", "missing field `op`");
    json::text<ArrangementOp>(R"({"op":"PLACE","device":")" + a + R"("})", "missing field `cell`");
    json::text<ArrangementOp>(R"({"op":"PLACE","device":"x"})", "invalid DeviceId");
    json::text<ArrangementOp>(
        R"(["UNPLACE"])", "invalid length 0, expected struct variant ArrangementOp::Unplace with 1 element");

    json::text<Cell>(R"({"x":2147483647,"y":-2147483648})", R"({"x":2147483647,"y":-2147483648})");
    json::text<Cell>(R"({"x":2147483648,"y":0})",
                     "invalid value: integer `2147483648`, expected an integer from -2147483648 to "
                     "2147483647");
    json::text<std::map<ScreenEdge, int>>(R"({"BOTTOM":4,"TOP":3,"RIGHT":2,"LEFT":1})",
                                          R"({"LEFT":1,"RIGHT":2,"TOP":3,"BOTTOM":4})");

    const auto tree = json::write_tree<ArrangementOp>(Place{device_id(1), {-5, 7}});
    EXPECT_EQ(json::write_text(*tree), R"({"cell":{"x":-5,"y":7},"device":")" + a + R"(","op":"PLACE"})");
}

TEST(Arrangement, StoredDocumentTakesWhatItCan) {
    const std::string head = R"({"schema":4294967295,"revision":18446744073709551615,)";
    const std::string by = R"("updatedBy":")" + digits(1) + "\"";
    json::text<ArrangementFields>(head + R"("updatedAt":"2025-03-01T09:30:00Z",)" + by + "}",
                                  head + by + R"(,"tiles":{}})");
    json::text<ArrangementFields>(
        head + by + R"(,"tiles":{
               "good":{"x":1,"y":9000000000,"z":3}, "":[1,2], "later":5, "later":{"x":1,"y":2},
               "gone":{"x":1,"y":2}, "gone":5, "short":{"x":1}, "long":[1,2,3], "fraction":{"x":1.0,"y":2},
               "text":{"x":"1","y":2}, "null":null, "twice":{"x":1,"x":2,"y":3}}})",
        head + by + R"(,"tiles":{"":{"x":1,"y":2},"good":{"x":1,"y":9000000000},"later":{"x":1,"y":2}}})");
    json::text<ArrangementFields>(head + by + R"(,"tiles":null})", "invalid type: null, expected a map");
    json::text<ArrangementFields>(
        head + R"("updatedAt":"yesterday",)" + by + "}",
        "invalid type: string, expected an RFC 3339 formatted date and time string");
    json::text<ArrangementFields>("{}", "missing field `schema`");
    json::text<ArrangementFields>(head + R"("tiles":{}})", "missing field `updatedBy`");
    json::text<ArrangementFields>("[1,2,null,\"" + digits(1) + "\"]",
                                  R"({"schema":1,"revision":2,)" + by + R"(,"tiles":{}})");
    json::text<ArrangementFields>("[1,2]",
                                  "invalid length 2, expected struct ArrangementFields with 5 elements");
    json::text<ArrangementFields>("5", "invalid type: integer `5`, expected struct ArrangementFields");
}

TEST(Arrangement, LiveFormIsStrict) {
    const auto live = [](const DeviceArrangement& arrangement) { return *json::write_text(arrangement); };
    DeviceArrangement newer = arrangement_of(1);
    newer.revision = 7;
    newer.read_only = true;
    const std::string text =
        R"({"tiles":{")" + digits(0) + R"(":{"x":-32,"y":-32}},"revision":7,"readOnly":true})";
    EXPECT_EQ(live(newer), text);
    json::text<DeviceArrangement>(text, text);

    DeviceArrangement full = arrangement_of(33);
    full.tiles[device_id(0)] = {40, 0};
    json::text<DeviceArrangement>(live(full), "arrangement is full");
    full.tiles.erase(device_id(32));
    json::text<DeviceArrangement>(live(full), "cell out of range");
    full.tiles[device_id(0)] = full.tiles[device_id(1)];
    json::text<DeviceArrangement>(live(full), "two devices share one cell");

    json::text<DeviceArrangement>(R"({"tiles":{"x":{"x":1,"y":2}}})", "invalid DeviceId");
    json::text<DeviceArrangement>(R"({"tiles":{},"revision":1})", "missing field `readOnly`");
    json::text<DeviceArrangement>(R"({"readOnly":"false"})", "invalid type: string, expected a boolean");
    json::text<DeviceArrangement>("null", "invalid type: null, expected struct ArrangementRepr");
}

TEST(Arrangement, NeighboursStandAcrossTheEdges) {
    EXPECT_EQ((Cell{0, 0}.step(Left)), (Cell{-1, 0}));
    EXPECT_EQ((Cell{0, 0}.step(Right)), (Cell{1, 0}));
    EXPECT_EQ((Cell{0, 0}.step(Top)), (Cell{0, -1}));
    EXPECT_EQ((Cell{0, 0}.step(Bottom)), (Cell{0, 1}));
    EXPECT_EQ((Cell{31, 0}.step(Right)), std::nullopt);
    EXPECT_EQ((Cell{0, -32}.step(Top)), std::nullopt);
    EXPECT_EQ((Cell{std::numeric_limits<std::int32_t>::max(), 0}.step(Right)), std::nullopt);

    const DeviceArrangement arrangement = arrangement_of(17);
    EXPECT_EQ(arrangement.neighbour(device_id(0), Right), device_id(1));
    EXPECT_EQ(arrangement.neighbour(device_id(0), Bottom), device_id(16));
    EXPECT_EQ(arrangement.neighbour(device_id(16), Top), device_id(0));
    EXPECT_EQ(arrangement.neighbour(device_id(0), Left), std::nullopt);
    EXPECT_EQ(arrangement.neighbour(device_id(16), Right), std::nullopt);
    EXPECT_EQ(arrangement.neighbour(device_id(99), Right), std::nullopt);
}

TEST(Arrangement, AppliesEdits) {
    const Cell free{31, 31};
    const Cell first{-32, -32};
    const Cell second{-31, -32};
    struct Case {
        const char* what;
        int devices;
        ArrangementOp op;
        std::map<int, std::optional<Cell>> changes;  // the others stay
        std::optional<ArrangementError> error;
    };
    for (const Case& c : std::vector<Case>{
             {"new device", 31, Place{device_id(99), free}, {{99, free}}, {}},
             {"move", 32, Place{device_id(0), free}, {{0, free}}, {}},
             {"stay", 32, Place{device_id(0), first}, {}, {}},
             {"swap", 32, Place{device_id(0), second}, {{0, second}, {1, first}}, {}},
             {"take over", 32, Place{device_id(99), second}, {{99, second}, {1, {}}}, {}},
             {"one too many", 32, Place{device_id(99), free}, {}, ArrangementError::Full},
             {"beyond the grid", 2, Place{device_id(0), {32, 0}}, {}, ArrangementError::OutOfRange},
             {"above the grid", 2, Place{device_id(0), {0, -33}}, {}, ArrangementError::OutOfRange},
             {"remove", 2, Unplace{device_id(0)}, {{0, {}}}, {}},
             {"remove nothing", 2, Unplace{device_id(99)}, {}, {}},
         }) {
        SCOPED_TRACE(c.what);
        DeviceArrangement arrangement = arrangement_of(c.devices);
        DeviceArrangement expected = arrangement;
        for (const auto& [number, cell] : c.changes) {
            expected.tiles.erase(device_id(number));
            if (cell) expected.tiles[device_id(number)] = *cell;
        }
        const auto applied = arrangement.apply(c.op);
        EXPECT_EQ(applied ? std::nullopt : std::optional(applied.error()), c.error);
        EXPECT_EQ(arrangement, expected);
        EXPECT_TRUE(arrangement.validate());

        DeviceArrangement newer = arrangement_of(c.devices);
        newer.read_only = true;
        EXPECT_EQ(newer.apply(c.op), std::unexpected(ArrangementError::ReadOnly));
        EXPECT_EQ(newer.tiles, arrangement_of(c.devices).tiles);
        EXPECT_EQ(newer.validate(), std::unexpected(ArrangementError::ReadOnly));
    }
}

TEST(Arrangement, StoredTilesWithoutAPlaceAreReported) {
    const std::string upper = "A" + digits(0).substr(1);
    ArrangementFields fields{.schema = 1, .revision = 5, .tiles = {{upper, {0, 0}}, {"", {0, 0}}}};
    for (int i = 0; i < 34; ++i) fields.tiles[digits(i)] = {i - 32, 3};
    for (int i = 40; i < 43; ++i) fields.tiles[digits(i)] = {0, 5};
    fields.tiles[digits(0)] = {32, 0};
    fields.tiles[digits(50)] = {std::int64_t{1} << 32, 0};

    const auto [arrangement, dropped] = DeviceArrangement::from_stored(fields);
    EXPECT_EQ(dropped, (std::vector<DroppedTile>{{"", NotADevice},
                                                 {digits(0), CellOutOfRange},
                                                 {digits(33), OverCapacity},
                                                 {digits(40), CellShared},
                                                 {digits(41), CellShared},
                                                 {digits(42), CellShared},
                                                 {digits(50), CellOutOfRange},
                                                 {upper, NotADevice}}));
    EXPECT_EQ(arrangement.tiles.size(), 32);
    EXPECT_EQ(arrangement.cell_of(device_id(32)), (Cell{0, 3}));
    EXPECT_EQ(arrangement.revision, 5);
    EXPECT_FALSE(arrangement.read_only);

    fields.schema = 2;
    EXPECT_TRUE(DeviceArrangement::from_stored(fields).first.read_only);
}

TEST(Arrangement, StoresTheNextRevision) {
    DeviceArrangement arrangement = arrangement_of(2);
    EXPECT_EQ(arrangement.to_stored(device_id(9)),
              (ArrangementFields{.schema = 1,
                                 .revision = 1,
                                 .updated_by = device_id(9),
                                 .tiles = {{digits(0), {-32, -32}}, {digits(1), {-31, -32}}}}));
    arrangement.revision = std::numeric_limits<std::uint64_t>::max();
    EXPECT_EQ(arrangement.to_stored(device_id(9)).revision, arrangement.revision);
}

TEST(Arrangement, RemovesDevicesEvenWhenReadOnly) {
    DeviceArrangement arrangement = arrangement_of(3);
    arrangement.read_only = true;
    const auto removed = arrangement.retain_devices([](const DeviceId& id) { return id == device_id(1); });
    EXPECT_EQ(removed, (std::vector<DroppedTile>{{digits(0), DeviceRemoved}, {digits(2), DeviceRemoved}}));
    EXPECT_EQ(arrangement.tiles, (std::map<DeviceId, Cell>{{device_id(1), {-31, -32}}}));
}

}  // namespace
}  // namespace pelisto::model
