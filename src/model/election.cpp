/*
 * Picks one device of the fleet, for an alert or as the active one. The public methods differ in
 * which devices they admit and how they rank them; elect() does the rest, skips devices that are
 * not online and settles ties by identifier, so that the order of the list does not matter.
 * AlertElection goes by the stored interaction times, while LiveAlertElection prefers those in
 * reports_ and falls back on the stored ones.
 */
#include "model/election.h"

#include <compare>

namespace pelisto::model {
namespace {

constexpr KnownCapability kBatteryAlerts = "battery.alerts";

struct Rank {
    std::optional<Timestamp> interaction;  // one that is missing is older than any
    bool preferred = false;

    // Compares in the order of declaration: `preferred` decides only between equal interactions,
    // and an empty optional sorts below a filled one.
    friend auto operator<=>(const Rank&, const Rank&) = default;
};

// Of the devices that are online and have a rank the one with the highest, then the one with the smallest
// identifier.
template <class RankOf>
std::optional<DeviceId> elect(std::span<const DeviceRecord> devices, Timestamp now, RankOf rank_of) {
    const DeviceRecord* best = nullptr;
    std::optional<Rank> highest;
    for (const DeviceRecord& device : devices) {
        if (!device.is_online(now)) continue;
        const std::optional<Rank> rank = rank_of(device);
        // An empty `highest` is below any rank, so the first device with a rank gets in. Equality
        // with `highest` implies that a best device exists, as `rank` is not empty at that point;
        // this makes best->id valid.
        if (!rank || rank < highest || (rank == highest && best->id <= device.id)) continue;
        best = &device;
        highest = rank;
    }
    if (!best) return std::nullopt;
    return best->id;
}

bool is_phone(const DeviceRecord& device) {
    return device.fields.form_factor == FormFactor::Phone;
}

}  // namespace

std::optional<DeviceId> AlertElection::winner(std::span<const DeviceRecord> devices, Timestamp now) {
    return elect(devices, now, [](const DeviceRecord& device) -> std::optional<Rank> {
        if (!device.has(kBatteryAlerts)) return std::nullopt;
        return Rank{device.fields.last_interaction_at, is_phone(device)};
    });
}

std::optional<Timestamp> LiveAlertElection::interaction(const DeviceRecord& device) const {
    const auto report = reports_.find(device.id);
    if (report == reports_.end()) return device.fields.last_interaction_at;
    const std::uint64_t milliseconds = report->second.last_interaction_ms;
    // Compared while still unsigned, since a huge value could turn negative in the cast below.
    // Such a report counts as no interaction and does not fall back on the stored time.
    if (milliseconds > static_cast<std::uint64_t>(Timestamp::latest().unix_milliseconds()))
        return std::nullopt;
    return Timestamp::from_unix_milliseconds(static_cast<std::int64_t>(milliseconds));
}

std::optional<DeviceId> LiveAlertElection::active_device(std::span<const DeviceRecord> devices, Timestamp now,
                                                         const DeviceId& origin) const {
    return elect(devices, now, [&](const DeviceRecord& device) -> std::optional<Rank> {
        const bool shows_codes = device.has("sms.sink") || device.has("notifications.sink");
        // The origin may win without either capability.
        if (device.id != origin && !shows_codes) return std::nullopt;
        return Rank{interaction(device)};
    });
}

std::optional<DeviceId> LiveAlertElection::winner(std::span<const DeviceRecord> devices, Timestamp now,
                                                  KnownCapability capability,
                                                  const std::optional<DeviceId>& origin) const {
    const bool for_batteries = capability.text == kBatteryAlerts.text && !origin;
    return elect(devices, now, [&](const DeviceRecord& device) -> std::optional<Rank> {
        const bool is_origin = device.id == origin;
        if (!is_origin && !device.has(capability)) return std::nullopt;
        // Such a device must have a report and not be in do-not-disturb, the origin included. One
        // without this capability is admitted without a report.
        if (device.has("presence.live")) {
            const auto report = reports_.find(device.id);
            if (report == reports_.end() || report->second.do_not_disturb) return std::nullopt;
        }
        // For battery alerts without an origin a phone wins a tie, otherwise the origin does. A
        // later interaction beats both.
        return Rank{interaction(device), for_batteries ? is_phone(device) : is_origin};
    });
}

}  // namespace pelisto::model
