#pragma once

#include "async/async.h"
#include "engine/account_context.h"
#include "engine/error.h"
#include "fleet/account_session.h"
#include "fleet/commands.h"
#include "fleet/fleet_handle.h"
#include "model/device.h"

#include <vector>

namespace pelisto::fleet {

// Keeps this device and its account in step while the account is there: registers the device, follows
// devices, batteries and alerts, writes what this device reads of batteries, and carries out what it is asked
// for. `shown` is the list that the account's features see. Ends only with what went wrong. Everything but
// the two queue ends has to outlive it.
async::Task<engine::EngineError> fleet_loop(Workplace& workplace, const engine::AccountContext& account,
                                            async::Watch<std::vector<model::DeviceRecord>>& shown,
                                            async::Receiver<Event> events,
                                            async::Sender<CommandRequest> commands);

}  // namespace pelisto::fleet
