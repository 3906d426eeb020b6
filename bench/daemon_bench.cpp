/*
 * Measures the real daemon as a process of its own: the time from its start until it answers, and
 * what it uses while left alone, both before anyone has signed in and with a fleet. The cloud it
 * talks to is a server inside this process. A desk is first set up with begin, then the daemon is
 * started, and for the idle cases its process id goes to measure_rest.
 */
#include "async/async.h"
#include "base/json.h"
#include "bench/household.h"
#include "bench/process.h"
#include "cloud/document.h"
#include "platform/local_socket.h"
#include "tests/pelisto/two_computers.h"

#include <cstdlib>

#include <benchmark/benchmark.h>
#include <sys/socket.h>

namespace pelisto {
namespace {

// Connects to the daemon's socket and asks the kernel who is at the other end, so the daemon must
// already be listening. The credentials start zeroed, so the id is 0 unless the kernel fills it
// in.
pid_t process_behind(const testing::Desk& desk) {
    const auto connection = platform::connect_to_local_socket(desk.socket);
    ucred process{};
    socklen_t size = sizeof process;
    ::getsockopt(connection.value().descriptor(), SOL_SOCKET, SO_PEERCRED, &process, &size);
    return process.pid;
}

// A computer on which nobody has signed in yet.
struct NewDesk {
    async::Task<> begin() { co_await desk.run({"init", desk.data}); }

    // Until the local channel answers.
    async::Task<testing::Program> start_daemon() {
        testing::Program daemon = desk.start({"daemon", desk.data});
        // Ends the whole benchmark if no answer comes within ten seconds, so that a daemon that
        // hangs is not reported as a slow start.
        if (!co_await async::with_timeout(std::chrono::seconds(10), desk.state(""))) std::abort();
        co_return daemon;
    }

    // The order of the members matters: the server needs the cloud, and the desk needs the
    // server's host. They go in reverse, the desk first.
    const platform::testing::TestKeyring keyring;
    small_cloud::SmallCloud cloud;
    const small_cloud::HttpServer server{cloud};
    testing::Desk desk{PELISTO_PROGRAM, server.host()};
};

void DaemonStart(benchmark::State& state) {
    async::Loop loop;
    NewDesk computer;
    loop.run(computer.begin());
    // The daemon's handle is dropped at the end of the statement, so letting go of it is part of
    // the round and comes before the next start.
    for (auto _ : state) loop.run(computer.start_daemon());
}
BENCHMARK(DaemonStart)->Unit(benchmark::kMillisecond)->UseRealTime();

async::Task<> leave_daemon_alone(benchmark::State& state) {
    NewDesk computer;
    co_await computer.begin();
    // Kept in a variable so that the handle lasts until the measuring is over.
    const testing::Program daemon = co_await computer.start_daemon();
    co_await measure_rest(state, process_behind(computer.desk));
}

void DaemonIdle(benchmark::State& state) {
    async::Loop loop;
    for (auto _ : state) loop.run(leave_daemon_alone(state));
}
BENCHMARK(DaemonIdle)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();

template <class Record>
void put(small_cloud::SmallCloud& cloud, const std::string& path, const Record& record) {
    cloud.documents.put("apps/pelisto/users/ada/" + path,
                        json::write_text(cloud::documents::encode(record).value()).value());
}

// Signed in, while nothing happens to anybody's devices: under 0.2 % of a core and 25 MB for 50 of them.
async::Task<> leave_fleet_alone(benchmark::State& state) {
    const platform::testing::TestKeyring keyring;
    small_cloud::SmallCloud cloud;
    const small_cloud::HttpServer server(cloud);
    // For 50 devices this is 50 device records and 150 batteries. They are put into the cloud
    // before the computer begins, so that they are there when it first looks.
    const Household household(static_cast<int>(state.range(0)), async::utc_now());
    for (const auto& device : household.devices) {
        put(cloud, "devices/" + std::string(device.id.text()), device.fields);
    }
    for (const auto& battery : household.batteries) {
        put(cloud, "batteries/" + std::string(battery.id.text()), battery.fields);
    }
    testing::Computer computer(PELISTO_PROGRAM, "Masa", server.host());
    co_await computer.begin(cloud, std::nullopt);
    co_await measure_rest(state, process_behind(computer.desk));
}

void FleetIdle(benchmark::State& state) {
    async::Loop loop;
    for (auto _ : state) loop.run(leave_fleet_alone(state));
}
BENCHMARK(FleetIdle)->ArgName("devices")->Arg(50)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();

}  // namespace
}  // namespace pelisto
