#pragma once

#include "async/async.h"

#include <algorithm>
#include <chrono>
#include <cstddef>

namespace pelisto::quic {

// Spreads what a connection sends, as fast as the line takes it (pacing, RFC 9002, section 7.7). What is sent
// sooner waits in the queues on its way, and a typed letter waits behind it. The transport library has a
// pacer, too, but lets each burst go up to a millisecond early, which is several times too fast where a burst
// takes no longer than that.
class Pacer {
public:
    // When the next burst may go.
    async::Instant next() const { return next_; }

    // How many bytes it has, at so many in a nanosecond.
    static std::size_t burst(double speed) { return static_cast<std::size_t>(speed * kBurst); }

    // A timer that came a little late costs nothing: the next burst may go sooner then.
    void sent(std::size_t bytes, double speed) {
        next_ =
            std::max(next_, async::MonoClock::now() - kMostLate) +
            Duration(static_cast<Duration::rep>(static_cast<double>(bytes) / std::max(speed, kLeastSpeed)));
    }

private:
    static constexpr double kBurst = 300'000;    // nanoseconds
    static constexpr double kLeastSpeed = 1e-5;  // a stall ends, whatever was measured
    static constexpr Duration kMostLate = std::chrono::milliseconds(1);

    async::Instant next_;
};

}  // namespace pelisto::quic
