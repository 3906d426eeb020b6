#pragma once

#include "base/names.h"
#include "ipc/desktop_snapshot.h"

#include <optional>
#include <string>
#include <string_view>

namespace pelisto::ipc {

// The answer to an action: {"ok":true}, or why it was refused.
struct ActionReply {
    bool ok = true;
    std::optional<std::string> error;

    static const json::Record json_table;
};

// The answer to a DesktopCommand that was carried out.
struct CommandDone {
    DesktopSnapshot snapshot;

    static const json::Record json_table;
};

// What people read when the daemon, or a part of it, takes too long.
inline constexpr std::string_view kTimedOut = "Yerel servis zamanında yanıt vermedi.";

inline constexpr std::string_view kTooLong = "snapshot exceeds frame limit";

}  // namespace pelisto::ipc
