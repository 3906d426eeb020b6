/*
 * Runs first_of and first_of_fair on loops in virtual time, so that waits of whole seconds cost
 * nothing and exact moments can be checked. Four coroutines cover results, replaced futures,
 * fairness and errors, each on a loop of its own. A second test drops a series of locks part way
 * and checks that the mutex is free again.
 */
#include "async/first_of.h"

#include "async/async.h"
#include "async/testing.h"

#include <stdexcept>
#include <string>

#include <gtest/gtest.h>

namespace pelisto::async {
namespace {

using namespace std::chrono_literals;

using Text = std::optional<std::string>;

// The text is taken by value because the handler that calls this has returned before the sleep
// ends.
Task<Text> repeat(int count, std::string text) {
    co_await sleep(1s);
    Text all("");
    while (count-- > 0) *all += text;
    co_return all;
}

Task<> handlers() {
    auto [numbers, number] = queue<int>(4);
    Mutex mutex;
    // Each call makes a new select. The free mutex wins at first; once it is held, only the sleep
    // is left, until a number is sent.
    const auto next = [&] {
        return first_of<Text>(on(number.recv(), [](std::optional<int> count) { return repeat(*count, "x"); }),
                              on(mutex.lock(), [&](const Mutex::Guard&) { EXPECT_TRUE(mutex.is_locked()); }),
                              on(sleep(1s), [] { return "late"; }));
    };
    EXPECT_EQ(co_await next(), std::nullopt);
    const Mutex::Guard held = co_await mutex.lock();
    EXPECT_EQ(co_await next(), "late");
    for (int count : {2, 3}) numbers.try_send(count);
    EXPECT_EQ(co_await next(), "xx");  // which takes as long as the last branch
    EXPECT_EQ(co_await next(), "xxx");
    // One second for "late" and one for each repeat(): the branch's own sleep(1s) no longer counts
    // once a handler has been chosen.
    EXPECT_EQ(MonoClock::now().time_since_epoch(), 3s);

    auto named = first_of<Text>(on(sleep(0s), [] { return repeat(1, "on"); }));
    EXPECT_EQ(co_await with_timeout(0s, named), std::nullopt);
    EXPECT_EQ(co_await named, "on");  // it goes on where it was left
}

// A handler may end what the others, and its own branch, have waited for.
Task<> replace_what_was_awaited() {
    std::optional<Mutex> mutex(std::in_place);
    Mutex::Guard held = co_await mutex->lock();
    Task<Text> named = repeat(1, "on");
    const auto replace = [&] {
        held.release();
        EXPECT_FALSE(mutex->is_locked());  // nobody waits for it any more
        mutex.reset();
    };
    // The named task outlives this select, while the lock is a temporary that has ended before
    // replace() destroys its mutex.
    co_await first_of(on(named, [](const Text&) { FAIL(); }), on(mutex->lock(), [](const auto&) { FAIL(); }),
                      on(sleep(0s), replace));
    EXPECT_EQ(co_await named, "on");
}

Task<> take_turns() {
    int wins[3] = {};
    for (int i = 0; i < 300; ++i) {
        // All three are due at once, so the random start decides: about 100 wins each in 300
        // rounds.
        co_await first_of_fair(on(sleep(0s), [&] { ++wins[0]; }), on(sleep(0s), [&] { ++wins[1]; }),
                               on(sleep(0s), [&] { ++wins[2]; }));
    }
    for (const int count : wins) EXPECT_GT(count, 50);
}

Task<> fail_later() {
    co_await sleep(1s);
    throw std::runtime_error("later");
}

Task<> failures() {
    const auto fail = [] { throw std::runtime_error("at once"); };
    for (const Duration wait : {0s, 1s}) {
        EXPECT_EQ((co_await guarded(first_of(on(sleep(wait), fail)))).error_text(), "at once");
        EXPECT_EQ((co_await guarded(first_of(on(sleep(wait), fail_later)))).error_text(), "later");
        // Here the awaited future itself fails, so the error has to come through without the
        // handler.
        EXPECT_EQ((co_await guarded(first_of(on(fail_later(), [] {})))).error_text(), "later");
    }
}

TEST(FirstOf, DoesWhatBelongsToTheFirst) {
    for (const auto& test : {handlers, replace_what_was_awaited, take_turns, failures}) {
        Loop loop(Loop::Time::Virtual);
        loop.run(test());
    }
}

// Taking the guard by value keeps the mutex locked during the sleep, when the select's result is
// already gone.
Task<> hold(Mutex::Guard /*guard*/) {
    co_await sleep(1s);
}

Task<> lock_in_turn(Mutex& mutex) {
    for (int round = 0; round < 3; ++round) {
        co_await first_of(on(mutex.lock(), hold), on(sleep(1s), [] { FAIL(); }));
    }
}

TEST(FirstOf, LeavesNothingBehindWhereverItIsDropped) {
    Mutex mutex;
    const int turns = testing::abandon_everywhere([&] { return lock_in_turn(mutex); },
                                                  [&] { EXPECT_FALSE(mutex.is_locked()); });
    EXPECT_GT(turns, 2);
}

}  // namespace
}  // namespace pelisto::async
