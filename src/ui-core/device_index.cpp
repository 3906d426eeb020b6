/*
 * Builds an ordered lookup from device id to borrowed record, and searches it.
 */
#include "ui-core/device_index.h"

namespace pelisto::ui_core {

using model::DeviceRecord;

DeviceIndex index_devices(std::span<const DeviceRecord> devices) {
    DeviceIndex index;
    for (const DeviceRecord& device : devices) {
        // The check runs before emplace, so a revoked record cannot take the place of a later one
        // with its id.
        if (!device.fields.revoked) index.emplace(device.id, &device);
    }
    return index;
}

const DeviceRecord* find_device(const DeviceIndex& devices, const model::DeviceId& id) {
    const auto found = devices.find(id);
    return found == devices.end() ? nullptr : found->second;
}

}  // namespace pelisto::ui_core
