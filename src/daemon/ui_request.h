#pragma once

#include "async/channel.h"
#include "base/result.h"

#include <string>

namespace pelisto::daemon {

// Asks the program's entry to bring a window of the desktop application forward, and awaits how that went.
struct UiRequest {
    async::Reply<Result<void, std::string>> reply;  // or a text for people
    bool popup = false;                             // the small window in place of the main one
};

}  // namespace pelisto::daemon
