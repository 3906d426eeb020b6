/*
 * Checks the locks, wakes and cancellation by letting small coroutines wait and counting or
 * ordering what gets through. A yield after a start lets the new task reach its wait, which fixes
 * the order of arrival. With virtual time the sleeps then decide who runs next.
 */
#include "async/sync.h"

#include "async/async.h"
#include "async/testing.h"

#include <gtest/gtest.h>

namespace pelisto::async {
namespace {

using namespace std::chrono_literals;

Task<> take_turn(Mutex& mutex, std::string& order, char name, Duration hold) {
    const Mutex::Guard guard = co_await mutex.lock();
    order += name;
    co_await sleep(hold);
}

Task<std::string> queue_for_the_lock(int dropped) {
    std::string order;
    Mutex mutex;
    // Declared after the mutex so that it dies first: a semaphore that ends with a waiter in its
    // list ends the process.
    std::vector<Running<void>> tasks;
    for (const char name : {'a', 'b', 'c', 'd'}) {
        tasks.push_back(start(take_turn(mutex, order, name, 1s)));
        co_await yield();
    }
    EXPECT_FALSE(mutex.try_lock());
    // Task 0 already holds the lock and has written its 'a', so stopping it passes the lock to 'b'
    // and gives "abcd". Task 1 still waits, so it just leaves the queue, which gives "acd".
    tasks[static_cast<std::size_t>(dropped)].stop();
    co_await sleep(10s);
    EXPECT_FALSE(mutex.is_locked());
    // The permit is a temporary and is given back at the end of this statement.
    EXPECT_TRUE(mutex.try_lock());
    co_return order;
}

TEST(Mutex, IsGrantedInOrderOfArrivalAndPassesOverThoseThatHaveGone) {
    Loop loop(Loop::Time::Virtual);
    EXPECT_EQ(loop.run(queue_for_the_lock(0)), "abcd");
    EXPECT_EQ(loop.run(queue_for_the_lock(1)), "acd");
}

// The lock is granted to a waiter at the same moment as another branch wins.
Task<> grant_and_time_limit_together() {
    Mutex mutex;
    Mutex::Guard held = co_await mutex.lock();
    // Named futures are only borrowed by select, so both can be awaited again after losing.
    auto waiting = mutex.lock();
    auto other = mutex.lock();
    const auto first = co_await select(with_timeout(1s, waiting), other);
    EXPECT_EQ(first.index(), 0);
    held.release();
    const auto second = co_await select(sleep(0s), waiting);
    EXPECT_EQ(second.index(), 0);
    // If `waiting` was granted the lock during the select, nobody took it, and leave() has given
    // it back.
    EXPECT_FALSE(mutex.is_locked());
    const Mutex::Guard free = co_await other;
    EXPECT_TRUE(mutex.is_locked());
}

TEST(Mutex, AGrantThatNobodyTookPassesOn) {
    Loop loop(Loop::Time::Virtual);
    loop.run(grant_and_time_limit_together());
}

Task<> locked_work(std::shared_ptr<Mutex> mutex) {
    TaskSet<> others;
    std::string order;
    // Takes the lock first, so that round 0 has to queue and can be dropped while it waits as well
    // as while it holds.
    others.spawn(take_turn(*mutex, order, 'x', 3s));
    co_await yield();
    for (int round = 0; round < 3; ++round) {
        const Mutex::Guard guard = co_await mutex->lock();
        co_await sleep(1s);
    }
}

TEST(Mutex, IsFreeAfterEveryAbandonment) {
    const auto mutex = std::make_shared<Mutex>();
    const int turns = testing::abandon_everywhere([&] { return locked_work(mutex); },
                                                  [&] { EXPECT_FALSE(mutex->is_locked()); });
    EXPECT_GT(turns, 4);
}

Task<int> count_wakes(int notified, int waiters) {
    Notify notify;
    int woken = 0;
    // The references are parameters because a coroutine's frame keeps those, while captures would
    // stay in the lambda object.
    const auto wait = [](Notify& its_notify, int& its_woken) -> Task<> {
        co_await its_notify.notified();
        ++its_woken;
    };
    TaskSet<> tasks;
    for (int i = 0; i < waiters; ++i) tasks.spawn(wait(notify, woken));
    co_await yield();
    for (int i = 0; i < notified; ++i) notify.notify();
    co_await sleep(1s);
    // Drops the waiters that got no wake, so that only the new ones below can use a stored one.
    tasks.clear();
    // A wake that nobody waited for is stored, but only one.
    for (int i = 0; i < 3; ++i) tasks.spawn(wait(notify, woken));
    co_await sleep(1s);
    co_return woken;
}

TEST(Notify, WakesOneEachAndStoresOne) {
    Loop loop(Loop::Time::Virtual);
    EXPECT_EQ(loop.run(count_wakes(2, 3)), 2);
    // Three of the five wakes go to the waiters, the fourth is stored and the fifth is lost. One
    // of the later tasks uses the stored one: 3 + 1 = 4.
    EXPECT_EQ(loop.run(count_wakes(5, 3)), 4);
    EXPECT_EQ(loop.run(count_wakes(3, 0)), 1);
}

TEST(CancelToken, ReachesAllBelowAndNobodyAbove) {
    const CancelToken root;
    const CancelToken left = root.child();
    const CancelToken right = root.child();
    // The grandchild's state holds its parent's, so the walk down from `right` still finds it.
    CancelToken grandchild = right.child().child();  // the one between has no holder any more
    const CancelToken sibling = right.child();
    left.cancel();
    EXPECT_TRUE(left.is_cancelled());
    EXPECT_TRUE(left.child().is_cancelled());
    EXPECT_FALSE(root.is_cancelled());
    EXPECT_FALSE(grandchild.is_cancelled());
    right.cancel();
    EXPECT_TRUE(grandchild.is_cancelled());
    // To get here the walk must climb back up from the grandchild to the next child of `right`.
    EXPECT_TRUE(sibling.is_cancelled());
    EXPECT_FALSE(root.is_cancelled());
    root.cancel();
    EXPECT_TRUE(root.is_cancelled());
}

Task<std::size_t> cancel_while_waiting() {
    const CancelToken token;
    TaskSet<> tasks;
    const auto wait = [](CancelToken its_token) -> Task<> { co_await its_token.cancelled(); };
    tasks.spawn(wait(token.child()));
    tasks.spawn(wait(token));
    co_await sleep(1s);
    token.cancel();
    // The token comes first, so it wins the tie.
    const auto first = co_await select(token.cancelled(), sleep(0s));
    co_await tasks.next();
    co_await tasks.next();
    // 0 only if the token won and both tasks, on the child and on the token itself, have ended.
    co_return first.index() + tasks.size();
}

TEST(CancelToken, WakesWhoeverWaits) {
    Loop loop(Loop::Time::Virtual);
    EXPECT_EQ(loop.run(cancel_while_waiting()), 0);
}

}  // namespace
}  // namespace pelisto::async
