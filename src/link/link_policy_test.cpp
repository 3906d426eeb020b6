/*
 * Checks the retry delays and the timer's choices against fixed times, without a running loop.
 */
#include "link/link_policy.h"

#include <gtest/gtest.h>

namespace pelisto::link {
namespace {

using namespace std::chrono_literals;

TEST(LinkPolicy, WaitsLongerAfterEachFailureButNeverLong) {
    // The largest count shows that the shift is capped, and zero that the subtraction doesn't wrap
    // around.
    for (const auto& [failures, delay] :
         {std::pair(0U, 250ms), std::pair(1U, 250ms), std::pair(2U, 500ms), std::pair(3U, 1000ms),
          std::pair(4U, 2000ms), std::pair(~0U, 2000ms)}) {
        EXPECT_EQ(LinkPolicy::dial_retry_delay(failures), delay) << failures;
    }
}

TEST(LinkPolicy, TellsWhatALinkNeeds) {
    const async::Instant now(1h);
    struct Case {
        Duration traffic, activity;  // ago
        std::optional<Duration> probe;
        bool leased;
        TimerAction action;
    };
    // The first case has both an idle link and a fresh probe, and Idle wins. The third is idle for
    // an hour, but its lease keeps it. In the last, traffic and activity lie a second ahead of
    // now, which gives negative ages and so Wait.
    for (const Case& c :
         {Case{0s, 120s, 1s, false, TimerAction::Idle}, Case{0s, 119'900ms, {}, false, TimerAction::Wait},
          Case{0s, 1h, {}, true, TimerAction::Wait}, Case{60s, 0s, 15s, true, TimerAction::ProbeTimeout},
          Case{60s, 0s, 14'900ms, true, TimerAction::Wait}, Case{30s, 0s, {}, false, TimerAction::Probe},
          Case{-1s, -1s, {}, false, TimerAction::Wait}}) {
        const auto probe = c.probe ? std::optional(now - *c.probe) : std::nullopt;
        EXPECT_EQ(LinkPolicy::timer(now, now - c.traffic, now - c.activity, probe, c.leased), c.action);
    }
}

}  // namespace
}  // namespace pelisto::link
