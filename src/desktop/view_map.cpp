/*
 * Draws the map of devices and the page of batteries, and finds the size at which the map fits its
 * window. view_with_map lays the map out, perhaps several times with smaller nodes, and the view
 * it returns is what map_page draws. Map and batteries share one selection, manager.selected: a
 * press on either sends FocusNode, and quick_controls shows what the selected node can do. On the
 * map these controls stand at the end, among the batteries directly below the row of the selected
 * one.
 */
#include "desktop/view_map.h"

#include "desktop/icons.h"
#include "desktop/labels.h"
#include "desktop/map_board.h"
#include "desktop/view_battery.h"
#include "ui-core/phrase.h"

#include <algorithm>
#include <string>

namespace pelisto::desktop {

using ui_core::phrase;
using ui_core::PositionedNode;
using ui_core::ViewState;

namespace intent = ui_core::intent;

namespace {

std::string text_of(const model::GraphNodeId& node) {
    return std::visit([](const auto& id) { return std::string(id.text()); }, node);
}

// Null if the node isn't placed on the map. The pointer leads into map.nodes and is valid as long
// as they are.
const PositionedNode* find(const ui_core::ManagerView& map, const model::GraphNodeId& node) {
    const auto found = std::ranges::find(map.nodes, node, &PositionedNode::id);
    return found == map.nodes.end() ? nullptr : &*found;
}

// What can be done at once with the selected node.
Element quick_controls(const Desktop& state, const ViewState& view, std::string title) {
    // Needs map.selected to hold a value, so callers check it first. The selected node may still
    // be missing from the map; then the battery line is left out, and the title comes from the
    // caller for the same reason.
    const ui_core::ManagerView& map = view.manager;
    const PositionedNode* node = find(map, *map.selected);
    std::optional<Element> battery;
    // A level of 80 gives "Pil · %80", and while charging "Pil · %80 · Şarj oluyor". A node
    // without a level gets no line, even if it is charging.
    if (node && node->level) {
        battery = muted(phrase("Pil · %{}", {std::to_string(*node->level)}) +
                        (node->charging ? " · Şarj oluyor" : ""));
    }
    std::vector<Element> switches;
    for (const auto& [capability, enabled] : map.quick_actions) {
        switches.push_back(
            toggle(capability_name(capability), enabled,
                   when_ready(state, intent::SetCapability(*map.selected, capability, !enabled))));
    }
    // Said only if there is nothing else to show: announced features alone are enough to leave it
    // out.
    if (switches.empty() && map.coming_soon.empty())
        switches.push_back(muted("Bu cihaz hızlı kontrol bildirmiyor."));
    // The node is part of the key, so the controls of another node count as another element and
    // don't take over the focus of these.
    return keyed("quick " + text_of(*map.selected),
                 panel(column(10,
                              row(8, filling(heading(std::move(title), 18)),
                                  control("Kapat", when_ready(state, intent::ClearFocus()))),
                              std::move(battery), std::move(switches), coming_soon(map.coming_soon)),
                       state.transition.radius_scale()));
}

// ---- The map ----

// Lies over a node, to let keyboard and screen readers select it. The pointer is left to the board below.
Element overlay(const Desktop& state, const PositionedNode& node, bool selected, ui::Pin origin) {
    Element button{ui::Button{.press = when_ready(state, intent::FocusNode(node.id)),
                              .look = ui::Button::Bare,
                              .selected = selected,
                              .choice = true,
                              .padding = {0, 0},
                              .keyboard_only = true,
                              .name = node.display_name + battery_words(node.level, node.charging)},
                   elements(Element{ui::Space()})};
    button.width = ui::pixels(static_cast<int>(node.size_px));
    // Higher than the node, so that the name below it is covered too.
    button.height = ui::pixels(static_cast<int>(node.size_px) + kNameOverhangPx);
    // `origin` is a copy, moved here for this node alone. With an origin of 10 and a node at 40
    // the pin lies at 50.
    origin.x += static_cast<int>(node.x_px);
    origin.y += static_cast<int>(node.y_px);
    return keyed(text_of(node.id), {origin, elements(std::move(button))});
}

// The map doesn't get lower than this, however low the window is; the page then has to be longer
// than the window.
constexpr int kLowestMap = 220;

// A window 700 high leaves 528. One of 300 would leave 128 and gets 220.
int map_height_px(WindowSize window) {
    constexpr int others = 172;  // what else stands on the page
    return std::max(kLowestMap, static_cast<int>(window.height) - others);
}

// The map is laid out around its middle. This part of it, from top to bottom, isn't empty.
struct Rows {
    int top;
    int bottom;

