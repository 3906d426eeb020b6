#include "link/devices_testing.h"

#include <ctime>

#include <benchmark/benchmark.h>
#include <malloc.h>

namespace pelisto::link {
namespace {

using namespace std::chrono_literals;

constexpr int kLinks = 40;
constexpr Duration kWatched = 5s;

// One device with a link to each of many others, and nothing to say.
async::Task<> keep_quiet(benchmark::State& state) {
    testing::LinkedDevices devices(kLinks + 1);
    std::vector<std::shared_ptr<QuicLinkSession>> sessions;
    for (int i = 1; i <= kLinks + 1; ++i) sessions.push_back(co_await devices.join(i));
    const std::size_t memory = mallinfo2().uordblks;
    std::vector<LinkLease> leases;
    for (int i = 2; i <= kLinks + 1; ++i) {
        const auto link = co_await sessions.front()->ensure_connected(devices.id(i), false);
        leases.push_back(link.value()->lease());
    }
    co_await async::sleep(1s);
    state.counters["KB_an_end"] = static_cast<double>(mallinfo2().uordblks - memory) / 1'000 / (2 * kLinks);
    const std::clock_t start = std::clock();
    co_await async::sleep(kWatched);
    const double used = static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
    state.counters["percent_of_a_core"] =
        100 * used / std::chrono::duration<double>(kWatched).count() / (2 * kLinks);
}

// To stay under 0.02 % of a core and 150 KB for each end.
void quiet_links(benchmark::State& state) {
    async::Loop loop;
    for (auto _ : state) loop.run(keep_quiet(state));
}
BENCHMARK(quiet_links)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pelisto::link
