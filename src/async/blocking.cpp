#include "async/blocking.h"

#include "async/loop_state.h"

namespace pelisto::async {

void run_on_pool(std::function<void()> work, std::function<void()> done) {
    constexpr std::size_t kThreads = 4;
    Loop::State& state = Loop::current().state();
    if (!state.pool) state.pool.emplace(kThreads);
    ++state.clock_holds;
    boost::asio::post(*state.pool, [&state, work = std::move(work), done = std::move(done)]() mutable {
        work();
        boost::asio::post(state.io, [&state, work = std::move(work), done = std::move(done)] {
            --state.clock_holds;
            done();
        });
    });
}

}  // namespace pelisto::async
