#pragma once

#include "async/loop.h"
#include "base/time.h"

#include <optional>

namespace pelisto::cloud {

// The one clock of the fleet: that of the cloud, as its answers tell it. The own clocks of devices may be
// hours off, so whatever is stored with a time, and whatever is judged by a stored one, goes by this. Until
// there was an answer it is this machine's own.
class FleetClock {
public:
    Timestamp now() const { return at(async::MonoClock::now()); }

    // What it says for a moment near the present, and the moment for which it says so.
    Timestamp at(async::Instant moment) const;
    async::Instant moment_of(Timestamp time) const;

    // Takes the time of an answer, which has whole seconds, to a request that was sent at that moment.
    void hear(Timestamp time, async::Instant asked);

private:
    struct Known {
        Timestamp time;
        async::Instant at;
    };
    std::optional<Known> known_;
};

// A stored time, for whoever would do nothing because of it. One that lies more than a minute ahead came from
// a clock that was wrong, and is as good as none.
Timestamp believed(Timestamp stored, Timestamp now);

}  // namespace pelisto::cloud
