/*
 * Times how long clients wait for a snapshot over the local socket. Server and clients share one
 * loop: a round publishes the document again, lets the clients ask together and keeps the wait of
 * the slowest. After the rounds these waits are sorted for the median and the worst. The server is
 * started and given a turn before the first round.
 */
#include "async/async.h"
#include "base/testing.h"
#include "ipc/client.h"
#include "ipc/server.h"
#include "model/ids_testing.h"

#include <algorithm>

#include <benchmark/benchmark.h>

namespace pelisto::ipc {
namespace {

StateDocument document_of(int devices) {
    const Timestamp now = *Timestamp::parse("2026-01-02T03:04:05Z");
    DesktopSnapshot snapshot;
    for (int i = 0; i < devices; ++i) {
        const model::DeviceId id = model::device_id(i);
        const std::string name = "Device " + std::to_string(i);
        snapshot.fleet.devices.push_back(
            {id,
             {.name = name,
              .form_factor = model::FormFactor::Laptop,
              .capabilities = {model::kPeerLink, model::kBatteryReport, model::KnownCapability("find.ring")},
              .last_seen_at = now}});
        // Each battery carries the id of the device just added, as its source and as its reporter.
        snapshot.fleet.batteries.push_back({model::SourceId::for_device(id),
                                            {.reporter = id,
                                             .kind = model::SourceKind::Self,
                                             .name = name,
                                             .components = {{.level_percent = 50}},
                                             .observed_at = now}});
    }
    return {.status = FleetStatus::Ready, .desktop = std::move(snapshot)};
}

// Answers at once and without effect, so that commands add no work of their own to the figures.
struct Nothing final : Commands {
    async::Task<CommandResult<void>> execute(Request) override { co_return {}; }
    async::Task<CommandResult<DesktopSnapshot>> desktop_command(json::Value) override {
        co_return DesktopSnapshot();
    }
    async::Task<CommandResult<std::unique_ptr<SshStream>>> open_ssh(model::DeviceId) override {
        co_return nullptr;
    }
};

// How long each of so many clients waits that ask at the same moment.
async::Task<std::vector<double>> ask(std::filesystem::path socket, std::int64_t clients) {
    // One start for all clients, so a wait includes the time spent behind the others.
    const async::Instant start = async::MonoClock::now();
    async::TaskSet<HostResult<DesktopSnapshot>> asking;
    for (std::int64_t i = 0; i < clients; ++i) asking.spawn(snapshot(socket));
    std::vector<double> milliseconds;
    // Takes the answers as they finish, not in the order of asking, so the list of times rises. It
    // ends when the set is empty.
    while (asking.size() > 0) {
        const auto snapshot = co_await asking.next();
        // A failed answer ends the benchmark, since it would otherwise count as a quick one.
        if (!snapshot.value.value()) std::abort();
        milliseconds.push_back(
            std::chrono::duration<double, std::milli>(async::MonoClock::now() - start).count());
    }
    co_return milliseconds;
}

// To stay under 3 ms for one client, from its request to the records that it reads. Of many at once, the
// slowest may take about as long as all of them one after the other.
void snapshot_over_the_channel(benchmark::State& state) {
    const pelisto::testing::TestFolder folder;
    const auto socket = folder / "pelisto.sock";
    const StateDocument document = document_of(static_cast<int>(state.range(0)));
    async::Loop loop;
    async::Watch<StateDocument> published{document};
    // Declared after the folder, the loop and the published document, so it is let go before them.
    const auto server =
        async::start(serve(socket, std::make_shared<Nothing>(), published.subscribe(), async::CancelToken()));
    std::vector<double> slowest;
    // Lets the server start to listen before anybody connects.
    loop.run([]() -> async::Task<> { co_await async::yield(); }());
    for (auto _ : state) {
        published.set(document);  // as if each snapshot told something new
        // Needs at least one client, as an empty list has no largest value.
        slowest.push_back(std::ranges::max(loop.run(ask(socket, state.range(1)))));
    }
    std::ranges::sort(slowest);
    // With an even number of rounds this is the upper of the two in the middle: of four, the
    // third.
    state.counters["median_ms"] = slowest[slowest.size() / 2];
    state.counters["worst_ms"] = slowest.back();
}
BENCHMARK(snapshot_over_the_channel)
    ->ArgNames({"devices", "clients"})
    ->Args({200, 1})
    ->Args({200, 32})
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pelisto::ipc
