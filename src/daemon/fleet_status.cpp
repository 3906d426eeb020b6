/*
 * Fills the state document's devices, batteries and summary from the fleet view. Devices are
 * listed with their presence and counted when not online; batteries are matched to the device that
 * reported them, which supplies what their name and icon need. Only fresh readings shape the
 * summary's charging flag and lowest level, while stale ones are still listed.
 */
#include "daemon/fleet_status.h"

#include "model/battery.h"
#include "model/device.h"

#include <algorithm>
#include <utility>

namespace pelisto::daemon {

using ipc::BatteryStatus;
using model::BatterySource;
using model::DeviceRecord;
using ui_core::DeviceIcon;

namespace {

DeviceIcon icon_of(const BatterySource& source, const DeviceRecord& reporter) {
    // A device's own battery wears the icon of its form factor. The cast goes by number, so the
    // form factors must keep the same values as their icons in DeviceIcon.
    if (source.id.is_self()) return static_cast<DeviceIcon>(reporter.fields.form_factor);
    if (!source.fields.accessory_type) return DeviceIcon::Other;
    switch (*source.fields.accessory_type) {
        case model::AccessoryType::Earbuds: return DeviceIcon::Earbuds;
        case model::AccessoryType::Headset: return DeviceIcon::Headphones;
        case model::AccessoryType::Mouse: return DeviceIcon::Mouse;
        case model::AccessoryType::Keyboard: return DeviceIcon::Keyboard;
        case model::AccessoryType::Gamepad: return DeviceIcon::Gamepad;
        case model::AccessoryType::Stylus: return DeviceIcon::Stylus;
        case model::AccessoryType::Watch: return DeviceIcon::Watch;
        case model::AccessoryType::Other: break;
    }
    return DeviceIcon::Other;
}

BatteryStatus status_of(const fleet::FleetBattery& battery, const DeviceRecord& reporter) {
    const BatterySource& source = battery.source;
    // Online and stale are opposites here, both taken from whether the reading is fresh, not from
    // the reporter's presence.
    BatteryStatus status{.id = source.id,
                         .display_name = source.display_name(&reporter),
                         .icon = icon_of(source, reporter),
                         .reporter = reporter.id,
                         .stale = !battery.fresh,
                         .lowest_level = source.lowest_level(),
                         .online = battery.fresh,
                         .charging = source.is_charging()};
    for (const model::BatteryComponent& component : source.fields.components) {
        status.components.push_back({component.role, component.level_percent, component.charge_state});
    }
    return status;
}

}  // namespace

void add_fleet_status(const fleet::FleetView& view, ipc::StateDocument& document) {
    for (const fleet::FleetDevice& device : view.devices) {
        const bool online = device.presence == model::DevicePresence::Online;
        document.devices.push_back(
            {device.record.id, device.record.display_name(), online, device.record.fields.last_seen_at});
        // Adds to the count already in the document, as the lists are appended to, so a second
        // call on the same document would count devices twice.
        if (!online) ++document.summary.offline_count;
    }
    for (const fleet::FleetBattery& battery : view.batteries) {
        const auto reporter =
            std::ranges::find(view.devices, battery.source.fields.reporter,
                              [](const fleet::FleetDevice& each) { return each.record.id; });
        // Without the reporter's record there is nothing to take a name or an icon from, so the
        // battery is skipped.
        if (reporter == view.devices.end()) continue;
        BatteryStatus status = status_of(battery, reporter->record);
        if (battery.fresh) {
            ipc::FleetSummary& summary = document.summary;
            summary.charging |= status.charging;
            if (status.lowest_level) {
                // The first level stands for the missing minimum: with 40 and then 70, the steps
                // are min(40, 40) = 40 and min(70, 40) = 40. A battery without a level leaves the
                // minimum as it is.
                summary.lowest_level =
                    std::min(*status.lowest_level, summary.lowest_level.value_or(*status.lowest_level));
            }
        }
        // Moves the status away, so the summary has to be done with it by now.
        document.batteries.push_back(std::move(status));
    }
}

}  // namespace pelisto::daemon
