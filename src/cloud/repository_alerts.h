#pragma once

#include "async/task.h"
#include "base/time.h"
#include "cloud/repository.h"
#include "model/alert.h"
#include "model/ids.h"

#include <string>

// Battery alerts: the device that reports a battery raises and clears them; of all others exactly one claims
// an alert, shows it and says so.
//
// Whatever is to change an alert that isn't there does nothing, and is no failure. Each takes the time at
// which its caller decided.
namespace pelisto::cloud {

// False if one of this kind is still running for the source: it stays as it is, with its claim.
async::Task<CloudResult<bool>> raise_alert(FirestoreFleetRepository repository, model::BatteryAlert alert);

// Whether this device is now the one to show the alert. RuleDenied for any other device.
async::Task<CloudResult<bool>> claim_alert(FirestoreFleetRepository repository, std::string id,
                                           model::DeviceId device, Timestamp now);

// RuleDenied without the claim.
async::Task<CloudResult<void>> mark_alert_shown(FirestoreFleetRepository repository, std::string id,
                                                Timestamp now);

async::Task<CloudResult<void>> clear_alert(FirestoreFleetRepository repository, std::string id,
                                           Timestamp now);

}  // namespace pelisto::cloud
