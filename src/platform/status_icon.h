#pragma once

#include "async/watch.h"
#include "platform/system_error.h"

#include <cstdint>
#include <functional>
#include <string>

namespace pelisto::platform {

enum class IconClick : std::uint8_t { Left, Right };

// Shows an icon in the notification area of the desktop (a StatusNotifierItem) and tells its clicks, until
// the watch of its tooltip is gone. Where nobody shows such icons it waits for somebody who does. Fails
// without a session bus, and when the session ends.
async::Task<SystemResult<void>> show_status_icon(async::WatchReader<std::string> tooltip,
                                                 std::function<void(IconClick)> clicked);

}  // namespace pelisto::platform
