#pragma once

#include "base/result.h"
#include "ui/modes.h"

#include <filesystem>
#include <optional>
#include <string>
#include <variant>
#include <vector>

namespace pelisto::desktop {

inline constexpr const char* kUsage =
    "pelisto-desktop [--mode desktop|popup|widget] [--render-proofs]\n"
    "Başsız PNG dizini için PELISTO_PROOF_DIR kullanın.\n";

// What the program is started for: one thing each time.
namespace order {

struct ShowUsage {
    bool operator==(const ShowUsage&) const = default;
};
struct OpenWindow {
    ui::Mode mode{};

    bool operator==(const OpenWindow&) const = default;
};
// The main window that the daemon has, which comes forward if it is open: for the entry of the desktop's
// menu.
struct ShowWindow {
    bool operator==(const ShowWindow&) const = default;
};
// Pictures of the window, for which no display is needed.
struct RenderProofs {
    std::filesystem::path directory;

    bool operator==(const RenderProofs&) const = default;
};
struct StartService {
    std::string command = "start";  // of the daemon: at each log-in it is "start-session"

    bool operator==(const StartService&) const = default;
};
struct StopService {
    bool operator==(const StopService&) const = default;
};

}  // namespace order

using Order = std::variant<order::ShowUsage, order::OpenWindow, order::ShowWindow, order::RenderProofs,
                           order::StartService, order::StopService>;

// Takes the arguments without the program's own name, and PELISTO_PROOF_DIR if it is set. The error is for
// people.
Result<Order, std::string> read_command_line(const std::vector<std::string>& arguments,
                                             const std::optional<std::string>& proof_directory);

}  // namespace pelisto::desktop
