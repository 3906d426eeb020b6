#pragma once

#include "base/names.h"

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

// What people read when the daemon, or a part of it, takes too long.
inline constexpr std::string_view kTimedOut = "Yerel servis zamanında yanıt vermedi.";

inline constexpr std::string_view kTooLong = "snapshot exceeds frame limit";

}  // namespace pelisto::ipc
