/*
 * Makes the small elements that pages are put together from: texts, panels, buttons, scroll areas
 * and a list of announcements. Elements are taken by value and handed back changed, so calls can
 * be nested, as scroll() does with keyed() and filling(). Callers may change the result further,
 * so the kind of node a function returns is part of what they rely on.
 */
#include "desktop/view_blocks.h"

#include <cstddef>

namespace pelisto::desktop {

Element text(std::string text, int size) {
    return {ui::Text{.text = std::move(text), .size = size}};
}
Element heading(std::string text, int size) {
    return {ui::Text{.text = std::move(text), .size = size, .semibold = true}};
}
Element muted(std::string text, int size) {
    return {ui::Text{.text = std::move(text), .size = size, .muted = true}};
}

Element panel(Element content, float radius_scale) {
    return filling({ui::Panel{.radius_scale = radius_scale}, elements(std::move(content))});
}
Element panel(Element content, const ui_core::Tone& tone) {
    return filling({ui::Panel{.tone = tone}, elements(std::move(content))});
}
Element panel(Element content, ColorRole role) {
    return filling({ui::Panel{.padding = {16, 16}, .role = role}, elements(std::move(content))});
}

// Without a message to press, the button is still made but has nothing to send.
Element control(std::string label, std::optional<ui::Message> press, bool primary) {
    return {ui::Button{.press = std::move(press), .selected = primary}, elements(text(std::move(label), 14))};
}
Element choice(std::string label, std::optional<ui::Message> press, bool holds) {
    Element element = control(std::move(label), std::move(press), holds);
    std::get<ui::Button>(element.node).choice = true;
    return element;
}
Element toggle(std::string label, bool on, std::optional<ui::Message> press) {
    return {ui::Toggle{std::move(label), on, std::move(press)}};
}

std::optional<ui::Message> when_ready(const Desktop& state, ui::Message message) {
    if (!state.is_ready()) return std::nullopt;
    return message;
}
std::optional<ui::Message> when_ready(const Desktop& state, ui_core::Intent intent) {
    // Naming ui::Message leads to the overload above, so readiness is decided in one place.
    return when_ready(state, ui::Message(ui::message::Intent(std::move(intent))));
}

Element filling(Element element) {
    element.width = ui::kFill;
    return element;
}
Element keyed(std::string key, Element element) {
    element.key = std::move(key);
    return element;
}

Element scroll(std::string key, Element content) {
    // The content is the first child, which callers such as scrolled_together() in the window's
    // code rely on.
    Element element = keyed(std::move(key), filling({ui::Scroll(), elements(std::move(content))}));
    element.height = ui::kFill;
    return element;
}

std::optional<Element> coming_soon(const std::vector<ui_core::ComingSoon>& announced) {
    std::vector<Element> entries;
    for (const ui_core::ComingSoon& each : announced) {
        if (!each.coming_soon) continue;
        entries.push_back(filling({ui::Box{.padding = {3, 0}},
                                   elements(column(2, muted(each.category, 12), text(each.title, 14)))}));
    }
    if (entries.empty()) return std::nullopt;
    // The loop below takes two entries at a time. Three get an empty fourth, which keeps i + 1 in
    // range and gives the last row two parts like the others.
    if (entries.size() % 2 != 0) entries.push_back(filling({ui::Space()}));
    Element list = column(7, heading("Yakında", 18));
    for (std::size_t i = 0; i < entries.size(); i += 2) {
        list.children.push_back(
            {ui::Row{.spacing = 12}, elements(std::move(entries[i]), std::move(entries[i + 1]))});
    }
    return panel(std::move(list), ColorRole::SurfaceContainerLow);
}

}  // namespace pelisto::desktop
