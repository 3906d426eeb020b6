/*
 * Times two pieces of work on a made-up household of a given size: a turn in which nothing has
 * changed, and the making of the state document. What they work on is prepared before the timed
 * loop. The quiet turn builds the view again, compares it with the one shown and then reconciles
 * the publications.
 */
#include "bench/household.h"
#include "daemon/facts_testing.h"
#include "engine/testing.h"
#include "fleet/fleet_view.h"
#include "fleet/publications.h"

#include <benchmark/benchmark.h>

namespace pelisto {
namespace {

const Timestamp kNow = *Timestamp::parse("2026-01-02T03:04:05Z");

// What each turn of the fleet's loop does while nothing happens: once a second, to stay under 1 ms.
void quiet_turn_of_the_fleet(benchmark::State& state) {
    const Household household(static_cast<int>(state.range(0)), kNow);
    cloud::testing::TestFleet cloud;
    const engine::testing::TestAccount account(cloud);
    fleet::Publications publications(account.context, {});
    publications.batteries = household.batteries;
    // Comes after the batteries are set, as the baseline is to be taken from them.
    publications.seed_alert_baseline();
    fleet::WriteBackoff writes;
    async::Loop loop(async::Loop::Time::Virtual);
    fleet::FleetView shown;
    for (auto _ : state) {
        fleet::FleetView view = fleet::fleet_view(household.devices, publications.batteries, kNow);
        // The first round replaces the empty view. Later ones find an equal view, which costs a
        // comparison to the end.
        if (view != shown) shown = std::move(view);
        // Parameters are kept in the coroutine's own frame, while captures would belong to the
        // lambda object.
        loop.run([](fleet::Publications& its_publications, fleet::WriteBackoff& its_writes) -> async::Task<> {
            co_await its_publications.reconcile(its_writes, kNow);
        }(publications, writes));
    }
}
BENCHMARK(quiet_turn_of_the_fleet)->ArgName("devices")->Arg(200)->Unit(benchmark::kMillisecond);

// To be made in under 2 ms for 50 devices.
void make_the_state_document(benchmark::State& state) {
    const Household household(static_cast<int>(state.range(0)), kNow);
    daemon::testing::Sources sources;
    sources.show_fleet();
    sources.fleet.set(fleet::fleet_view(household.devices, household.batteries, kNow));
    // Taken once the view is set, so that the rounds make only the document.
    const daemon::Facts facts = sources.facts();
    for (auto _ : state) benchmark::DoNotOptimize(daemon::state_document(facts));
}
BENCHMARK(make_the_state_document)->ArgName("devices")->Arg(50)->Arg(200)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pelisto
