/*
 * Builds the view from the cloud's lists in three steps that depend on each other. Devices come
 * first, sorted and without revoked ones; batteries follow, kept only if their reporter is among
 * those devices; this device's own readings are laid over last. The look-ups are binary searches,
 * so both lists must stay sorted by identifier throughout.
 */
#include "fleet/fleet_view.h"

#include "cloud/fleet_clock.h"

#include <algorithm>
#include <chrono>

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

// Goes on in steps, since time alone is no news. While the cloud hears of this device, nothing changes.
void keep_online(model::DeviceRecord& own, Timestamp now) {
    // If the cloud last saw this device at 09:00, nothing changes up to 09:10. At 09:13:20 it
    // counts as seen at 09:10, and so it stays until 09:15, so views made in between are equal.
    constexpr std::chrono::seconds kStep = std::chrono::minutes(5);
    if (now - own.fields.last_seen_at <= 2 * kStep) return;
    const std::int64_t seconds = now.unix_seconds();
    own.fields.last_seen_at = *Timestamp::from_unix(seconds - seconds % kStep.count());
}

void lay_over(const model::BatterySource& reading, const model::DeviceRecord& reporter, FleetView& view) {
    const Timestamp now = *view.updated_at;
    auto place = std::ranges::lower_bound(view.batteries, reading.id, {},
                                          [](const FleetBattery& battery) { return battery.source.id; });
    if (place == view.batteries.end() || place->source.id != reading.id) {
        // Put in at the lower bound, which keeps the list sorted for the next reading. The empty
        // entry is filled below.
        place = view.batteries.emplace(place);
    } else if (cloud::believed(place->source.fields.observed_at, now) >= reading.fields.observed_at) {
        // On a tie the stored reading stays. Its time goes through `believed` first, so that one
        // stamped hours ahead doesn't win for hours.
        return;
    }
    model::BatterySource source = reading;
    // The name comes from the cloud's entry, even if that has none; a source that was just put in
    // has none either.
    source.fields.custom_name = std::move(place->source.fields.custom_name);
    *place = {std::move(source), reading.is_fresh(reporter, now)};
}

}  // namespace

const FleetDevice* FleetView::device(const model::DeviceId& id) const {
    const auto found = std::ranges::lower_bound(devices, id, {}, id_of);
    return found != devices.end() && id_of(*found) == id ? &*found : nullptr;
}

FleetView fleet_view(std::span<const model::DeviceRecord> devices,
                     std::span<const model::BatterySource> batteries, Timestamp now, const OwnState& own) {
    FleetView view{.updated_at = now};
    view.devices.reserve(devices.size());
    for (const model::DeviceRecord* device : in_order(devices)) {
        if (device->fields.revoked) continue;
        model::DeviceRecord& shown = view.devices.emplace_back(*device).record;
        // Before the presence is worked out, which depends on when the device was last seen.
        if (shown.id == own.device) keep_online(shown, now);
        view.devices.back().presence = shown.presence(now);
    }
    view.batteries.reserve(batteries.size());
    for (const model::BatterySource* source : in_order(batteries)) {
        if (const FleetDevice* reporter = view.device(source->fields.reporter)) {
            view.batteries.push_back({*source, source->is_fresh(reporter->record, now)});
        }
    }
    // If this device is revoked or not listed, its readings are left out like those of any other.
    if (const FleetDevice* reporter = view.device(own.device)) {
        for (const auto& [id, reading] : own.readings) lay_over(reading, reporter->record, view);
    }
    return view;
}

}  // namespace pelisto::fleet