    int height() const { return bottom - top; }
};
// Begins with the hub, so there is a range even without nodes, and widens it for each node. A hub
// of 80 around 0 gives -42 to 42; a node at -100 moves the top to -102. Room for the name is added
// only at the bottom, where names stand.
Rows used_rows(const ui_core::ManagerView& map) {
    constexpr int second_line = 12;  // of a name
    constexpr int edge = 2;          // for the ring around what is selected
    std::int64_t top = map.hub_center_px.y - map.hub_px / 2 - edge;
    std::int64_t bottom = map.hub_center_px.y + map.hub_px / 2 + edge;
    for (const PositionedNode& node : map.nodes) {
        top = std::min(top, node.y_px - edge);
        bottom = std::max(bottom, node.y_px + node.size_px + kNameOverhangPx + second_line);
    }
    return {static_cast<int>(top), static_cast<int>(bottom)};
}

// Puts the drawn board and the keyboard buttons into one stack and cuts from it the part that the
// window has room for.
Element map(const Desktop& state, const ViewState& view) {
    constexpr int side = 10;  // as far as names reach beyond their nodes
    const auto width = static_cast<int>(view.manager.width_px);
    const Rows rows = used_rows(view.manager);
    // Moves the top of the used part to 0: with a top of -102 everything goes down by 102, and a
    // node at -100 lands at 2.
    const ui::Pin origin{side, -rows.top};
    ui::Board drawing = map_board(state, view);
    // The same origin as that of the buttons. If the two differed, the focus would lie beside the
    // nodes that are drawn.
    drawing.origin = {static_cast<float>(origin.x), static_cast<float>(origin.y)};
    Element board{std::move(drawing)};
    board.width = ui::pixels(width + 2 * side);
    board.height = ui::pixels(rows.height());
    Element stack{ui::Stack(), elements(std::move(board))};
    for (const PositionedNode& node : view.manager.nodes)
        stack.children.push_back(overlay(state, node, view.manager.selected == node.id, origin));

    constexpr int controls = 104;  // as much as can be seen at once of what a selected node can do
    // A selection takes 104 from the map, so that part of the controls is in sight without
    // scrolling: in a window 700 high 424 is left of 528.
    const int shown = map_height_px(state.window) - (view.manager.selected ? controls : 0);
    Element area = keyed("map area",
                         filling({ui::Scroll{.gap = 0,
                                             .overlay = true,
                                             .horizontal = view.manager.width_px > map_width_px(state.window),
                                             .tight = true},
                                  elements(std::move(stack))}));
    // Not higher than the map itself, so no empty space is left below a small one. The lowest
    // height is applied again because the 104 may have gone below it: a window of 350 gives 220,
    // then 116, then 220 again. What doesn't fit is scrolled.
    area.height = ui::pixels(std::min(rows.height(), std::max(kLowestMap, shown)));
    return area;
}

// The undo button appears only if the notice can be undone; the text stands alone otherwise.
std::vector<Element> notice(const Desktop& state, const ui_core::ManagerView& map) {
    if (!map.notice) return {};
    std::optional<Element> undo;
    if (map.notice->undo) undo = control("Geri al", when_ready(state, intent::UndoArrangement()));
    return elements(muted(map.notice->text_tr), std::move(undo));
}

// Shown until it is answered: yes sends Unplace for the device in question, no sends CancelDrag.
std::vector<Element> question(const Desktop& state, const ui_core::ManagerView& map) {
    if (!map.confirm) return {};
    return elements(muted(map.confirm->text_tr),
                    row(8, control("Kaldır", when_ready(state, intent::Unplace(map.confirm->device))),
                        control("Vazgeç", when_ready(state, intent::CancelDrag()))));
}

// ---- Batteries ----

struct Battery {
    // The id is a copy, but the name and the reading refer into the view, which has to outlive the
    // list.
    model::GraphNodeId node;
    const std::string& name;
    ui_core::DeviceIcon icon;
    const ui_core::BatteryView& reading;
};

// Devices come first, without those that have no battery, then all accessories. battery_page fills
// its rows in this order.
std::vector<Battery> batteries(const ViewState& view) {
    std::vector<Battery> all;
    for (const auto& device : view.devices) {
        if (device.battery) all.push_back({device.id, device.name, device.icon, *device.battery});
    }
    for (const auto& accessory : view.accessories)
        all.push_back({accessory.id, accessory.name, accessory.icon, accessory.battery});
    return all;
}

// The button is spoken as name, age and level in one, since its content is spread over several
// elements.
Element chip(const Desktop& state, const Battery& battery, bool selected, Timestamp now) {
    return keyed(
        text_of(battery.node),
        filling({ui::Button{.press = when_ready(state, intent::FocusNode(battery.node)),
                            .look = ui::Button::ListItem,
                            .selected = selected,
                            .choice = true,
                            .padding = {10, 10},
                            .name = battery.name + ", " + battery_freshness(battery.reading, now) +
                                    battery_words(battery.reading)},
                 elements(column(5, row(7, device_icon(battery.icon, 24), battery_badge(battery.reading, 34)),
                                 heading(battery.name, 14),
                                 muted(battery_freshness(battery.reading, now), 12)))}));
}

}  // namespace

// Starts with the full node size and lays the map out anew with smaller nodes until it fits or 56
// is reached. An error of the model is returned as it is. At 56 the view is returned even if it
// doesn't fit, and the map is scrolled then.
Result<ViewState, ui_core::UiError> view_with_map(const Model& model, WindowSize window, Timestamp now) {
    constexpr std::int64_t smallest = 56;
    for (std::int64_t node = kMapNodePx;;) {
        auto view = model.view(window, now, static_cast<std::uint32_t>(node));
        if (!view || node == smallest) return view;
        // Takes the map to shrink in proportion to its nodes: with nodes of 100, a map 500 wide
        // and room for 400, the next try is 80. The tighter of width and height decides.
        // Multiplying comes first, for 400 / 500 alone would be 0 in integers.
        const std::int64_t fitting =
            std::min(node * map_width_px(window) / view->manager.width_px,
                     node * map_height_px(window) / used_rows(view->manager).height());
        if (fitting >= node) return view;
        // The next size is laid out and measured again, because the proportion is only an
        // estimate. Here `fitting` is below `node`, so the sizes go down and the loop ends at 56
        // at the latest.
        node = std::max(smallest, fitting);
    }
}

Element map_page(const Desktop& state, const ViewState& view) {
    const ui_core::ManagerView& manager = view.manager;
    if (manager.nodes.empty()) return panel(text("Grafikte gösterilecek kayıtlı cihaz yok."));
    std::optional<Element> banner;
    if (manager.banner_tr) banner = muted(*manager.banner_tr);
    std::optional<Element> selected;
    if (manager.selected) {
        // A selected node that isn't on the map still gets its controls, under a general title.
        const PositionedNode* node = find(manager, *manager.selected);
        selected = quick_controls(state, view, node ? node->display_name : "Hızlı kontroller");
    }
    return filling(column(12, std::move(banner), panel(map(state, view)), notice(state, manager),
                          question(state, manager), std::move(selected)));
}

// If what is selected has no battery, no chip is marked and no controls appear on this page.
Element battery_page(const Desktop& state, const ViewState& view, Timestamp now) {
    const std::vector<Battery> all = batteries(view);
    if (all.empty()) {
        return panel(column(7, heading("Pil bilgisi yok", 18),
                            muted("Cihazlardan pil ölçümü geldiğinde burada gösterilecek.")));
    }
    const std::optional<model::GraphNodeId>& selected = view.manager.selected;
    // Below a width of 365 the chips stand one below the other.
    const std::size_t in_row = state.window.width < 365 ? 1 : 2;
    Element page = filling(column(8));
    for (std::size_t first = 0; first < all.size(); first += in_row) {
        Element chips = filling({ui::Row{.spacing = 8}});
        std::optional<Element> controls;
        for (std::size_t i = first; i < first + in_row; ++i) {
            // Reached only by a last row that isn't full: of five batteries in rows of two, the
            // third row has one chip and a space that keeps it at half width. Without the break
            // the next line would read past the end.
            if (i == all.size()) {
                chips.children.push_back(filling({ui::Space()}));
                break;
            }
            const bool is_selected = selected == all[i].node;
            chips.children.push_back(chip(state, all[i], is_selected, now));
            chips.children.back().height = ui::kFill;  // as high as its neighbour
            // Remembered until the row is complete, so the controls come below both chips and not
            // between them.
            if (is_selected) controls = quick_controls(state, view, all[i].name);
        }
        page.children.push_back(std::move(chips));
        if (!controls) continue;
        // Set only here, so the controls on the map page don't carry this id.
        controls->id = kControlsInList;
        page.children.push_back(std::move(*controls));
    }
    return page;
}

}  // namespace pelisto::desktop
