#pragma once

#include "async/async.h"
#include "engine/account_context.h"
#include "engine/error.h"
#include "model/device.h"

#include <vector>

namespace pelisto::fleet {

// Makes this device known to its account, and gives all devices of it. Goes on trying while the cloud can't
// be reached. A device that was put out of the fleet stays out: its list says so. One that has lost the key
// by which the others know it has to begin anew, as another device: ReplacedKey.
async::Task<engine::EngineResult<std::vector<model::DeviceRecord>>> register_device(
    engine::AccountContext account);

}  // namespace pelisto::fleet
