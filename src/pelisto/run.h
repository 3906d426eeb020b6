#pragma once

#include "async/task.h"
#include "daemon/desktop_session.h"
#include "engine/error.h"
#include "pelisto/configuration.h"
#include "ui-core/release_profile.h"

#include <filesystem>
#include <memory>
#include <optional>

namespace pelisto::daemon {
class DesktopConsent;
}

namespace pelisto::program {

// The daemon, until a person or the system ends it. Where one is at work on that folder already, it is left
// to that one. Without a usable configuration it runs too, and tells why it can do nothing else. With an
// installation folder, the files of the cloud from there count.
async::Task<> run(std::filesystem::path data_folder, std::optional<std::filesystem::path> installation,
                  ui_core::ReleaseProfile profile);

// `consent` asks the person what other devices may do.
engine::EngineResult<daemon::DesktopSession> open_session(const Configuration& configuration,
                                                          const std::filesystem::path& data_folder,
                                                          ui_core::ReleaseProfile profile,
                                                          std::shared_ptr<daemon::DesktopConsent> consent);

}  // namespace pelisto::program
