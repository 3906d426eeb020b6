/*
 * Checks the loop's clocks, timers and posts from inside coroutines that Loop::run() drives. On
 * virtual time hours needn't be waited for, and expected moments can be exact; real time serves
 * for one short sleep and for a post from another thread. Moments such as 5 s are counted from the
 * loop's beginning, so those coroutines each need a loop of their own.
 */
#include "async/loop.h"

#include "async/async.h"

#include <thread>

#include <gtest/gtest.h>

namespace pelisto::async {
namespace {

using namespace std::chrono_literals;

Duration now() {
    return MonoClock::now().time_since_epoch();
}

Task<> use_intervals() {
    Interval interval(10s);
    std::vector<Duration> due;
    for (const Duration busy : {0s, 3s, 25s, 0s}) {
        const Instant tick = co_await interval.tick();
        due.push_back(tick.time_since_epoch());
        co_await sleep(busy);
    }
    EXPECT_EQ(due, (std::vector<Duration>{0s, 10s, 20s, 40s}));  // the one at 30 was missed
    // The clock stands at 45 s here: the tick due at 50 beats the sleep, which would last until
    // 55.
    const auto tie = co_await select(sleep(10s), interval.tick());
    EXPECT_EQ(tie.index(), 1);
    co_await sleep(10s);
    // At 60 s both are ready and the sleep is written first, so it wins. The tick isn't taken, and
    // the next call still gets it.
    const auto later_tie = co_await select(sleep(0s), interval.tick());
    EXPECT_EQ(later_tie.index(), 0);
    const Instant still_due = co_await interval.tick();
    EXPECT_EQ(still_due.time_since_epoch(), 60s);
}

Task<> sleep_by_name() {
    Sleep deadline = sleep(5s);
    // The select only borrows a named sleep, so losing three rounds leaves its end at 5 s.
    for (int i = 0; i < 3; ++i) co_await select(deadline, sleep(1s));
    co_await deadline;
    EXPECT_EQ(now(), 5s);
    co_await sleep(Duration::min());
    EXPECT_EQ(now(), 5s);
    co_await with_timeout(1h, sleep(Duration::max()));  // never ends, instead of at once
    EXPECT_EQ(now(), 1h + 5s);
}

Task<> move_the_wall_clock() {
    const Timestamp before = utc_now();
    co_await sleep(24h);
    EXPECT_EQ(utc_now() - before, 24h);
    Loop::current().set_utc(Timestamp());
    EXPECT_EQ(utc_now(), Timestamp());
    EXPECT_EQ(now(), 24h);
}

TEST(Loop, VirtualTimePassesOnlyWhenNothingIsToBeDone) {
    for (const auto& test : {use_intervals, sleep_by_name, move_the_wall_clock}) {
        Loop loop(Loop::Time::Virtual);
        loop.run(test());
    }
}

// Many timers that end in every order and are dropped at random, against what a sorted list says.
Task<> wait_and_note(std::vector<int>& ends, int length) {
    co_await sleep(std::chrono::seconds(length));
    ends.push_back(length);
}

Task<> many_timers() {
    std::vector<int> ends;
    std::vector<int> expected;
    std::vector<Running<void>> tasks;
    std::uint32_t random = 7;
    for (int i = 0; i < 2000; ++i) {
        random = random * 1'664'525 + 1'013'904'223;
        // From 2 to 4097 s: none ends before the stops at 1 s, and the last sleep outlasts them
        // all. The first number drawn, 1025555898, gives 980 s, and its bit 16 is 0, so that one
        // is stopped.
        const int length = static_cast<int>(random >> 20) + 2;
        tasks.push_back(start(wait_and_note(ends, length)));
        if (random >> 16 & 1) expected.push_back(length);
    }
    co_await sleep(1s);
    // The same start draws the same numbers again, so just those that are not in `expected` are
    // stopped.
    random = 7;
    for (Running<void>& task : tasks) {
        random = random * 1'664'525 + 1'013'904'223;
        if (!(random >> 16 & 1)) task.stop();
    }
    co_await sleep(5000s);
    std::ranges::sort(expected);
    EXPECT_EQ(ends, expected);
}

TEST(Loop, TimersEndInOrder) {
    Loop loop(Loop::Time::Virtual);
    loop.run(many_timers());
}

Task<int> wait_for_post(std::shared_ptr<Watch<int>> watch) {
    // Without this, virtual time could jump to the limit of one minute before the other thread has
    // posted.
    const Loop::HoldClock hold;
    WatchReader<int> reader = watch->subscribe();
    const auto answer = co_await with_timeout(1min, reader.changed());
    co_return answer ? reader.get() : -1;
}

TEST(Loop, OtherThreadsReachItThroughPost) {
    for (const Loop::Time time : {Loop::Time::Virtual, Loop::Time::Real}) {
        Loop loop(time);
        const auto watch = std::make_shared<Watch<int>>(0);
        std::thread thread([&] { loop.post([watch] { watch->set(5); }); });
        EXPECT_EQ(loop.run(wait_for_post(watch)), 5);
        // The thread uses `loop` by reference, so it has to end before the loop does.
        thread.join();
    }
}

Task<> wait_a_moment() {
    const Timestamp utc = utc_now();
    const Instant start = MonoClock::now();
    co_await sleep(2ms);
    EXPECT_GE(MonoClock::now() - start, 2ms);
    EXPECT_GT(utc_now(), utc);
}

TEST(Loop, RealTimePasses) {
    Loop loop;
    loop.run(wait_a_moment());
}

}  // namespace
}  // namespace pelisto::async
