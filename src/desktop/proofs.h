#pragma once

#include "base/result.h"
#include "ipc/desktop_snapshot.h"

#include <filesystem>
#include <string>

namespace pelisto::desktop {

// Draws nine screens of the application, as they are for this fleet, into PNG files of the folder. Needs
// Toolkit, and no display. Goes on after a failure; the error has a line for each.
Result<void, std::string> render_proofs(const ipc::DesktopSnapshot& snapshot, ui_core::ReleaseProfile profile,
                                        const std::filesystem::path& directory);

}  // namespace pelisto::desktop
