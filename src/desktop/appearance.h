#pragma once

#include "base/names.h"
#include "base/result.h"
#include "ui/modes.h"

#include <string>

namespace pelisto::desktop {

// How the person wants the window to look, kept in the file "appearance.json" of this machine.
struct Appearance {
    ui::ColorMode color = ui::ColorMode::System;
    ui::SurfaceMode surface = ui::SurfaceMode::Material;

    bool operator==(const Appearance&) const = default;
    static const json::Record json_table;
};

// Both wait for the disk, and fail with a text to show. Where there is no file yet, nothing has been chosen.
Result<Appearance, std::string> load_appearance();
Result<void, std::string> save_appearance(const Appearance& appearance);

}  // namespace pelisto::desktop
