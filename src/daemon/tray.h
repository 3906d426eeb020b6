#pragma once

#include "async/task.h"
#include "async/watch.h"
#include "engine/error.h"
#include "ipc/commands.h"
#include "ipc/state_document.h"
#include "platform/status_icon.h"

#include <filesystem>
#include <memory>

namespace pelisto::daemon {

// Shows Pelisto in the notification area of the desktop, with the lowest battery of the fleet, or who waits
// for the person's answer. A left click opens or closes the small window, a right click the main one. Ends
// well once the state document is gone. `sign` is the file of our picture.
async::Task<engine::EngineResult<void>> show_in_tray(async::WatchReader<ipc::StateDocument> document,
                                                     std::shared_ptr<ipc::Commands> commands,
                                                     std::filesystem::path sign);

// What the icon says for that state document.
platform::IconStatus tray_status(const ipc::StateDocument& document);

}  // namespace pelisto::daemon
