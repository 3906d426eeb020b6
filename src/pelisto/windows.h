#pragma once

#include "async/async.h"
#include "daemon/ui_request.h"

#include <filesystem>
#include <optional>

namespace pelisto::program {

// Brings the windows of the desktop application forward as the daemon asks for them, each as a process of its
// own: one that is open already comes forward, and the small one closes where it is in front. Runs until the
// daemon is gone. The windows close when this ends or is dropped.
async::Task<> windows(async::Receiver<daemon::UiRequest> requests,
                      std::optional<std::filesystem::path> desktop_application);

}  // namespace pelisto::program
