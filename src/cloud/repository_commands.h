#pragma once

#include "async/task.h"
#include "cloud/list_stream.h"
#include "cloud/repository.h"
#include "model/command.h"
#include "model/ids.h"

#include <string>

// Commands that one device leaves for another, which deletes each once it has carried it out.
namespace pelisto::cloud {

// May be repeated with the same command when the answer was lost: it is stored once. RuleDenied for a command
// of another device.
async::Task<CloudResult<void>> send_command(FirestoreFleetRepository repository, model::FleetCommand command);

// What the device has been asked and has neither carried out nor let expire, the oldest first. As the other
// streams (repository_reads.h), but a command goes from the list the moment it expires.
ListStream<model::FleetCommand> commands_for(FirestoreFleetRepository repository, model::DeviceId target);

// RuleDenied for a command to another device. One that is gone is no failure.
async::Task<CloudResult<void>> delete_command(FirestoreFleetRepository repository, std::string id);

}  // namespace pelisto::cloud
