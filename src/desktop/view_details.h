#pragma once

#include "desktop/view_blocks.h"
#include "ui-core/view_state.h"

namespace pelisto::desktop {

// All about one device or accessory. `compact`: it takes the place of the list, and leads back to it.
Element details_page(const Desktop& state, const ui_core::ViewState& view,
                     const ui_core::DeviceDetail& detail, bool compact, Timestamp now);

}  // namespace pelisto::desktop
