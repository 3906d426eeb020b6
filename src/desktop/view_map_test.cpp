/*
 * Checks the map page and the battery page from two sides: the text that read() makes of a whole
 * page, and the shapes and sizes of the board that map_board() builds. A test sets fields of the
 * desktop or its snapshot, or presses something by the name it shows, and then asks for the page
 * or board again, as one taken earlier doesn't follow the change. Expected texts mark what can be
 * pressed with square brackets and what is disabled with round ones.
 */
#include "desktop/view_map.h"

#include "desktop/map_board.h"
#include "desktop/testing.h"
#include "ui/testing.h"

#include <algorithm>
#include <cmath>

namespace pelisto::desktop {
namespace {

namespace intent = ui_core::intent;

// A household whose desktop starts in the mode of the map, or in the one given, such as the small
// window.
struct OpenMap : OpenHousehold {
    explicit OpenMap(ui::Mode mode = ui::Mode::Popup) { desktop.mode = mode; }

    // Made anew at each call from the window size and the time, so a test may change either
    // between two calls.
    ui_core::ViewState view() const { return desktop.model()->view(desktop.window, now).value(); }
    ui::Board board() const { return map_board(desktop, view()); }
    // Expects the node to be on the board. The piece is returned as a copy, since the board it
    // comes from ends with this call.
    ui::Board::Piece piece(const model::GraphNodeId& node) const {
        const ui::Board all = board();
        // Whichever kind of id the node holds, its text is the key of its piece.
        const std::string key = std::visit([](const auto& id) { return std::string(id.text()); }, node);
        return *std::ranges::find(all.pieces, key, &ui::Board::Piece::key);
    }
    // Relies on the order in which a piece draws its shapes: the third one is the ring.
    ColorRole ring(const model::GraphNodeId& node) const {
        return std::get<ui::shape::Arc>(piece(node).shapes.at(2)).pen.ink.role;
    }
    // A reference into the snapshot, so what a test writes here is what the next view reads.
    model::BatterySource& battery(const model::SourceId& source) {
        return *std::ranges::find(desktop.model()->snapshot.fleet.batteries, source,
                                  &model::BatterySource::id);
    }
};

TEST(MapPage, SelectsANodeAndSaysWhatItCanDo) {
    OpenMap home;
    EXPECT_TRUE(read(home.page()).starts_with("Sync Manager\n[Cihazlar]\n")) << read(home.page());
    home.press("Dizüstü, %40");
    const std::string page = read(home.page());
    EXPECT_NE(page.find("Dizüstü\n[Kapat]\nPil · %40\non: Pil durumu\n"), std::string::npos) << page;
    // The switch stood on, so pressing it asks for off.
    EXPECT_EQ(effect_of(home.press("Pil durumu")),
              ipc::DesktopEffect(
                  ui_core::effect::CapabilityPreferenceChanged(home.laptop, model::kBatteryReport, false)));
    // Idle again by hand, so that the next press doesn't meet a running command.
    home.desktop.command = Idle();
    home.press("Kapat");
    EXPECT_EQ(read(home.page()).find("Kapat"), std::string::npos);

    // While a command runs, the node still shows its name and level but takes no press, both in
    // the text and on the board.
    home.desktop.command = Executing();
    EXPECT_NE(read(home.page()).find("(Dizüstü, %40)"), std::string::npos);
    EXPECT_EQ(home.piece(home.laptop).press, std::nullopt);
}

// Also those of an accessory, whose disc is no wider than a word.
TEST(MapPage, WritesBatteryLevelsInTheirRingsAndNamesBelow) {
    const OpenMap home;
    for (const ui_core::PositionedNode& node : home.view().manager.nodes) {
        // A node without a level has no such caption, and the positions counted from the end below
        // wouldn't hold for it.
        if (!node.level) continue;
        const ui::Shapes shapes = home.piece(node.id).shapes;
        const auto ring = std::get<ui::shape::Arc>(shapes.at(2));
        const auto level = std::get<ui::shape::Caption>(shapes.at(shapes.size() - 2));
        // How far the lower edge of the digits lies below the middle of the ring. With half the
        // width it gives the distance of the text's lower corner: 15 across and 8 down make 17,
        // which must be less than the radius.
        const float farthest = level.center.y - ring.center.y + 0.35F * level.size;
        EXPECT_LT(std::hypot(level.width / 2, farthest), ring.radius) << node.display_name;
        // A caption without a real width would pass the check above for nothing.
        EXPECT_GT(level.width, 20) << node.display_name;
        const auto name = std::get<ui::shape::Label>(shapes.back());
        EXPECT_GT(name.center.y, ring.center.y + ring.radius) << node.display_name;
    }
}

// A name reaches beyond its node, and so does the ring around a selected one in the top row.
TEST(MapPage, CutsNothingAtItsEdges) {
    OpenMap home;
    auto& tiles = home.desktop.model()->snapshot.fleet.arrangement.tiles;
    // All four share the top row. The desk, selected below, stands in its first place, so its ring
    // comes near the left and the upper edge at once.
    tiles = {{home.desk, {0, 0}}, {home.laptop, {1, 0}}, {home.phone, {2, 0}}, {home.watch, {3, 0}}};
    home.desktop.window = {580, 640};
    home.press("Masa");
    const ui::Element page = home.page();
    const ui::Element* map = find(page, "map area");
    ASSERT_TRUE(map);
    // The board lies two levels inside the map area. Its element has the width, its node the
    // pieces.
    const ui::Element& element = map->children.front().children.front();
    const auto& drawing = std::get<ui::Board>(element.node);
    // Shapes are placed relative to the origin of the drawing, so that is added before comparing
    // with the edges. The lower edge isn't checked.
    const auto expect_inside = [&](ui::Point center, float across, float up) {
        EXPECT_GE(drawing.origin.x + center.x - across, 0);
        EXPECT_LE(drawing.origin.x + center.x + across, element.width.pixels);
        EXPECT_GE(drawing.origin.y + center.y - up, 0);
    };
    for (const ui::Board::Piece& piece : drawing.pieces) {
        for (const ui::Shape& shape : piece.shapes) {
            // Asks for one pixel more than the radius on each side.
            if (const auto* ring = std::get_if<ui::shape::Arc>(&shape))
                expect_inside(ring->center, ring->radius + 1, ring->radius + 1);
            if (const auto* name = std::get_if<ui::shape::Label>(&shape))
                expect_inside(name->center, name->width / 2, 0);
        }
    }
    // Makes 100, which leaves the board at most 480 of the 580 pixels.
    constexpr int around = 2 * 24 + 12 + 2 * 20;  // of the page, its bar and the card
    EXPECT_LE(element.width.pixels, 580 - around);
}

// The daemon lays the map out by the measures that come with the new place.
TEST(MapPage, PutsADeviceWhereItIsDropped) {
    OpenMap home;
    const ui::Board board = home.board();
    const ui::Board::Piece phone = home.piece(home.phone);
    const ui::Point at{phone.corner.x + 10, phone.corner.y + 10};
    // Carries the drag from one event to the next, and draw() needs it to tell the moving piece
    // from those that stay.
    std::optional<ui::Drag> drag;
    // Pressed near the corner, not in the middle: the device must move by as much as the pointer,
    // 90 to the right, and not jump to it.
    respond(board, drag, {ui::PointerEvent::Press, at});
    respond(board, drag, {ui::PointerEvent::Move, {at.x + 90, at.y}});
    const auto names = [](const ui::Shapes& shapes) {
        return std::ranges::count_if(shapes, [](const ui::Shape& each) {
            const auto* label = std::get_if<ui::shape::Label>(&each);
            return label && label->text == "Telefon";
        });
    };
    const ui::Layers layers = draw(board, drag);
    EXPECT_EQ(names(layers.still), 0) << "it goes with its device";
    EXPECT_EQ(names(layers.moving_piece), 1);
    // The release brings no place of its own, so that of the last move counts.
    const auto dropped = respond(board, drag, {ui::PointerEvent::Release});
    ASSERT_TRUE(dropped.message);
    EXPECT_EQ(*dropped.message,
              ui::Message(ui::message::Intent{intent::PlaceAt{home.phone, std::llround(phone.center.x) + 90,
                                                              std::llround(phone.center.y), 1240, 84, 16}}));
    EXPECT_EQ(home.piece(home.mouse).drop, std::nullopt) << "accessories go with their device";
}

// The cases stand on both sides of each limit: 10 and 11, 20 and 21. Charging goes before a low
// level, and an old reading before both.
TEST(MapPage, ColorsANodeByItsBattery) {
    OpenMap home;
    const struct {
        int level;
        bool charging;
        bool stale;
        ColorRole role;
    } cases[] = {{10, false, false, ColorRole::Error},    {11, false, false, ColorRole::Tertiary},
                 {20, false, false, ColorRole::Tertiary}, {21, false, false, ColorRole::Primary},
                 {5, true, false, ColorRole::Secondary},  {5, true, true, ColorRole::Outline}};
    for (const auto& [level, charging, stale, role] : cases) {
        auto& reading = home.battery(home.mouse).fields;
        reading.components = {{.level_percent = level}};
        if (charging) reading.components[0].charge_state = model::ChargeState::Charging;
        // Two hours are enough to make a reading stale.
        reading.observed_at = stale ? home.now - std::chrono::hours(2) : home.now;
        EXPECT_EQ(home.ring(home.mouse), role) << level;
    }
}

// Also that of the small window, where it opens.
TEST(MapPage, ShrinksUntilTheWindowShowsItAll) {
    OpenMap home;
    home.desktop.window = {620, 640};
    const ui::Element page = home.page();
    const ui::Element* map = find(page, "map area");
    ASSERT_TRUE(map);
    // No scrolling sideways, and the area is just as high as the board inside it.
    EXPECT_FALSE(std::get<ui::Scroll>(map->node).horizontal);
    EXPECT_EQ(map->height, map->children.front().children.front().height);
    ui::EvenLetters letters;
    const ui::Placed window = ui::layout(page, {620, 640}, letters).children.front();
    const ui::Placed& scrolled = window.children.back();
    // Measured once more after the layout, since what stands above the map also takes from the
    // height of the window.
    EXPECT_LE(scrolled.children.front().rect.height, scrolled.rect.height);
}

TEST(MapPage, ScrollsWhatTheWindowHasNoRoomFor) {
    OpenMap home;
    const auto width = static_cast<std::uint32_t>(home.view().manager.width_px);
    // Wide enough for the whole map but far too low, so the height alone is put to the test.
    home.desktop.window = {width + 80, 300};
    const ui::Element page = home.page();
    const ui::Element* map = find(page, "map area");
    ASSERT_TRUE(map);
    // The area keeps this height instead of shrinking on with the window.
    EXPECT_EQ(map->height, ui::pixels(220));
}

TEST(BatteryPage, OpensTheControlsBelowTheirRow) {
    OpenMap home{ui::Mode::Widget};
    home.desktop.window = {365, 530};
    home.press("Dizüstü, Ölçüm · Az önce, %40");
    // At 365 pixels the controls come after both rows. One pixel less, below, and they follow the
    // pressed row directly.
    EXPECT_TRUE(read(home.page())
                    .starts_with("Pil durumu\n"
                                 "[Cihazlar]\n"
                                 "[Sync Manager]\n"
                                 "[Dizüstü, Ölçüm · Az önce, %40]\n"
                                 "[Fare, Ölçüm · Az önce, %40]\n"
                                 "Dizüstü\n"
                                 "[Kapat]\n"))
        << read(home.page());
    home.desktop.window.width = 364;
    EXPECT_NE(read(home.page()).find("Dizüstü, Ölçüm · Az önce, %40]\nDizüstü\n"), std::string::npos);

    home.desktop.model()->snapshot.fleet.batteries.clear();
    EXPECT_NE(read(home.page()).find("Pil bilgisi yok\n"), std::string::npos);
}

}  // namespace
}  // namespace pelisto::desktop
