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
    Device& known = devices_[device];
    if (now < known.next) return false;
    if (now >= known.due) known.used_up = std::max(known.used_up, now) + kShare;
    known.next = now + kPause;
    known.due = now + kUnaskedPause;
    return true;
}

void Wakes::failed(const model::DeviceId& device) {
    Device& known = devices_[device];
    known.next = known.due = {};
    known.used_up -= kShare;
}

void Wakes::expect(const model::DeviceId& device, bool is_there) {
    Device& known = devices_[device];
    known.due = std::min(known.due, known.used_up - (is_there ? kInAdvanceIfThere : kInAdvance) * kShare);
}

void Wakes::follow(const std::vector<model::DeviceRecord>& devices) {
    for (const model::DeviceRecord& device : devices) {
        Timestamp& last_seen = devices_[device.id].last_seen;
        if (has_come_back(last_seen, device.fields.last_seen_at)) expect(device.id);
        last_seen = device.fields.last_seen_at;
    }
}

}  // namespace pelisto::link
