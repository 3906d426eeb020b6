/*
 * Offers the settings as a page drawn from state and view.
 */
#pragma once

#include "desktop/view_blocks.h"
#include "ui-core/view_state.h"

namespace pelisto::desktop {

Element settings_page(const Desktop& state, const ui_core::ViewState& view);

}  // namespace pelisto::desktop
