/*
 * Builds random trees of coroutines from a seed and runs them on virtual time. node() draws a way
 * to combine smaller nodes, down to leaf(), which waits for something; all share one World, whose
 * locks, watch and random numbers tie the branches together. These coroutines hold an Alive, so
 * the count in World shows whether one of them is left. For each seed the test drops one tree on
 * its way, checks that nothing is still held, and then runs another to its end.
 */
#include "async/async.h"
#include "async/first_of.h"

#include <gtest/gtest.h>

// Trees of waits, selects, joins, sets and locks that nobody thought of. Dropped at random, nothing may be
// left of them; run to their end, each must end within its own time, which proves that no wake is ever lost.
namespace pelisto::async {
namespace {

using namespace std::chrono_literals;

class Random {
public:
    // The shifts never get away from a state of 0, so the 1 is added to let seed 0 work too.
    explicit Random(std::uint32_t seed) : state_(seed * 2'654'435'761U + 1) {}
    std::uint32_t below(std::uint32_t limit) {
        state_ ^= state_ << 13;
        state_ ^= state_ >> 17;
        state_ ^= state_ << 5;
        return state_ % limit;
    }

private:
    std::uint32_t state_;
};

struct World {
    explicit World(std::uint32_t seed) : random(seed) {}
    Random random;
    Mutex mutex;
    Semaphore semaphore{2};
    Notify notify;
    Watch<int> watch{0};
    CancelToken token;
    int alive = 0;
};

struct Alive {
    explicit Alive(World& its_world) : world(its_world) { ++world.alive; }
    Alive(const Alive&) = delete;
    // This runs while a tree is being dropped as well, so wakes also reach nodes that are about to
    // go.
    ~Alive() {
        --world.alive;
        world.watch.set(world.alive);  // guards may wake others
        world.notify.notify();
    }
    World& world;
};

// Each node waits at most this long by itself; locks add what others hold.
constexpr Duration kLongest = 10s;

Task<int> node(World& world, int depth);

Task<int> leaf(World& world) {
    const Alive alive(world);
    const Duration length = std::chrono::seconds(world.random.below(10));
    switch (world.random.below(7)) {
        case 0: co_await yield(); break;
        case 1: co_await sleep(length); break;
        case 2: {
            const Mutex::Guard guard = co_await world.mutex.lock();
            // At most 90 ms, as other leaves may be queueing for the same lock and their waits add
            // up.
            co_await sleep(length / 100);
            break;
        }
        case 3: {
            const Semaphore::Permit permit = co_await world.semaphore.acquire();
            co_await sleep(length / 100);
            break;
        }
        case 4: {
            WatchReader<int> reader = world.watch.subscribe();
            co_await with_timeout(length, reader.changed());
            break;
        }
        case 5: co_await with_timeout(length, world.notify.notified()); break;
        // Nothing cancels the token in this test, so it is the sleep that ends this; the other
        // branch has to be left properly.
        default: co_await select(world.token.cancelled(), sleep(length)); break;
    }
    co_return 1;
}

Task<int> through_queue(World& world, int depth) {
    const Alive alive(world);
    auto ends = queue<int>(1);
    // What the task needs comes as parameters, which live in the coroutine's frame. Captures would
    // live in the lambda itself, which is gone after this statement while the task still runs.
    Running<int> sender = start([](World& its_world, int its_depth, Sender<int> to) -> Task<int> {
        const int count = co_await node(its_world, its_depth);
        for (int i = 0; i < 3; ++i) co_await to.send(i);
        co_return count;
    }(world, depth, std::move(ends.first)));
    int received = 0;
    while (co_await ends.second.recv()) ++received;
    EXPECT_EQ(received, 3);
    co_return co_await sender;
}

Task<int> with_a_set(World& world, int depth) {
    const Alive alive(world);
    TaskSet<int> set;
    for (int i = 0; i < 3; ++i) set.spawn(node(world, depth));
    int count = 0;
    // Reads 0 to 3 of the three results, so the set may go away while some of its tasks are still
    // running.
    const std::uint32_t read = world.random.below(4);
    for (std::uint32_t i = 0; i < read; ++i) {
        const Outcome<int> next = co_await set.next();
        count += next.value.value_or(0);
    }
    co_return count;
}

Task<int> with_a_named_task(World& world, int depth) {
    const Alive alive(world);
    Task<int> named = node(world, depth);
    for (int i = 0; i < 3; ++i) {
        // `named` is only borrowed and goes on from round to round, while the new node ends with
        // the select that it loses.
        const auto first = co_await select_fair(named, node(world, depth), sleep(1s));
        if (first.index() == 0) co_return std::get<0>(first);
    }
    co_return co_await named;
}

Task<int> node(World& world, int depth) {
    const Alive alive(world);
    // Each level hands down one less, so the trees are never deeper than the depth they began
    // with.
    if (depth == 0) co_return co_await leaf(world);
    switch (world.random.below(7)) {
        case 0: {
            const auto both = co_await join(node(world, depth - 1), node(world, depth - 1));
            co_return std::get<0>(both) + std::get<1>(both);
        }
        case 1: {
            const auto first = co_await select(node(world, depth - 1), node(world, depth - 1));
            co_return std::visit([](int count) { return count; }, first);
        }
        case 2: {
            const auto result = co_await with_timeout(3s, node(world, depth - 1));
            co_return result.value_or(0);
        }
        case 3: co_return co_await through_queue(world, depth - 1);
        case 4: co_return co_await with_a_set(world, depth - 1);
        case 5:
            // If the node is first, a second one follows and gives the result; if the second
            // passes before that, the result is 0.
            co_return co_await first_of_fair<int>(
                on(node(world, depth - 1), [&](int /*count*/) { return node(world, depth - 1); }),
                on(sleep(1s), [] { return 0; }));
        default: co_return co_await with_a_named_task(world, depth - 1);
    }
}

TEST(RandomTrees, LeaveNothingBehindAndLoseNoWake) {
    constexpr int kDepth = 3;
    for (std::uint32_t seed = 0; seed < 20'000; ++seed) {
        Loop loop(Loop::Time::Virtual);
        World world(seed);
        Task<int> dropped = node(world, kDepth);
        // With 0 to 39 turns, a tree may be dropped before its first step or deep in its waits.
        loop.run_turns(dropped, static_cast<int>(world.random.below(40)));
        dropped.reset();
        ASSERT_EQ(world.alive, 0) << seed;
        ASSERT_FALSE(world.mutex.is_locked()) << seed;
        ASSERT_EQ(world.semaphore.available(), 2) << seed;
        ASSERT_EQ(world.watch.readers(), 0) << seed;

        const Instant start = MonoClock::now();
        // The random numbers go on, so this is a new tree, but in the same World: its locks and
        // wakes must still work after the drop.
        loop.run(node(world, kDepth));
        // That is 640 s of virtual time, far above the 9 s that a leaf waits at most by itself.
        ASSERT_LE(MonoClock::now() - start, kLongest * 64) << seed;
        ASSERT_EQ(world.alive, 0) << seed;
    }
}

}  // namespace
}  // namespace pelisto::async
