#pragma once

#include "async/channel.h"
#include "async/task.h"
#include "cloud/repository.h"
#include "engine/account_context.h"
#include "engine/error.h"
#include "link/link_session.h"
#include "model/command.h"
#include "model/device.h"
#include "model/ids.h"

#include <memory>
#include <optional>

namespace pelisto::fleet {

// Leaves a command for another device, which has a minute to carry it out.
async::Task<engine::EngineResult<void>> send_command(cloud::FirestoreFleetRepository repository,
                                                     model::DeviceRecord local, model::DeviceId target,
                                                     model::CommandType type);

// A device that the links want woken, and who waits until the command is stored. All attempts for them have
// the same command while it lasts.
struct WakeRequest {
    model::DeviceId device;
    std::shared_ptr<std::optional<model::FleetCommand>> command;
    async::Reply<link::LinkResult<void>> reply;
};

// What the links call. It tries until the cloud has taken the wake. Links live longer than what works for the
// account, so the two have a queue between them: once its other end is gone, the links are told Closed.
link::WakeSender cloud_wake(async::Sender<WakeRequest> requests);

// Answers these requests one by one, until there can be no more.
async::Task<> send_wakes(engine::AccountContext account, async::Receiver<WakeRequest> requests);

}  // namespace pelisto::fleet
