#pragma once

#include "async/task.h"
#include "async/watch.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>
#include <system_error>

namespace pelisto::platform {

enum class IconClick : std::uint8_t { Left, Right };

// What each of them does, for a menu.
using IconClickNames = std::array<std::string, 2>;

struct IconStatus {
    std::string tooltip;
    bool needs_attention = false;  // until the person has seen to it

    bool operator==(const IconStatus&) const = default;
};

// Shows an icon in the notification area of the desktop (a StatusNotifierItem) and tells its clicks, until it
// is dropped. Where nobody shows such icons it waits for somebody who does. Ends with the reason where there
// is no session, and with the session. Without the file of its picture, it looks like any program. GNOME and
// Xfce show a menu of the clicks, which don't reach us there.
async::Task<std::error_code> show_status_icon(async::WatchReader<IconStatus> status,
                                              std::filesystem::path picture, IconClickNames names,
                                              std::function<void(IconClick)> clicked);

}  // namespace pelisto::platform
