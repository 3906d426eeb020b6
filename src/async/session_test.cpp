#include "async/async.h"
#include "async/stream.h"
#include "async/testing.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

// What most features look like: a socket that is read, a state that is published on a beat, work under a lock
// with a lease that must be given back. Ended at any moment, all of it must be free for the next one in the
// same statement.
namespace pelisto::async {
namespace {

using namespace std::chrono_literals;

struct Shared {
    Mutex account;
    Watch<int> state{0};
    int leases = 0;
    int requests = 0;
};
using World = std::shared_ptr<Shared>;

class Lease {
public:
    explicit Lease(World world) : world_(std::move(world)) {
        EXPECT_EQ(world_->leases, 0);
        ++world_->leases;
    }
    Lease(const Lease&) = delete;
    ~Lease() { --world_->leases; }

private:
    World world_;
};

Task<> serve(Stream stream, Sender<std::uint8_t> requests) {
    std::uint8_t request = 0;
    while (co_await stream.read_some({&request, 1}) > 0) {
        co_await requests.send(request);
    }
}

Task<> publish(World world) {
    WatchReader<int> changes = world->state.subscribe();
    Interval beat(5s);
    for (;;) co_await select(changes.changed(), beat.tick());
}

Task<> work(World world, Receiver<std::uint8_t> requests) {
    for (;;) {
        const auto request = co_await requests.recv();
        if (!request) co_return;
        const Mutex::Guard guard = co_await world->account.lock();
        const Lease lease(world);
        co_await sleep(std::chrono::milliseconds(*request));
        world->state.set(++world->requests);
    }
}

Task<> ask(Stream stream) {
    for (std::uint8_t request = 0; request < 50; ++request) {
        co_await stream.write_some({&request, 1});
        co_await sleep(20ms);
    }
}

Task<> session(World world) {
    int ends[2];
    EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    auto [sender, receiver] = queue<std::uint8_t>(2);
    TaskSet<> tasks;
    tasks.spawn(publish(world));
    tasks.spawn(work(world, std::move(receiver)));
    tasks.spawn(serve(Stream(ends[0]), std::move(sender)));
    tasks.spawn(ask(Stream(ends[1])));
    for (int ended = 0; ended < 3; ++ended) co_await tasks.next();
}

TEST(Session, CanEndAtAnyMomentAndTheNextOneStarts) {
    const auto world = std::make_shared<Shared>();
    const int turns = testing::abandon_everywhere(
        [&] {
            world->requests = 0;
            return session(world);
        },
        [&] {
            EXPECT_FALSE(world->account.is_locked());
            EXPECT_EQ(world->leases, 0);
            EXPECT_EQ(world->state.readers(), 0);
        });
    EXPECT_EQ(world->requests, 50);
    EXPECT_GT(turns, 100);
}

}  // namespace
}  // namespace pelisto::async
