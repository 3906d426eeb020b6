#pragma once

#include "async/task.h"

#include <string>

namespace pelisto::platform {

// Shows a web address in the browser that the person has chosen for the desktop. Ends with false as soon as
// that fails; else when the browser goes on by itself, or is closed again: no need to wait for it. The
// browser stays open when this is dropped.
async::Task<bool> open_in_browser(std::string address);

}  // namespace pelisto::platform
