#pragma once

#include "desktop/view_blocks.h"
#include "ui-core/setup.h"

#include <optional>

namespace pelisto::desktop {

// One step after the other, and below them all with their state: those that set up this desktop, or if the
// daemon knows none of them, those of the general guide.
Element setup_page(const Desktop& state, const std::optional<ui_core::SetupView>& guide);

}  // namespace pelisto::desktop
