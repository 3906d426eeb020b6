#include "link/wakes.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace pelisto::link {
namespace {

using namespace std::chrono_literals;

constexpr Duration kPause = 30s;
constexpr Duration kUnaskedPause = 6min;
constexpr Duration kEarlyPause = 5h;                  // on average...
constexpr Duration kMostInAdvance = 4 * kEarlyPause;  // ...but five may follow one another
constexpr Duration kLateHeartbeat = 10s;              // on a slow line
constexpr Duration kClockTolerance = 2s;              // of the cloud's, which tells whole seconds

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

void Wakes::failed(const model::DeviceId& device) {
    devices_[device].next = {};
    devices_[device].next_unasked = {};
    devices_[device].in_vain.pause = {};
}

bool Wakes::is_due(const model::DeviceId& device) {
    const async::Instant now = async::MonoClock::now();
    const Device& known = devices_[device];
    return known.is_expected && now >= known.next &&
           (now >= known.next_unasked || now + kMostInAdvance >= known.next_early);
}

bool Wakes::reserve_unasked(const model::DeviceId& device, bool is_there) {
    const async::Instant now = async::MonoClock::now();
    Device& known = devices_[device];
    known.in_vain.times = is_there ? known.in_vain.times + 1 : 0;
    known.is_expected |= known.in_vain.times == 2;  // so it doesn't only pass by, as it may have done before
    if (now < known.next) return false;
    if (now < known.next_unasked && !(is_there && now >= known.in_vain.next)) {
        if (!is_due(device)) return false;
        known.next_early = std::max(known.next_early, now) + kEarlyPause;
    }
    known.next_unasked = now + kUnaskedPause;
    known.is_expected = false;
    if (is_there) known.in_vain.pause = std::clamp(2 * known.in_vain.pause, kPause, kUnaskedPause);
    known.in_vain.next = now + known.in_vain.pause;
    return true;
}

void Wakes::linked(const model::DeviceId& device) {
    Device& known = devices_[device];
    known.is_expected = false;
    known.in_vain = {};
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
