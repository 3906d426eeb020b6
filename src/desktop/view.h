#pragma once

#include "desktop/state.h"
#include "ui/element.h"

namespace pelisto::desktop {

// All that the window shows.
ui::Element view(const Desktop& state, Timestamp now);

}  // namespace pelisto::desktop
