#include "link/wakes.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace pelisto::link {
namespace {

using namespace std::chrono_literals;

constexpr Duration kPause = 30s;
constexpr Duration kUnaskedPause = 6min;
constexpr Duration kMostInAdvance = 1h;   // of the latter
constexpr Duration kLateHeartbeat = 10s;  // on a slow line
constexpr Duration kClockTolerance = 2s;  // of the cloud's, which tells whole seconds

// A device that stays where it is shows itself once a period. At any other time it has started, moved, or
// found back to the cloud.
bool has_come_back(Timestamp before, Timestamp now) {
    const Duration late = now - before - model::kHeartbeatPeriod;
    return before < now && (late < -kClockTolerance || late > kLateHeartbeat);
}

}  // namespace

bool Wakes::reserve(const model::DeviceId& device) {
    const async::Instant now = async::MonoClock::now();
    async::Instant& next = devices_[device].next;
    if (now < next) return false;
    next = now + kPause;
    return true;
}

// One that comes early delays those after it. So however often a device shows itself, it is woken no more
// often in a day than one that never does.
bool Wakes::reserve_unasked(const model::DeviceId& device) {
    const async::Instant now = async::MonoClock::now();
    Device& known = devices_[device];
    const Duration in_advance = std::exchange(known.is_expected, false) ? kMostInAdvance : 0s;
    if (now + in_advance < known.next_unasked) return false;
    known.next_unasked = std::max(known.next_unasked, now) + kUnaskedPause;
    return true;
}

void Wakes::follow(const std::vector<model::DeviceRecord>& devices) {
    std::map<model::DeviceId, Device> known;
    for (const model::DeviceRecord& device : devices) {
        Device& it = known[device.id] = devices_[device.id];
        it.is_expected |= has_come_back(it.last_seen, device.fields.last_seen_at);
        it.last_seen = device.fields.last_seen_at;
    }
    devices_ = std::move(known);
}

}  // namespace pelisto::link
