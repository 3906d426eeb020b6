#include "fleet/fleet_view.h"

#include <algorithm>

namespace pelisto::fleet {

namespace {

const model::DeviceId& id_of(const FleetDevice& device) {
    return device.record.id;
}

// Pointers, since moving whole records about would cost more than all the rest.
template <class Record>
std::vector<const Record*> in_order(std::span<const Record> records) {
    std::vector<const Record*> ordered;
    ordered.reserve(records.size());
    for (const Record& record : records) ordered.push_back(&record);
    std::ranges::sort(ordered, {}, [](const Record* record) { return record->id; });
    return ordered;
}

}  // namespace

const FleetDevice* FleetView::device(const model::DeviceId& id) const {
    const auto found = std::ranges::lower_bound(devices, id, {}, id_of);
    return found != devices.end() && id_of(*found) == id ? &*found : nullptr;
}

FleetView fleet_view(std::span<const model::DeviceRecord> devices,
                     std::span<const model::BatterySource> batteries, Timestamp now) {
    FleetView view{.updated_at = now};
    view.devices.reserve(devices.size());
    for (const model::DeviceRecord* device : in_order(devices)) {
        if (!device->fields.revoked) view.devices.push_back({*device, device->presence(now)});
    }
    view.batteries.reserve(batteries.size());
    for (const model::BatterySource* source : in_order(batteries)) {
        if (const FleetDevice* reporter = view.device(source->fields.reporter)) {
            view.batteries.push_back({*source, source->is_fresh(reporter->record, now)});
        }
    }
    return view;
}

}  // namespace pelisto::fleet
