#include "cloud/fleet_clock.h"

#include <algorithm>
#include <chrono>

namespace pelisto::cloud {

using namespace std::chrono_literals;
using async::Instant;
using async::MonoClock;

Timestamp FleetClock::at(Instant moment) const {
    if (known_) return known_->time + (moment - known_->at);
    return async::utc_now() + (moment - MonoClock::now());
}

Instant FleetClock::moment_of(Timestamp time) const {
    const Instant present = MonoClock::now();
    return present + (time - at(present));
}

// Only what can't be true is put right. So the clock stays exact and never goes back and forth with the
// fractions that answers leave out.
void FleetClock::hear(Timestamp time, Instant asked) {
    const Instant present = MonoClock::now();
    known_ = {std::clamp(at(present), time, time + 1s + (present - asked)), present};
}

Timestamp believed(Timestamp stored, Timestamp now) {
    return stored - now > 1min ? Timestamp() : stored;
}

}  // namespace pelisto::cloud
