#pragma once

#include "async/loop.h"

#include <cstdint>
#include <optional>

namespace pelisto::link {

enum class TimerAction : std::uint8_t {
    Wait,
    Probe,         // nothing was heard for a while: ask whether the peer is there
    ProbeTimeout,  // it did not answer
    Idle           // nobody uses the link
};

// When a link asks, gives up and tries again.
struct LinkPolicy {
    // How long to wait after so many failed attempts in a row.
    static Duration dial_retry_delay(std::uint32_t failures);

    static TimerAction timer(async::Instant now, async::Instant last_traffic, async::Instant last_activity,
                             std::optional<async::Instant> probe_sent, bool leased);
};

}  // namespace pelisto::link
