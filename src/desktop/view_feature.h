#pragma once

#include "desktop/view_blocks.h"
#include "ipc/feature_screen.h"

// Screens that the daemon describes.
namespace pelisto::desktop {

// `screen` is null if the daemon has described none.
Element feature_screen(const Desktop& state, const ipc::ActionScope& scope, const ipc::FeatureScreen* screen);

// What an action asks for before it is carried out.
Element form(const Desktop& state, const Form& form);

}  // namespace pelisto::desktop
