#pragma once

#include "async/watch.h"
#include "engine/account_feature.h"
#include "ui-core/preferences.h"

namespace pelisto::daemon {

// Has a feature follow what the person switches on and off while it runs, without knowing of it: it runs only
// while its module is on, sees no capability that is off, and is started again when others of this device
// count for it. Features that belong to no module are given back as they are.
engine::AccountFeature follow_preferences(engine::AccountFeature feature,
                                          const async::WatchReader<ui_core::Preferences>& preferences);

}  // namespace pelisto::daemon
