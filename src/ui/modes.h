#pragma once

#include "base/names.h"

#include <cstdint>

// What a person chooses about the whole window.
namespace pelisto::ui {

// The three faces of the window: the pages of the devices, the map of them all, and their batteries. Also how
// large it opens.
enum class Mode : std::uint8_t { Desktop, Popup, Widget };
constexpr auto json_names(Mode) {
    return json::names("desktop", "popup", "widget");
}

enum class SurfaceMode : std::uint8_t { Material, Glass };
constexpr auto json_names(SurfaceMode) {
    return json::names("material", "glass");
}

// System is whatever the desktop has, and light if it says nothing.
enum class ColorMode : std::uint8_t { System, Light, Dark };
constexpr auto json_names(ColorMode) {
    return json::names("system", "light", "dark");
}

}  // namespace pelisto::ui
