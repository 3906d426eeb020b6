/*
 * Tries the combinations of futures on virtual time and checks both what wins and when. Most of it
 * wraps work() and fail_after() in selects, limits, joins and guards; the count kept by Counted
 * shows whether a loser has really ended or still waits. The expected moments count from zero, so
 * each coroutine gets a new loop.
 */
#include "async/select.h"

#include "async/async.h"

#include <stdexcept>

#include <gtest/gtest.h>

namespace pelisto::async {
namespace {

using namespace std::chrono_literals;

struct Counted {
    explicit Counted(int& its_alive) : alive(its_alive) { ++alive; }
    Counted(const Counted&) = delete;
    ~Counted() { --alive; }
    int& alive;
};

Task<int> work(int& alive, Duration length, int result) {
    const Counted counted(alive);
    co_await sleep(length);
    co_return result;
}

Task<> fail_after(Duration length) {
    co_await sleep(length);
    throw std::runtime_error("failed");
}

Task<> select_among_tasks() {
    int alive = 0;
    Task<int> named = work(alive, 3s, 3);
    const auto first = co_await select(named, work(alive, 1s, 1), work(alive, 2s, 2));
    EXPECT_EQ(std::get<1>(first), 1);
    EXPECT_EQ(alive, 1);  // the temporary loser has ended, the borrowed one goes on
    // A branch that is off isn't polled, but `named` loses no time: its sleep has been set to end
    // at 3 s since it began.
    const auto second = co_await select(when(false, named), sleep(1s));
    EXPECT_EQ(second.index(), 1);
    const auto third = co_await select(sleep(10s), named);
    EXPECT_EQ(std::get<1>(third), 3);
    EXPECT_EQ(MonoClock::now().time_since_epoch(), 3s);
    // It has delivered, and is never ready again.
    const auto fourth = co_await select(named, sleep(1s));
    EXPECT_EQ(fourth.index(), 1);
    EXPECT_EQ(alive, 0);
}

Task<> ties() {
    const auto fixed = co_await select(sleep(1s), sleep(1s));
    EXPECT_EQ(fixed.index(), 0);
    int wins[3] = {};
    for (int i = 0; i < 300; ++i) {
        const auto fair = co_await select_fair(sleep(0s), sleep(0s), sleep(0s));
        ++wins[fair.index()];
    }
    // An even share is 100 of the 300; asked in a fixed order, the first would win them all.
    for (const int count : wins) EXPECT_GT(count, 50);
}

Task<> time_limits() {
    int alive = 0;
    const auto tie = co_await with_timeout(1s, work(alive, 1s, 1));
    EXPECT_EQ(tie, 1);
    const auto late = co_await with_timeout(1s, work(alive, 2s, 1));
    EXPECT_EQ(late, std::nullopt);
    EXPECT_EQ(alive, 0);
    // The limit runs from here, at 2 s. It is first awaited at 6 s and still ends at 7 s.
    auto from_its_making = with_timeout(5s, work(alive, 10s, 1));
    co_await sleep(4s);
    co_await from_its_making;
    EXPECT_EQ(MonoClock::now().time_since_epoch(), 7s);
}

Task<> joins() {
    int alive = 0;
    const auto both = co_await join(work(alive, 2s, 2), work(alive, 1s, 1), sleep(1s));
    EXPECT_EQ(std::get<0>(both) + std::get<1>(both), 3);
    EXPECT_EQ(MonoClock::now().time_since_epoch(), 2s);
    bool thrown = false;
    try {
        // The join begins at 2 s and fails at 3 s. It ends the other work, which would last until
        // 11 s, before it throws, so `alive` is 0 again afterwards.
        co_await join(work(alive, 9s, 2), fail_after(1s));
    } catch (const std::runtime_error&) {
        thrown = true;
    }
    EXPECT_TRUE(thrown);
    EXPECT_EQ(alive, 0);
    EXPECT_EQ(MonoClock::now().time_since_epoch(), 3s);
}

Task<> boundaries() {
    int alive = 0;
    const Outcome<void> failed = co_await guarded(fail_after(1s));
    EXPECT_EQ(failed.error_text(), "failed");
    EXPECT_FALSE(failed.value);
    const Outcome<int> good = co_await guarded(work(alive, 1s, 5));
    EXPECT_EQ(good.value, 5);
    EXPECT_EQ(good.error_text(), "");
    // The limit and the failure fall on the same moment. The join is asked before the clock, so
    // its exception wins, passes through with_timeout() and is caught by guarded().
    const auto nested = co_await guarded(with_timeout(1s, join(fail_after(1s), sleep(9s))));
    EXPECT_EQ(nested.error_text(), "failed");
}

TEST(Select, WorksInEveryCombination) {
    for (const auto& test : {select_among_tasks, ties, time_limits, joins, boundaries}) {
        Loop loop(Loop::Time::Virtual);
        loop.run(test());
    }
}

}  // namespace
}  // namespace pelisto::async
