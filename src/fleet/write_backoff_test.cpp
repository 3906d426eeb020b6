/*
 * Lets writes fail again and again on virtual time and compares when they were begun with the
 * pauses expected. Then it checks that names rest separately, that a forced write goes ahead, and
 * that a success ends the row of pauses.
 */
#include "fleet/write_backoff.h"

#include "async/async.h"
#include "base/testing.h"

#include <vector>

#include <gmock/gmock.h>

namespace pelisto::fleet {
namespace {

using namespace std::chrono_literals;
using async::Task;
using cloud::CloudFailure;
using cloud::CloudResult;

// Notes the time only when it is run, so `begun` shows which writes the backoff let through.
Task<CloudResult<void>> write(std::vector<Duration>& begun, CloudResult<void> result) {
    begun.push_back(async::MonoClock::now().time_since_epoch());
    co_return result;
}

const CloudResult<void> kFailure = std::unexpected(CloudFailure(CloudFailure::NetworkUnavailable));

Task<std::vector<Duration>> fail(WriteBackoff& backoff, CloudFailure failure) {
    std::vector<Duration> begun;
    async::Interval second(1s);
    // Asks every second, but only attempts that were really begun count towards the nine.
    while (begun.size() < 9) {
        co_await second.tick();
        co_await backoff.run("battery:acc_1", false, write(begun, std::unexpected(failure)));
    }
    const Duration first = begun.front();
    for (Duration& each : begun) each -= first;
    co_return begun;
}

Task<> fail_for_long() {
    const pelisto::testing::LogCapture log;
    WriteBackoff denied;
    // The gaps are 5, 10, 20, 40, 80 and 160 seconds, then 300 twice, as 320 would be over the
    // limit.
    EXPECT_THAT(co_await fail(denied, CloudFailure::RuleDenied),
                ::testing::ElementsAre(0s, 5s, 15s, 35s, 75s, 155s, 315s, 615s, 915s));
    EXPECT_TRUE(
        log.contains(R"(WARN pelisto_engine::fleet: Fleet write failed operation="battery" retry_s=160)"));
    WriteBackoff backoff;
    // The gaps double up to 40 seconds and then stay at 50.
    EXPECT_THAT(co_await fail(backoff, CloudFailure::NetworkUnavailable),
                ::testing::ElementsAre(0s, 5s, 15s, 35s, 75s, 125s, 175s, 225s, 275s));

    std::vector<Duration> begun;
    EXPECT_EQ(co_await backoff.run("battery:acc_1", false, write(begun, {})), std::nullopt);
    EXPECT_TRUE(begun.empty());
    EXPECT_TRUE((co_await backoff.run("battery:acc_2", false, write(begun, {})))->has_value());
    EXPECT_TRUE((co_await backoff.run("battery:acc_1", true, write(begun, {})))->has_value());
    EXPECT_EQ((co_await backoff.run("battery:acc_1", false, write(begun, kFailure)))->error(),
              engine::EngineError(CloudFailure(CloudFailure::NetworkUnavailable)));
    // Enough only because the forced success has ended the old row: its next pause would have been
    // 50 seconds.
    co_await async::sleep(5s);
    EXPECT_TRUE((co_await backoff.run("battery:acc_1", false, write(begun, {})))->has_value());
}

TEST(WriteBackoff, WaitsLongerWithEachFailure) {
    async::Loop(async::Loop::Time::Virtual).run(fail_for_long());
}

}  // namespace
}  // namespace pelisto::fleet
