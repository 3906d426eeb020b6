#include "link/wakes.h"

#include <algorithm>
#include <chrono>

namespace pelisto::link {
namespace {

using namespace std::chrono_literals;

constexpr Duration kPause = 30s;
constexpr Duration kUnaskedPause = 6min;
constexpr Duration kShare = 356s;         // of a day, for each wake: with those in advance there are 250
constexpr int kInAdvance = 1;             // for a device that may be there
constexpr int kInAdvanceIfThere = 6;      // with fewer, a phone that often comes home has none left
constexpr Duration kShareInVain = 30min;  // the same for who asks in vain
constexpr int kInVainInAdvance = 19;
constexpr Duration kLateHeartbeat = 10s;  // on a slow line
constexpr Duration kClockTolerance = 2s;  // of the cloud's, which tells whole seconds

// A device that stays where it is shows itself once a period. At any other time it has started, moved, or
// found back to the cloud.
bool has_come_back(Timestamp before, Timestamp now) {
    const Duration late = now - before - model::kHeartbeatPeriod;
    return before < now && (late < -kClockTolerance || late > kLateHeartbeat);
}

}  // namespace

async::Instant Wakes::next(const model::DeviceId& device) {
    return devices_[device].spent.latest_wake + kPause;
}

bool Wakes::reserve(const model::DeviceId& device) {
    const async::Instant now = async::MonoClock::now();
    if (now < next(device)) return false;
    const bool is_wanted = now >= wanted(device);
    Spent& spent = devices_[device].spent;
    devices_[device].before = spent;
    if (now >= spent.due) {
        spent.used_up = std::max(spent.used_up, now) + kShare;
    } else if (is_wanted) {
        spent.used_up_in_vain = std::max(spent.used_up_in_vain, now) + kShareInVain;
    }
    spent.latest_wake = now;
    spent.due = now + kUnaskedPause;
    return true;
}

void Wakes::failed(const model::DeviceId& device) {
    Device& known = devices_[device];
    const async::Instant expected = known.spent.due;
    known.spent = known.before;
    known.spent.due = std::min(known.spent.due, expected);
}

async::Instant Wakes::wanted(const model::DeviceId& device) {
    const Device& known = devices_[device];
    if (known.wanted <= known.spent.latest_wake) return async::Instant::max();
    return std::max(next(device), known.spent.used_up_in_vain - kInVainInAdvance * kShareInVain);
}

bool Wakes::is_due(const model::DeviceId& device) {
    return async::MonoClock::now() >= std::min(devices_[device].spent.due, wanted(device));
}

void Wakes::expect(const model::DeviceId& device, bool is_there) {
    Spent& spent = devices_[device].spent;
    spent.due = std::min(spent.due, spent.used_up - (is_there ? kInAdvanceIfThere : kInAdvance) * kShare);
}

void Wakes::follow(const std::vector<model::DeviceRecord>& devices) {
    for (const model::DeviceRecord& device : devices) {
        Timestamp& last_seen = devices_[device.id].last_seen;
        if (has_come_back(last_seen, device.fields.last_seen_at)) expect(device.id);
        last_seen = device.fields.last_seen_at;
    }
}

}  // namespace pelisto::link
