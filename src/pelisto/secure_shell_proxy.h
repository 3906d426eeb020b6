#pragma once

#include "async/task.h"
#include "base/result.h"
#include "model/ids.h"

#include <string>

namespace pelisto::program {

// Stands between an SSH client, on standard input and output, and the secure shell of another device, which
// the daemon reaches. Ends with the other side, whatever standard input may still bring.
async::Task<Result<void, std::string>> proxy_stdio(model::DeviceId peer);

}  // namespace pelisto::program
