#pragma once

#include "async/task.h"
#include "base/time.h"
#include "cloud/list_stream.h"
#include "cloud/repository.h"
#include "model/alert.h"
#include "model/battery.h"
#include "model/command.h"
#include "model/device.h"

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// What is stored of the account. A document that can't be read is left out, with a warning.
namespace pelisto::cloud {

async::Task<CloudResult<std::vector<model::DeviceRecord>>> list_devices(FirestoreFleetRepository repository);
async::Task<CloudResult<std::vector<model::BatterySource>>> list_batteries(
    FirestoreFleetRepository repository);
async::Task<CloudResult<std::vector<model::BatteryAlert>>> list_alerts(FirestoreFleetRepository repository);

// The same for whoever began earlier.
async::Task<CloudResult<std::vector<model::BatterySource>>> read_batteries(
    FirestoreFleetRepository repository, std::uint64_t epoch);
async::Task<CloudResult<std::vector<model::BatteryAlert>>> read_alerts(FirestoreFleetRepository repository,
                                                                       std::uint64_t epoch);

// Of the last 30 days.
async::Task<CloudResult<std::optional<model::BatterySample>>> latest_battery_sample(
    FirestoreFleetRepository repository, model::SourceId source);

// From that moment on, the oldest first.
async::Task<CloudResult<std::vector<model::BatterySample>>> read_battery_history(
    FirestoreFleetRepository repository, model::SourceId source, Timestamp from);

// Nothing if there is none, or if it has expired.
async::Task<CloudResult<std::optional<model::FleetCommand>>> read_command(FirestoreFleetRepository repository,
                                                                          std::string id);

// The whole collection, read every five seconds and told when it differs. NetworkUnavailable and Conflict
// pass; any other failure ends the stream, as does a change of the account: with Unauthorized if there was no
// list yet. Two streams of alerts share what they read.
ListStream<model::DeviceRecord> devices(FirestoreFleetRepository repository);
ListStream<model::BatterySource> batteries(FirestoreFleetRepository repository);
ListStream<model::BatteryAlert> alerts(FirestoreFleetRepository repository);

}  // namespace pelisto::cloud
