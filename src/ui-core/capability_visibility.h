#pragma once

#include "model/capability.h"
#include "model/modules.h"

namespace pelisto::ui_core {

// Whether people are shown a capability: not if it belongs to a module that is switched off.
bool capability_visible(const model::Capability& capability, const model::ModuleSet& enabled);

}  // namespace pelisto::ui_core
