#pragma once

#include "desktop/view_blocks.h"
#include "ui-core/view_state.h"

namespace pelisto::desktop {

// All devices as they stand around the person, to be moved by hand, and what can be done at once with the one
// that is selected.
Element map_page(const Desktop& state, const ui_core::ViewState& view);

// Only what has a battery, for a small window that stays open.
Element battery_page(const Desktop& state, const ui_core::ViewState& view, Timestamp now);

// The fleet with a map that the page has room for, as far as its nodes may shrink.
Result<ui_core::ViewState, ui_core::UiError> view_with_map(const Model& model, WindowSize window,
                                                           Timestamp now);

}  // namespace pelisto::desktop
