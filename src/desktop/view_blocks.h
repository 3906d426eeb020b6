#pragma once

#include "desktop/state.h"
#include "ui-core/coming_soon.h"
#include "ui/element.h"

#include <optional>
#include <string>
#include <utility>
#include <vector>

// What all pages are made of: the sizes and distances of the whole application.
namespace pelisto::desktop {

using ui::ColorRole;
using ui::Element;

// ---- Texts ----

Element text(std::string text, int size = 16);
Element heading(std::string text, int size);
Element muted(std::string text, int size = 14);

// ---- Cards ----

Element panel(Element content, float radius_scale = 1);
Element panel(Element content, const ui_core::Tone& tone);
Element panel(Element content, ColorRole role);

// Of what has gone wrong, or can't be undone.
inline constexpr ui_core::Tone kErrorTone{
    .tint = ColorRole::ErrorContainer, .tint_alpha = 0.16F, .accent = ColorRole::Error};

// ---- Controls ----

// Disabled without a message.
Element control(std::string label, std::optional<ui::Message> press, bool primary = false);
// One of several things, of which one holds.
Element choice(std::string label, std::optional<ui::Message> press, bool holds);
Element toggle(std::string label, bool on, std::optional<ui::Message> press);

// The message of a control that would change something: none while that isn't possible.
std::optional<ui::Message> when_ready(const Desktop& state, ui::Message message);
std::optional<ui::Message> when_ready(const Desktop& state, ui_core::Intent intent);

// ---- Several elements ----

// Elements one after the other. An optional one may be missing, and a list of them adds each.
template <class... Parts>
std::vector<Element> elements(Parts&&... parts) {
    std::vector<Element> all;
    all.reserve(sizeof...(Parts));
    const auto add = [&all]<class Part>(Part&& part) {
        if constexpr (requires { part.has_value(); }) {
            if (part) all.push_back(*std::forward<Part>(part));
        } else if constexpr (requires { part.begin(); }) {
            for (Element& each : part) all.push_back(std::move(each));
        } else {
            all.push_back(std::forward<Part>(part));
        }
    };
    (add(std::forward<Parts>(parts)), ...);
    return all;
}
template <class... Parts>
Element column(int spacing, Parts&&... parts) {
    return {ui::Column{spacing}, elements(std::forward<Parts>(parts)...)};
}
template <class... Parts>
Element row(int spacing, Parts&&... parts) {  // in the middle from top to bottom
    return {ui::Row{spacing, true}, elements(std::forward<Parts>(parts)...)};
}
template <class... Parts>
Element wrap(int spacing, Parts&&... parts) {
    return {ui::Wrap{spacing}, elements(std::forward<Parts>(parts)...)};
}

Element filling(Element element);  // from left to right
Element keyed(std::string key, Element element);

// A part of a page that is scrolled by itself. The key keeps its place.
Element scroll(std::string key, Element content);

// ---- Blocks that several pages have ----

// What is announced; none if nothing is.
std::optional<Element> coming_soon(const std::vector<ui_core::ComingSoon>& announced);

}  // namespace pelisto::desktop
