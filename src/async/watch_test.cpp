/*
 * Readers of a watched value are checked first by direct calls and then from tasks on a loop in
 * virtual time. What counts as new depends on the version a reader has marked, not on the value.
 * The tests follow that mark through copies, through the end of the watch and through a select
 * that another branch wins.
 */
#include "async/watch.h"

#include "async/async.h"

#include <gtest/gtest.h>

namespace pelisto::async {
namespace {

using namespace std::chrono_literals;

TEST(Watch, ReadersSeeVersionsNotValues) {
    Watch<int> watch(1);
    WatchReader<int> reader = watch.subscribe();
    EXPECT_FALSE(reader.has_changed());
    watch.set(1);
    EXPECT_TRUE(reader.has_changed());
    EXPECT_EQ(watch.unread(), 1);
    // Plain get() leaves the mark alone, so the change stays unseen until get_and_mark().
    EXPECT_EQ(reader.get(), 1);
    EXPECT_TRUE(reader.has_changed());
    EXPECT_EQ(reader.get_and_mark(), 1);
    EXPECT_FALSE(reader.has_changed());
    EXPECT_FALSE(watch.set_if_changed(1));
    EXPECT_FALSE(reader.has_changed());
    EXPECT_TRUE(watch.set_if_changed(2));

    WatchReader<int> copy = reader;  // has not seen it either
    EXPECT_TRUE(copy.has_changed());
    // This temporary reader starts at the present version and leaves at the end of the statement,
    // so the next line counts two readers.
    EXPECT_EQ(watch.subscribe().has_changed(), false);
    EXPECT_EQ(watch.readers(), 2);
    copy.get_and_mark();
    // Assignment takes over the mark too: copy has seen the value 2, so now reader has as well.
    reader = copy;
    EXPECT_EQ(watch.unread(), 0);
}

// By value, so the reader lives in the task's frame and keeps the shared state alive after the
// watch is gone.
Task<std::vector<int>> follow(WatchReader<int> reader) {
    std::vector<int> seen;
    while (co_await reader.changed()) seen.push_back(reader.get());
    co_return seen;
}

Task<std::vector<int>> change_and_close() {
    auto watch = std::make_unique<Watch<int>>(0);
    Running<std::vector<int>> reader = start(follow(watch->subscribe()));
    co_await yield();
    watch->set(1);
    co_await sleep(1s);
    // No wait lies between here and the reset, so the follower next runs when the value is 3 and
    // the watch is closed. It gets 3 first, and its next wait gives false.
    watch->set(2);
    watch->set(3);  // the reader sees only the latest
    watch.reset();  // closed, but the last value is new
    co_return co_await reader;
}

TEST(Watch, TheLastValueIsSeenBeforeTheEnd) {
    Loop loop(Loop::Time::Virtual);
    EXPECT_EQ(loop.run(change_and_close()), (std::vector{1, 3}));
}

Task<> lose_against_an_earlier_branch() {
    Watch<int> watch(0);
    WatchReader<int> reader = watch.subscribe();
    watch.set(1);
    // Both branches are ready and the first one wins. The change isn't taken, so it isn't marked
    // as seen.
    const auto first = co_await select(sleep(0s), reader.changed());
    EXPECT_EQ(first.index(), 0);
    EXPECT_TRUE(reader.has_changed());
    // In this order the change wins, and taking it marks it.
    const auto second = co_await select(reader.changed(), sleep(0s));
    EXPECT_EQ(second.index(), 0);
    EXPECT_FALSE(reader.has_changed());
}

TEST(Watch, AChangeStaysUnseenWhenAnotherBranchWins) {
    Loop loop(Loop::Time::Virtual);
    loop.run(lose_against_an_earlier_branch());
}

}  // namespace
}  // namespace pelisto::async
