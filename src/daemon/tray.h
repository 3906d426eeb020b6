#pragma once

#include "async/task.h"
#include "async/watch.h"
#include "engine/error.h"
#include "ipc/commands.h"
#include "ipc/state_document.h"

#include <memory>
#include <string>

namespace pelisto::daemon {

// Shows Pelisto in the notification area of the desktop, with the lowest battery of the fleet. A left click
// opens or closes the small window, a right click the main one. Ends well once the state document is gone.
async::Task<engine::EngineResult<void>> show_in_tray(async::WatchReader<ipc::StateDocument> document,
                                                     std::shared_ptr<ipc::Commands> commands);

// What the icon says for that state document.
std::string tray_tooltip(const ipc::StateDocument& document);

}  // namespace pelisto::daemon
