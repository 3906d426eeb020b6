/*
 * Makes up devices and batteries for benchmarks, the same ones for the same count and time. For
 * each device the constructor adds its record and, through add, three battery sources. A count of
 * 0 leaves both lists empty.
 */
#pragma once

#include "base/time.h"
#include "model/battery.h"
#include "model/device.h"
#include "model/ids_testing.h"

#include <string>
#include <utility>
#include <vector>

namespace pelisto {

// So many devices, each with a battery of its own and two accessories.
struct Household {
    Household(int count, Timestamp now) : seen(now) {
        for (int i = 1; i <= count; ++i) {
            const model::DeviceId id = model::device_id(i);
            const std::string name = "Device " + std::to_string(i);
            devices.push_back({id, {.name = name, .app_version = "1", .last_seen_at = now}});
            add(model::SourceId::for_device(id), {.reporter = id, .name = name});
            // Gives no number twice: device 1 has accessories 2 and 3, device 2 has 4 and 5.
            for (const int accessory : {2 * i, 2 * i + 1}) {
                add(model::accessory_id(accessory), {.reporter = id,
                                                     .kind = model::SourceKind::Accessory,
                                                     .accessory_type = model::AccessoryType::Mouse,
                                                     .name = "Mouse"});
            }
        }
    }
    // Sets the components and the time itself, replacing what the caller passed in them. It reads
    // seen, which is set before the constructor's body runs.
    void add(const model::SourceId& id, model::BatteryFields fields) {
        fields.components = {{.level_percent = 50, .charge_state = model::ChargeState::Discharging}};
        fields.observed_at = seen;
        batteries.push_back({id, std::move(fields)});
    }

    Timestamp seen;
    std::vector<model::DeviceRecord> devices;
    std::vector<model::BatterySource> batteries;
};

}  // namespace pelisto
