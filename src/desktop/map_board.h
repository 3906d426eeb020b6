#pragma once

#include "desktop/state.h"
#include "ui-core/view_state.h"
#include "ui/board.h"

namespace pelisto::desktop {

// The name of a node reaches so far below it, and belongs to it.
inline constexpr int kNameOverhangPx = 8;

// The map of devices as a drawing whose nodes can be selected and moved.
ui::Board map_board(const Desktop& state, const ui_core::ViewState& view);

}  // namespace pelisto::desktop
