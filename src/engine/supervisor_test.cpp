/*
 * Checks the retry loop of FeatureSupervisor on a virtual clock, so that pauses of minutes take no
 * real time. A test fills a Script with attempts; supervise() gives the supervisor a factory that
 * plays the next one at each call and notes when it began. The tests then compare start times, the
 * health map and captured log lines. A list has to end with an attempt that succeeds or fails for
 * good, or the supervision wouldn't end.
 */
#include "engine/supervisor.h"

#include "async/async.h"
#include "async/testing.h"
#include "base/testing.h"

#include <stdexcept>

#include <gtest/gtest.h>

namespace pelisto::engine {
namespace {

using namespace std::chrono_literals;
using async::Loop;
using async::Task;

const EngineError kPassing = EngineError::Temporary("desktop IPC unavailable");
const std::string kWarning = "WARN pelisto_engine::supervisor: ";

// What one attempt does: it runs for some time, then ends.
struct Attempt {
    Duration length{};
    EngineResult<void> result;
    bool throws = false;
};

// A feature whose attempts are written down beforehand. After the last one it runs for ever.
struct Script {
    std::vector<Attempt> attempts;
    std::vector<Duration> starts;
    int running = 0;
};

struct Count {
    explicit Count(int& its_number) : number(its_number) { ++number; }
    // Also runs when a suspended play() is destroyed, so the number falls again however an attempt
    // ends.
    ~Count() { --number; }
    int& number;
};

Task<EngineResult<void>> play(Script& script) {
    const Count count(script.running);
    // The number of earlier starts is this attempt's index, so it is read before push_back() adds
    // this one.
    const std::size_t number = script.starts.size();
    script.starts.push_back(async::MonoClock::now().time_since_epoch());
    if (number >= script.attempts.size()) co_await async::sleep_until(async::Instant::max());
    const Attempt& attempt = script.attempts[number];
    co_await async::sleep(attempt.length);
    if (attempt.throws) throw std::runtime_error("a fault");
    co_return attempt.result;
}

Task<> supervise(const FeatureSupervisor& supervisor, Script& script,
                 AfterFault after_fault = AfterFault::Stop) {
    // The factory holds a reference, so the script has to outlive the task.
    return supervisor.supervise("ipc", [&script] { return play(script); }, after_fault);
}

class SupervisorTest : public ::testing::Test {
protected:
    void run(std::vector<Attempt> attempts) {
        // A new Script holds this run's starts alone, while the clock, the health map and the log
        // go on from earlier runs.
        script_ = Script{.attempts = std::move(attempts)};
        loop_.run(supervise(supervisor_, script_));
    }
    const FeatureSupervisor::Health& health() const { return reader_.get(); }

