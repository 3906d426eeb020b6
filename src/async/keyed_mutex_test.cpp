/*
 * Checks that a KeyedMutex holds up only users of the same key, forgets keys that nobody uses, and
 * frees a key when its user is dropped half-way. The keys are shared pointers, so their use count
 * shows whether the map still has a copy.
 */
#include "async/keyed_mutex.h"

#include "async/testing.h"

#include <memory>
#include <string>

#include <gtest/gtest.h>

namespace pelisto::async {
namespace {

using namespace std::chrono_literals;

using Key = std::shared_ptr<int>;  // which tells who still has it
using Locks = KeyedMutex<Key>;

Task<> work(Locks& locks, Key key, std::string& order, char name) {
    const Locks::Guard guard = co_await locks.lock(std::move(key));
    order += name;
    co_await sleep(1s);
    order += name;
}

Task<> lock_two_keys() {
    Locks locks;
    const Key one = std::make_shared<int>();
    const Key other = std::make_shared<int>();
    std::string order;
    // At 0s a and x get in while b waits. At 1s a writes again and frees the key, so b enters
    // before x writes its second letter; b ends at 2s.
    co_await join(work(locks, one, order, 'a'), work(locks, one, order, 'b'), work(locks, other, order, 'x'));
    EXPECT_EQ(order, "axabxb");
    // The local pointer and the copy in the map: an expired entry stays until the next lock(), for
    // whichever key, sweeps it out.
    EXPECT_EQ(one.use_count(), 2);
    const Locks::Guard guard = co_await locks.lock(other);
    EXPECT_EQ(one.use_count(), 1);  // forgotten, since nobody uses it
}

TEST(KeyedMutex, HoldsUpOnlyThoseWithTheSameKey) {
    Loop loop(Loop::Time::Virtual);
    loop.run(lock_two_keys());
}

Task<> use_one_key_twice(Locks& locks, Key key, std::string& order) {
    co_await join(work(locks, key, order, 'a'), work(locks, key, order, 'b'));
}

// Whether somebody can have the lock at once.
Task<bool> is_free(Locks& locks, Key key) {
    const auto guard = co_await with_timeout(0s, locks.lock(std::move(key)));
    co_return guard.has_value();
}

TEST(KeyedMutex, IsFreeAfterEveryAbandonment) {
    Locks locks;
    const Key key = std::make_shared<int>();
    std::string order;
    const int turns = testing::abandon_everywhere([&] { return use_one_key_twice(locks, key, order); },
                                                  [&] {
                                                      Task<bool> free = is_free(locks, key);
                                                      // One turn is enough either way, since a limit of 0s
                                                      // is due at once; only the result tells whether the
                                                      // key was free.
                                                      EXPECT_TRUE(Loop::current().run_turns(free, 1));
                                                      EXPECT_TRUE(free.take());
                                                  });
    EXPECT_GT(turns, 2);
}

}  // namespace
}  // namespace pelisto::async
