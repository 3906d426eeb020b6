/*
 * Tasks that sleep and then return a letter or throw run in a set or as a single future, and the
 * tests check in which order they end and die. A destructor in each such task writes to a log that
 * is declared before the tasks and outlives them. The last test has a loop restart a failing task
 * and compares the start times. Virtual time makes the long sleeps cheap.
 */
#include "async/task_set.h"

#include "async/async.h"

#include <stdexcept>

#include <gtest/gtest.h>

namespace pelisto::async {
namespace {

using namespace std::chrono_literals;

struct Farewell {
    std::string& log;
    char name;
    ~Farewell() { log += name; }
};

Task<char> work(std::string& log, char name, Duration length) {
    // Lives in the coroutine's frame, so the name is logged when the task returns, throws or is
    // dropped in its sleep.
    const Farewell farewell{log, name};
    co_await sleep(length);
    if (name == 'x') throw std::runtime_error("x failed");
    co_return name;
}

Task<std::string> read_ends(std::string& log) {
    TaskSet<char> set;
    set.spawn(work(log, 'a', 3s));
    set.spawn(work(log, 'b', 1s));
    set.spawn(work(log, 'x', 2s));
    set.spawn(work(log, 'c', 9s));
    set.spawn(work(log, 'd', 9s));
    std::string ends;
    for (int i = 0; i < 3; ++i) {
        const Outcome<char> next = co_await set.next();
        ends += next.value ? std::string(1, *next.value) : next.error_text();
    }
    EXPECT_EQ(set.size(), 2);
    log.clear();
    set.clear();
    // An empty set is never ready, so the hour runs out and there is no result.
    const auto nothing = co_await with_timeout(1h, set.next());
    EXPECT_FALSE(nothing);
    co_return ends;
}

TEST(TaskSet, GivesEndsInTheirOrderAndEndsTheNewestFirst) {
    Loop loop(Loop::Time::Virtual);
    std::string log;
    EXPECT_EQ(loop.run(read_ends(log)), "bx faileda");
    EXPECT_EQ(log, "dc");
}

Task<> use_running() {
    std::string log;
    Running<char> good = start(work(log, 'a', 1s));
    Running<char> bad = start(work(log, 'x', 1s));
    Running<char> dropped = start(work(log, 'd', 9s));
    // The timeout gives up the wait, not the task: good runs on and can be awaited again.
    const auto early = co_await with_timeout(0s, good);
    EXPECT_FALSE(early);
    const char result = co_await good;
    EXPECT_EQ(result, 'a');
    const auto failed = co_await guarded(bad);
    EXPECT_EQ(failed.error_text(), "x failed");
    EXPECT_TRUE(dropped.is_running());
    // The assignment destroys the old set with its sleeping task, which logs d at once.
    dropped = start(work(log, 'e', 1s));
    EXPECT_EQ(log, "axd");
    dropped.stop();
    EXPECT_FALSE(dropped.is_running());
}

TEST(Running, IsAFutureOfItsResult) {
    Loop loop(Loop::Time::Virtual);
    loop.run(use_running());
}

// The way a daemon keeps a feature alive: it starts again after 1, 2, 4 ... 256 and then always 300 seconds.
Task<> failing_feature(std::vector<Duration>& starts) {
    starts.push_back(MonoClock::now().time_since_epoch());
    throw std::runtime_error("stopped");
    // Never reached, but it makes this a coroutine, so the throw waits until guarded() runs the
    // task.
    co_return;
}

Task<> keep_alive(std::vector<Duration>& starts) {
    for (Duration delay = 1s;; delay = std::min<Duration>(delay * 2, 300s)) {
        co_await guarded(failing_feature(starts));
        co_await sleep(delay);
    }
}

Task<std::vector<Duration>> supervise() {
    std::vector<Duration> starts;
    // The delays 1 to 256 add up to 511, and 511 + 300 = 811, so the endless task is dropped one
    // second after its eleventh start.
    co_await with_timeout(812s, keep_alive(starts));
    co_return starts;
}

TEST(TaskSet, ASupervisorStartsAgainOnTime) {
    Loop loop(Loop::Time::Virtual);
    EXPECT_EQ(loop.run(supervise()),
              (std::vector<Duration>{0s, 1s, 3s, 7s, 15s, 31s, 63s, 127s, 255s, 511s, 811s}));
}

}  // namespace
}  // namespace pelisto::async