    Loop loop_{Loop::Time::Virtual};
    FeatureSupervisor supervisor_;
    // Subscribes to supervisor_, so it has to be declared after it.
    async::WatchReader<FeatureSupervisor::Health> reader_ = supervisor_.health();
    Script script_;
    pelisto::testing::LogCapture log_;
};

TEST_F(SupervisorTest, WaitsTwiceAsLongAfterEachFailure) {
    // Ten quick failures wait 1, 2, 4 and so on to 256 s, then 300 s, which puts the eleventh
    // start at 811 s. That attempt runs for 60 s, so the pause is 1 s again and the next start is
    // at 811 + 60 + 1 = 872. This one fails after 59 s, too short for a reset, so 2 s follow: 872
    // + 59 + 2 = 933.
    std::vector<Attempt> attempts(10, {.result = std::unexpected(kPassing)});
    attempts.push_back(
        {.length = 60s,
         .result = std::unexpected(EngineError::Link(EngineError::Link::Closed))});  // a good run
    attempts.push_back({.length = 59s, .result = std::unexpected(kPassing)});
    attempts.push_back({});
    run(std::move(attempts));
    EXPECT_EQ(script_.starts,
              (std::vector<Duration>{0s, 1s, 3s, 7s, 15s, 31s, 63s, 127s, 255s, 511s, 811s, 872s, 933s}));
    EXPECT_TRUE(health().empty());
    const auto lines = log_.lines();
    // One warning for each of the twelve failures. The closed link counts as away, but its 1 s
    // differs from the initial zero of last_delay, so it is a warning too.
    ASSERT_EQ(lines.size(), 12);
    EXPECT_EQ(lines[9], kWarning + R"(Feature retry scheduled feature="ipc" restarts=10 retry_ms=300000)");
    EXPECT_EQ(lines[10], kWarning + R"(Feature retry scheduled feature="ipc" restarts=11 retry_ms=1000)");
}

TEST_F(SupervisorTest, LooksOftenForWhatComesBackSilently) {
    // One error of each kind that run() takes as away.
    for (const EngineError& away :
         {EngineError(kKeyringClosed), EngineError(cloud::CloudFailure::NetworkUnavailable),
          EngineError(EngineError::Link::TimedOut)}) {
        std::vector<Attempt> attempts(7, {.result = std::unexpected(away)});
        attempts.push_back({});
        run(std::move(attempts));
        const Duration first = script_.starts.front();
        // The loop's clock goes on between the rounds, so times count from the round's first
        // start.
        for (Duration& start : script_.starts) start -= first;
        // The sixth pause would be 32 s and is cut to 30. The seventh is 30 s again, so its line,
        // the last one, is at the debug level.
        EXPECT_EQ(script_.starts, (std::vector<Duration>{0s, 1s, 3s, 7s, 15s, 31s, 61s, 91s}));
        EXPECT_TRUE(log_.lines().back().starts_with("DEBUG")) << "the log is kept for weeks";
    }
}

TEST_F(SupervisorTest, StopsForGoodWhereWaitingDoesNotHelp) {
    run({{.result = std::unexpected(kPassing)},
         {.result = std::unexpected(EngineError::LocalIdentityRevoked())}});
    EXPECT_EQ(health(), (FeatureSupervisor::Health{
                            {"ipc", {FeatureState::Stopped, EngineError::LocalIdentityRevoked(), 1, {}}}}));
    EXPECT_EQ(log_.lines().back(), kWarning + R"(Feature stopped feature="ipc" restarts=1)");

    // A new supervision of the same name replaces the stopped entry and counts restarts from 0.
    run({{.throws = true}});
    EXPECT_EQ(health().at("ipc"),
              (FeatureHealth{FeatureState::Stopped, EngineError::LocalSetup("feature panicked"), 0, {}}));
    EXPECT_TRUE(log_.contains(R"(error="a fault")"));

    // This lambda is no coroutine: it throws when called, before there is a task.
    loop_.run(supervisor_.supervise("tray",
                                    []() -> Task<EngineResult<void>> { throw std::runtime_error("early"); }));
    EXPECT_EQ(health().at("tray").state, FeatureState::Stopped);
    supervisor_.clear();
    EXPECT_TRUE(health().empty());
}

TEST_F(SupervisorTest, StartsWhatIsNeededAgainAfterAFault) {
    script_.attempts = {{.throws = true}, {.throws = true}, {}};
    // With Retry a throw counts as a passing failure, so the usual pauses of 1 s and 2 s follow.
    loop_.run(supervise(supervisor_, script_, AfterFault::Retry));
    EXPECT_EQ(script_.starts, (std::vector<Duration>{0s, 1s, 3s}));
    EXPECT_TRUE(log_.contains(R"(Feature panicked feature="ipc" error="a fault")"));
}

Task<> follow(async::WatchReader<FeatureSupervisor::Health> reader, std::vector<FeatureHealth>& seen) {
    while (co_await reader.changed()) {
        // A feature that ended well leaves the map, here its sole entry. Without this the join()
        // below would wait on.
        if (reader.get().empty()) co_return;
        seen.push_back(reader.get().at("ipc"));
    }
}

Task<> supervise_and_follow(const FeatureSupervisor& supervisor, Script& script,
                            std::vector<FeatureHealth>& seen) {
    co_await async::join(follow(supervisor.health(), seen), supervise(supervisor, script));
}

TEST_F(SupervisorTest, TellsHowAFeatureIs) {
    // Attempts of one second leave time between the changes, so that follow() can see each.
    script_.attempts = {{1s, std::unexpected(kPassing)}, {1s, {}}};
    std::vector<FeatureHealth> seen;
    loop_.run(supervise_and_follow(supervisor_, script_, seen));
    EXPECT_EQ(seen, (std::vector<FeatureHealth>{{FeatureState::Running, {}, 0, {}},
                                                {FeatureState::Restarting, kPassing, 1, 1s},
                                                {FeatureState::Running, {}, 1, {}}}));
}

TEST(Supervisor, ForgetsAFeatureThatIsDropped) {
    const pelisto::testing::LogCapture log;
    const FeatureSupervisor supervisor;
    const auto health = supervisor.health();
    Script script;
    // Each round starts with a new script. Once the task is gone, whether in one of three attempts
    // or one of two pauses, the entry must have left the map and no play() may be alive.
    const int turns = async::testing::abandon_everywhere(
        [&] {
            script = Script{
                .attempts = {{1s, std::unexpected(kPassing)}, {1s, std::unexpected(kPassing)}, {1s, {}}}};
            return supervise(supervisor, script);
        },
        [&] {
            EXPECT_TRUE(health.get().empty());
            EXPECT_EQ(script.running, 0);
        });
    EXPECT_GT(turns, 5);
}

}  // namespace
}  // namespace pelisto::engine
