/*
 * Runs pauses on virtual time, where their lengths can be compared exactly. The checks share one
 * Pauses and build on each other: each begins with the length that the one before left behind, so
 * their order matters. The scattered pauses at the end depend on the clock's reading as well.
 */
#include "async/pause.h"

#include "async/async.h"

#include <set>

#include <gmock/gmock.h>

namespace pelisto::async {
namespace {

using namespace std::chrono_literals;
using ::testing::ElementsAre;

Task<Duration> length_of(Pauses& pauses) {
    const Instant start = MonoClock::now();
    co_await pauses.next();
    co_return MonoClock::now() - start;
}

Task<> pause() {
    const Comeback comeback;
    Pauses pauses(comeback, 1s, 6s);
    std::vector<Duration> lengths;
    for (int i = 0; i < 5; ++i) lengths.push_back(co_await length_of(pauses));
    EXPECT_THAT(lengths, ElementsAre(1s, 2s, 4s, 6s, 6s));

    auto running = start(length_of(pauses));
    co_await sleep(500ms);
    comeback.tell();
    EXPECT_EQ(co_await running, 500ms);
    EXPECT_EQ(co_await length_of(pauses), 1s) << "they begin anew";
    EXPECT_EQ(co_await length_of(pauses), 2s);

    // During an attempt it ends none that comes later: what was tried may itself have told it.
    comeback.tell();
    EXPECT_EQ(pauses.begin(), 1s);
    EXPECT_FALSE(pauses.is_over());
    comeback.tell();
    EXPECT_TRUE(pauses.is_over());
    pauses.begin();
    co_await sleep(1s);
    EXPECT_TRUE(pauses.is_over());

    for (int i = 0; i < 3; ++i) pauses.begin();
    // The three before were 2, 4 and 6 s. The 3 s set here are also what the next one doubles, to
    // 6 s.
    EXPECT_EQ(pauses.begin(3s), 3s);
    EXPECT_EQ(pauses.begin(6s, 5s), 6s) << "longer than was wished";
    pauses.reset();
    EXPECT_TRUE(pauses.is_over());
    EXPECT_EQ(pauses.begin(), 1s);
    EXPECT_EQ(pauses.begin(6s, 5s), 5s);
    EXPECT_EQ(pauses.begin(6s, 1h), 6s);

    Pauses scattered(comeback, 4s, 4s, Pauses::Lengths::Scattered);
    std::set<Duration> lengths_of_scattered;
    for (int i = 0; i < 5; ++i) {
        // A scattered pause adds the remainder of the clock's time by 4 s. The clock stands at
        // 23.5 s before the loop; without this sleep the remainders would be 3.5, 3, 2, 0 and 0 s,
        // and two lengths would be the same.
        co_await sleep(123ms);
        lengths_of_scattered.insert(co_await length_of(scattered));
    }
    EXPECT_EQ(lengths_of_scattered.size(), 5);
    EXPECT_GE(*lengths_of_scattered.begin(), 4s);
    EXPECT_GT(*lengths_of_scattered.rbegin(), 6s);
    EXPECT_LE(*lengths_of_scattered.rbegin(), 8s);
}

TEST(Pauses, GrowUntilSomethingComesBack) {
    Loop(Loop::Time::Virtual).run(pause());
}

}  // namespace
}  // namespace pelisto::async
