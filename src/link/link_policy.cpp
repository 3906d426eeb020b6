/*
 * Holds the timing rules of a link as pure functions of the times they are given.
 */
#include "link/link_policy.h"

#include <algorithm>

namespace pelisto::link {
namespace {

using namespace std::chrono_literals;

constexpr Duration kIdleLimit = 120s;
constexpr Duration kProbeLimit = 15s;
constexpr Duration kSilence = 30s;

}  // namespace

Duration LinkPolicy::dial_retry_delay(std::uint32_t failures) {
    // Zero failures count as one. The shift stops at 3, so the delay goes 250, 500, 1000 and then
    // stays at 2000 ms, however large the count.
    return 250ms * (1 << std::min(std::max(failures, 1U) - 1, 3U));
}

TimerAction LinkPolicy::timer(async::Instant now, async::Instant last_traffic, async::Instant last_activity,
                              std::optional<async::Instant> probe_sent, bool leased) {
    // Comes before the probe, so an unused link ends even while an answer is due.
    if (!leased && now - last_activity >= kIdleLimit) return TimerAction::Idle;
    if (probe_sent) return now - *probe_sent >= kProbeLimit ? TimerAction::ProbeTimeout : TimerAction::Wait;
    return now - last_traffic >= kSilence ? TimerAction::Probe : TimerAction::Wait;
}

}  // namespace pelisto::link
