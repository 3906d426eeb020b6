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

const PositionedNode* find(const ui_core::ManagerView& map, const model::GraphNodeId& node) {
    const auto found = std::ranges::find(map.nodes, node, &PositionedNode::id);
    return found == map.nodes.end() ? nullptr : &*found;
}

// What can be done at once with the selected node.
Element quick_controls(const Desktop& state, const ViewState& view, std::string title) {
    const ui_core::ManagerView& map = view.manager;
    const PositionedNode* node = find(map, *map.selected);
    std::optional<Element> battery;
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
    if (switches.empty() && map.coming_soon.empty())
        switches.push_back(muted("Bu cihaz hızlı kontrol bildirmiyor."));
    return keyed("quick " + text_of(*map.selected),
                 panel(column(10,
                              row(8, filling(heading(std::move(title), 18)),
                                  control("Kapat", when_ready(state, intent::ClearFocus()))),
                              std::move(battery), std::move(switches), coming_soon(map.coming_soon)),
                       state.transition.radius_scale()));
}

// ---- The map ----

// Lies over a node: shows its name, and lets the keyboard select it. The pointer is left to the board below.
Element overlay(const Desktop& state, const PositionedNode& node) {
    Element name{ui::Text{.text = node.display_name, .size = 11, .centered = true}};
    Element label{ui::Box(), elements(filling(std::move(name)))};
    label.height = ui::pixels(name_height_px(node));
    Element space{ui::Space()};
    space.height = ui::kFill;
    Element button{ui::Button{.press = when_ready(state, intent::FocusNode(node.id)),
                              .look = ui::Button::Bare,
                              .padding = {0, 0},
                              .keyboard_only = true},
                   elements(column(0, std::move(space), filling(std::move(label))))};
    button.width = ui::pixels(static_cast<int>(node.size_px));
    button.height = ui::pixels(static_cast<int>(node.size_px) + kNameOverhangPx);
    return keyed(text_of(node.id), {ui::Pin{static_cast<int>(node.x_px), static_cast<int>(node.y_px)},
                                    elements(std::move(button))});
}

Element map(const Desktop& state, const ViewState& view) {
    const auto width = static_cast<int>(view.manager.width_px);
    const auto height = static_cast<int>(view.manager.height_px);
    Element board{map_board(state, view)};
    board.width = ui::pixels(width);
    board.height = ui::pixels(height);
    Element stack{ui::Stack(), elements(std::move(board))};
    for (const PositionedNode& node : view.manager.nodes) stack.children.push_back(overlay(state, node));

    const int others = view.manager.selected ? 268 : 164;  // what else stands on the page
    const int room = std::max(220, static_cast<int>(state.window.height) - others);
    Element area =
        keyed("map area", filling({ui::Scroll{.gap = 0,
                                              .overlay = true,
                                              .horizontal = width > static_cast<int>(state.window.width) - 80,
                                              .tight = true},
                                   elements(std::move(stack))}));
    area.height = ui::pixels(std::min(height, room));
    return area;
}

std::vector<Element> notice(const Desktop& state, const ui_core::ManagerView& map) {
    if (!map.notice) return {};
    std::optional<Element> undo;
    if (map.notice->undo) undo = control("Geri al", when_ready(state, intent::UndoArrangement()));
    return elements(muted(map.notice->text_tr), std::move(undo));
}

std::vector<Element> question(const Desktop& state, const ui_core::ManagerView& map) {
    if (!map.confirm) return {};
    return elements(muted(map.confirm->text_tr),
                    row(8, control("Kaldır", when_ready(state, intent::Unplace(map.confirm->device))),
                        control("Vazgeç", when_ready(state, intent::CancelDrag()))));
}

// ---- Batteries ----

struct Battery {
    model::GraphNodeId node;
    const std::string& name;
    ui_core::DeviceIcon icon;
    const ui_core::BatteryView& reading;
};

std::vector<Battery> batteries(const ViewState& view) {
    std::vector<Battery> all;
    for (const auto& device : view.devices) {
        if (device.battery) all.push_back({device.id, device.name, device.icon, *device.battery});
    }
    for (const auto& accessory : view.accessories)
        all.push_back({accessory.id, accessory.name, accessory.icon, accessory.battery});
    return all;
}

Element chip(const Desktop& state, const Battery& battery, bool selected, Timestamp now) {
    return keyed(
        text_of(battery.node),
        filling({ui::Button{.press = when_ready(state, intent::FocusNode(battery.node)),
                            .look = ui::Button::ListItem,
                            .selected = selected,
                            .padding = {10, 10}},
                 elements(column(5, row(7, device_icon(battery.icon, 24), battery_badge(battery.reading, 34)),
                                 heading(battery.name, 14),
                                 muted(battery_freshness(battery.reading, now), 12)))}));
}

}  // namespace

Element map_page(const Desktop& state, const ViewState& view) {
    const ui_core::ManagerView& manager = view.manager;
    if (manager.nodes.empty()) return panel(text("Grafikte gösterilecek kayıtlı cihaz yok."));
    std::optional<Element> banner;
    if (manager.banner_tr) banner = muted(*manager.banner_tr);
    std::optional<Element> selected;
    if (manager.selected) {
        const PositionedNode* node = find(manager, *manager.selected);
        selected = quick_controls(state, view, node ? node->display_name : "Hızlı kontroller");
    }
    return filling(column(12, std::move(banner), panel(map(state, view)), notice(state, manager),
                          question(state, manager), std::move(selected)));
}

Element battery_page(const Desktop& state, const ViewState& view, Timestamp now) {
    const std::vector<Battery> all = batteries(view);
    if (all.empty()) {
        return panel(column(7, heading("Pil bilgisi yok", 18),
                            muted("Cihazlardan pil ölçümü geldiğinde burada gösterilecek.")));
    }
    const std::optional<model::GraphNodeId>& selected = view.manager.selected;
    const std::size_t in_row = state.window.width < 365 ? 1 : 2;
    Element page = filling(column(8));
    for (std::size_t first = 0; first < all.size(); first += in_row) {
        Element chips = filling({ui::Row{.spacing = 8}});
        std::optional<Element> controls;
        for (std::size_t i = first; i < first + in_row; ++i) {
            if (i == all.size()) {
                chips.children.push_back(filling({ui::Space()}));
                break;
            }
            const bool is_selected = selected == all[i].node;
            chips.children.push_back(chip(state, all[i], is_selected, now));
            chips.children.back().height = ui::kFill;  // as high as its neighbour
            if (is_selected) controls = quick_controls(state, view, all[i].name);
        }
        page.children.push_back(std::move(chips));
        if (controls) page.children.push_back(std::move(*controls));
    }
    return page;
}

}  // namespace pelisto::desktop
