/*
 * Times three things a coroutine does on Boost.Asio, and weighs the heap that ten thousand
 * sleeping coroutines hold. The timed ones keep the benchmark loop inside a coroutine, which run
 * drives on a fresh io_context until it ends, so starting the context is not part of the rounds.
 * The last one instead makes a context and its coroutines anew in each round and reads the
 * allocator's figures around them.
 */
#include <vector>

#include <benchmark/benchmark.h>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <malloc.h>

// What async_bench.cpp measures, with the reactor's own coroutines.
namespace {

namespace asio = boost::asio;
using namespace asio::experimental::awaitable_operators;
using namespace std::chrono_literals;

template <class Task>
void run(Task task) {
    asio::io_context io(1);
    asio::co_spawn(io, std::move(task), asio::detached);
    io.run();
}

asio::awaitable<void> wait_and_resume(benchmark::State& state) {
    const auto executor = co_await asio::this_coro::executor;
    // post queues the continuation and does not resume in place, so each round is one trip through
    // the context's queue.
    for (auto _ : state) co_await asio::post(executor, asio::use_awaitable);
}
void AsioWaitAndResume(benchmark::State& state) {
    run(wait_and_resume(state));
}
BENCHMARK(AsioWaitAndResume);

asio::awaitable<int> answer() {
    co_return 1;
}
asio::awaitable<void> call_a_task(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(co_await answer());
}
void AsioCallATask(benchmark::State& state) {
    run(call_a_task(state));
}
BENCHMARK(AsioCallATask);

asio::awaitable<void> choose_among_nine(benchmark::State& state) {
    const auto executor = co_await asio::this_coro::executor;
    // Timers, since a channel loses what arrives while the receiving is being cancelled.
    std::vector<asio::steady_timer> timers;
    for (int i = 0; i < 9; ++i) timers.emplace_back(executor, 1h);
    // Refers to timers, which must not grow from here on, or pending waits would lose theirs.
    const auto next = [&](std::size_t i) { return timers[i].async_wait(asio::use_awaitable); };
    std::size_t due = 0;
    for (auto _ : state) {
        // Puts back the timer that was due last, so that exactly one is due in a round: 1 in the
        // first, then 2 and so on to 8, then 0.
        timers[due].expires_after(1h);
        due = (due + 1) % timers.size();
        timers[due].expires_at(std::chrono::steady_clock::time_point::min());
        // The operator cancels the losing waits and resumes only when they have ended, so no wait
        // is left over when the next round moves a timer.
        const auto first = co_await (next(0) || next(1) || next(2) || next(3) || next(4) || next(5) ||
                                     next(6) || next(7) || next(8));
        benchmark::DoNotOptimize(first.index());
    }
}
void AsioChooseAmongNine(benchmark::State& state) {
    run(choose_among_nine(state));
}
BENCHMARK(AsioChooseAmongNine);

asio::awaitable<void> idle() {
    asio::steady_timer timer(co_await asio::this_coro::executor, 1h);
    co_await timer.async_wait(asio::use_awaitable);
}
void AsioTenThousandIdleTasks(benchmark::State& state) {
    constexpr int kTasks = 10'000;
    for (auto _ : state) {
        const std::size_t before = mallinfo2().uordblks;
        asio::io_context io(1);
        for (int i = 0; i < kTasks; ++i) asio::co_spawn(io, idle(), asio::detached);
        // Runs what is ready without blocking: the coroutines start and suspend at their timers.
        // With run, this would last the hour.
        io.poll();
        // Read while the context lives; its end, with the round, destroys the suspended
        // coroutines.
        state.counters["MB"] = static_cast<double>(mallinfo2().uordblks - before) / 1e6;
    }
}
BENCHMARK(AsioTenThousandIdleTasks)->Unit(benchmark::kMillisecond);

}  // namespace
