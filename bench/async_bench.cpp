/*
 * Times resuming, calling and choosing among nine waits with the coroutines of async/async.h, and
 * weighs ten thousand that sleep. Each benchmark makes a Loop and runs one coroutine that holds
 * the benchmark loop, so making the Loop stays outside the rounds. The coroutines take the state
 * by reference, which holds because run is called while the state is in scope.
 */
#include "async/async.h"

#include <benchmark/benchmark.h>
#include <malloc.h>

// Beside each stands the same with the reactor's own coroutines: asio_bench.cpp.
namespace pelisto::async {
namespace {

using namespace std::chrono_literals;

Task<> wait_and_resume(benchmark::State& state) {
    for (auto _ : state) co_await yield();
}
void AsyncWaitAndResume(benchmark::State& state) {
    Loop loop;
    loop.run(wait_and_resume(state));
}
BENCHMARK(AsyncWaitAndResume);

Task<int> answer() {
    co_return 1;
}
Task<> call_a_task(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(co_await answer());
}
void AsyncCallATask(benchmark::State& state) {
    Loop loop;
    loop.run(call_a_task(state));
}
BENCHMARK(AsyncCallATask);

// What a feature waits for in each round: changes, requests, a beat, the end.
Task<> choose_among_nine(benchmark::State& state) {
    std::vector<Watch<int>> watches(7);
    std::vector<WatchReader<int>> readers;
    for (const Watch<int>& watch : watches) readers.push_back(watch.subscribe());
    const CancelToken token;
    Interval beat(1h);
    // Takes the first tick before the rounds begin, so that those wait for a later one.
    co_await beat.tick();
    std::size_t next = 0;
    for (auto _ : state) {
        // Makes one of the seven readers due in each round, in turn: 0 to 6, then 7 % 7 = 0 again.
        // From the eighth round on the watch already holds 1, so the round relies on set
        // announcing an equal value too.
        watches[next++ % watches.size()].set(1);
        const auto first = co_await select(token.cancelled(), readers[0].changed(), readers[1].changed(),
                                           readers[2].changed(), readers[3].changed(), readers[4].changed(),
                                           readers[5].changed(), readers[6].changed(), beat.tick());
        benchmark::DoNotOptimize(first.index());
    }
}
void AsyncChooseAmongNine(benchmark::State& state) {
    Loop loop;
    loop.run(choose_among_nine(state));
}
BENCHMARK(AsyncChooseAmongNine);

Task<> idle() {
    co_await sleep(1h);
}
Task<> spawn_idle_tasks(benchmark::State& state) {
    constexpr int kTasks = 10'000;
    for (auto _ : state) {
        const std::size_t before = mallinfo2().uordblks;
        TaskSet<> tasks;
        for (int i = 0; i < kTasks; ++i) tasks.spawn(idle());
        // Gives the spawned tasks their turn, so that they have started when the memory is read.
        // The set is still alive at that point and goes at the end of the round.
        co_await yield();
        state.counters["MB"] = static_cast<double>(mallinfo2().uordblks - before) / 1e6;
    }
}
void AsyncTenThousandIdleTasks(benchmark::State& state) {
    Loop loop;
    loop.run(spawn_idle_tasks(state));
}
BENCHMARK(AsyncTenThousandIdleTasks)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pelisto::async
