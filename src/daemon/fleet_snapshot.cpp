/*
 * Turns the fleet engine's view into the snapshot and the capability trees that screens are built
 * from. fleet_snapshot() copies devices and batteries, then derives the links that are up from
 * those devices and the account. capability_trees() works on a finished snapshot and the toggles,
 * pairing devices with their own battery and accessories with the capabilities listed for them.
 */
#include "daemon/fleet_snapshot.h"

#include "model/device.h"

#include <algorithm>
#include <utility>

namespace pelisto::daemon {

using model::BatterySource;
using model::DeviceId;
using model::DeviceRecord;
using ui_core::FleetSnapshot;

namespace {

// A revoked device counts as missing. The pointer leads into the given vector, so it holds only as
// long as that isn't changed.
const DeviceRecord* find_device(const std::vector<DeviceRecord>& devices, const DeviceId& id) {
    const auto found = std::ranges::find_if(
        devices, [&](const DeviceRecord& each) { return each.id == id && !each.fields.revoked; });
    return found == devices.end() ? nullptr : &*found;
}

std::vector<model::FleetLink> active_links(const std::vector<DeviceRecord>& devices,
                                           const engine::AccountContext& account) {
    std::vector<model::FleetLink> links;
    // Without a link service, or once this device is revoked or gone from the list, no link is
    // reported.
    if (!account.link || !find_device(devices, account.local.id)) return links;
    for (const DeviceRecord& device : devices) {
        if (device.fields.revoked || device.id == account.local.id) continue;
        const auto link = account.link->connected(device.id);
        const auto path = link ? link->path() : std::nullopt;
        // A device without a connection and one whose connection has no path yet are both left
        // out.
        if (path) links.push_back({account.local.id, device.id, *path});
    }
    return links;
}

}  // namespace

FleetSnapshot fleet_snapshot(const fleet::FleetView& view, const engine::AccountContext& account,
                             std::vector<model::BatteryAlert> alerts) {
    FleetSnapshot snapshot{.alerts = std::move(alerts)};
    for (const fleet::FleetDevice& device : view.devices) {
        // Only the form meant for the local channel goes in, not the full record.
        snapshot.devices.push_back(model::for_local_channel(device.record));
    }
    for (const fleet::FleetBattery& battery : view.batteries) snapshot.batteries.push_back(battery.source);
    // Reads the devices just filled in, so it has to come after them.
    snapshot.active_links = active_links(snapshot.devices, account);
    return snapshot;
}

std::vector<model::DeviceCapabilityTree> capability_trees(const FleetSnapshot& fleet,
                                                          const model::CapabilityToggleState& toggles) {
    std::vector<model::DeviceCapabilityTree> trees;
    for (const DeviceRecord& device : fleet.devices) {
        const auto own = std::ranges::find_if(fleet.batteries, [&](const BatterySource& each) {
            return each.id.is_self() && each.fields.reporter == device.id;
        });
        // A device that hasn't reported a battery of its own still gets a tree, with null for the
        // battery.
        trees.push_back(model::DeviceCapabilityTree::for_device(
            device, own == fleet.batteries.end() ? nullptr : &*own, toggles));
    }
    for (const BatterySource& source : fleet.batteries) {
        if (source.id.is_self()) continue;
        const auto offered = fleet.accessory_capabilities.find(source.id);
        auto tree = model::DeviceCapabilityTree::for_accessory(
            source, offered == fleet.accessory_capabilities.end() ? model::CapabilitySet() : offered->second,
            toggles);
        // An accessory may yield no tree, and is then left out.
        if (tree) trees.push_back(*std::move(tree));
    }
    return trees;
}

}  // namespace pelisto::daemon
