#pragma once

#include "desktop/view_blocks.h"
#include "ui-core/view_state.h"

namespace pelisto::desktop {

// All devices and accessories, and the details of the one that is selected: beside them, or in their place
// where the window is narrow.
Element fleet_page(const Desktop& state, const ui_core::ViewState& view, Timestamp now);

}  // namespace pelisto::desktop
