/*
 * Carries blocking work to threads created on first use, and its completion back to the loop.
 */
#include "async/blocking.h"

#include "async/loop_state.h"

namespace pelisto::async {

void run_on(Threads threads, std::function<void()> work, std::function<void()> done) {
    Loop::State& state = Loop::current().state();
    const bool is_patient = threads == Threads::Patient;
    auto& pool = is_patient ? state.patient : state.pool;
    if (!pool) pool.emplace(is_patient ? 1 : 4);
    ++state.clock_holds;
    boost::asio::post(*pool, [&state, work = std::move(work), done = std::move(done)]() mutable {
        work();
        // The work travels back too, so that what it owns, such as a BlockingOrder's guard, is
        // released on the loop's thread.
        boost::asio::post(state.io, [&state, work = std::move(work), done = std::move(done)] {
            --state.clock_holds;
            done();
        });
    });
}

}  // namespace pelisto::async
