#pragma once

#include "model/device.h"
#include "model/ids.h"

#include <map>
#include <span>

namespace pelisto::ui_core {

// Devices by their identifiers, without revoked ones. Of several records of one device the first one counts.
// Borrows the records.
using DeviceIndex = std::map<model::DeviceId, const model::DeviceRecord*>;

DeviceIndex index_devices(std::span<const model::DeviceRecord> devices);

// Null for a device that is not among them.
const model::DeviceRecord* find_device(const DeviceIndex& devices, const model::DeviceId& id);

}  // namespace pelisto::ui_core
