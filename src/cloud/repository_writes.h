#pragma once

#include "async/task.h"
#include "base/time.h"
#include "cloud/repository.h"
#include "model/battery.h"
#include "model/device.h"

#include <cstdint>
#include <optional>
#include <string>

// What a device writes of itself and of the batteries that it reports, and what a person changes of others.
namespace pelisto::cloud {

// ---- This device's own: RuleDenied for any other, before anything is sent ----

// Registers the device, or renews what has changed. What the account knows better stays: the custom name, the
// time of its creation, whether it is revoked, later times, and a push token if the record has none.
// RuleDenied if it has been registered with another key.
async::Task<CloudResult<void>> upsert_device(FirestoreFleetRepository repository, model::DeviceRecord record);

// NotFound if the device isn't registered, NetworkUnavailable if it has been. A revoked one writes nothing.
async::Task<CloudResult<void>> heartbeat(FirestoreFleetRepository repository, model::DeviceId device,
                                         Timestamp seen, std::optional<Timestamp> interaction);

async::Task<CloudResult<void>> set_push_token(FirestoreFleetRepository repository, model::DeviceId device,
                                              std::string token);

// StaleReading if a later one is stored.
async::Task<CloudResult<void>> publish_battery(FirestoreFleetRepository repository,
                                               model::BatterySource source);

// Adds a point to the source's history; one that is already there stays.
async::Task<CloudResult<void>> append_battery_sample(FirestoreFleetRepository repository,
                                                     model::BatterySample sample);

// ---- Anybody's ----

// Without a name, the reported one shows again. A device's own battery bears the device's name: InvalidInput.
async::Task<CloudResult<void>> rename_device(FirestoreFleetRepository repository, model::GraphNodeId target,
                                             std::optional<std::string> name);

// Puts a device out of the fleet.
async::Task<CloudResult<void>> revoke_device(FirestoreFleetRepository repository, model::DeviceId device);

// Deletes the batteries that a device reports, as far as that succeeds, with many requests for each.
async::Task<> delete_batteries_of(FirestoreFleetRepository repository, model::DeviceId device);

// Deletes a source with its history and its alerts. A source that is already gone is no failure: whatever is
// left of it goes. With a reporter, nothing happens to a source that another device has taken over: false.
async::Task<CloudResult<bool>> delete_battery_at(FirestoreFleetRepository repository, model::SourceId source,
                                                 std::optional<model::DeviceId> reporter,
                                                 std::uint64_t epoch);

// Sets one field of a document that exists, whoever it belongs to.
async::Task<CloudResult<void>> patch(FirestoreFleetRepository repository, std::string collection,
                                     std::string id, std::string field, json::Value value);

}  // namespace pelisto::cloud
