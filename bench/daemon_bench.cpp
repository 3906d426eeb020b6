#include "async/async.h"
#include "async/line_stream.h"
#include "async/stream.h"
#include "base/json.h"
#include "base/testing.h"
#include "bench/household.h"
#include "bench/process.h"
#include "cloud/document.h"
#include "platform/child.h"
#include "platform/local_socket.h"
#include "tests/pelisto/two_computers.h"

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <unistd.h>

namespace pelisto {
namespace {

pid_t process_behind(const async::Stream& connection) {
    ucred process{};
    socklen_t size = sizeof process;
    ::getsockopt(connection.descriptor(), SOL_SOCKET, SO_PEERCRED, &process, &size);
    return process.pid;
}

class Daemon {
public:
    Daemon() {
        ::setenv("PELISTO_SOCKET", socket_.c_str(), 1);
        process_.emplace(platform::Child::start(PELISTO_PROGRAM, {"start", folder_ / "data"}).value());
    }

    // Gives the daemon's process.
    async::Task<pid_t> answers() {
        for (;;) {
            auto connection = platform::connect_to_local_socket(socket_);
            if (!connection) {
                co_await async::yield();
                continue;
            }
            const pid_t process = process_behind(*connection);
            async::LineStream lines(std::move(*connection));
            co_await lines.write("{\"op\":\"snapshot\"}\n");
            if (co_await lines.read_line()) co_return process;
        }
    }

private:
    const testing::TestFolder folder_;
    const std::string socket_ = folder_ / "pelisto.sock";
    std::optional<platform::Child> process_;
};

async::Task<> start_daemon() {
    Daemon daemon;
    co_await daemon.answers();
}

// Until the local channel answers.
void DaemonStart(benchmark::State& state) {
    async::Loop loop;
    for (auto _ : state) loop.run(start_daemon());
}
BENCHMARK(DaemonStart)->Unit(benchmark::kMillisecond)->UseRealTime();

async::Task<> leave_daemon_alone(benchmark::State& state) {
    constexpr std::chrono::seconds kWhile(20);
    Daemon daemon;
    const pid_t process = co_await daemon.answers();
    co_await async::sleep(std::chrono::seconds(2));  // what it does at its start
    const auto before = processor_time(process);
    co_await async::sleep(kWhile);
    state.counters["percent_of_a_core"] = 100.0 * (processor_time(process) - before) / Duration(kWhile);
    state.counters["megabytes"] = proportional_megabytes(process);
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
    constexpr std::chrono::seconds kWhile(20);
    const platform::testing::TestKeyring keyring;
    small_cloud::SmallCloud cloud;
    const small_cloud::HttpServer server(cloud);
    const Household household(static_cast<int>(state.range(0)), async::utc_now());
    for (const auto& device : household.devices) {
        put(cloud, "devices/" + std::string(device.id.text()), device.fields);
    }
    for (const auto& battery : household.batteries) {
        put(cloud, "batteries/" + std::string(battery.id.text()), battery.fields);
    }
    testing::Computer computer(PELISTO_PROGRAM, "Masa", server.host());
    co_await computer.begin(cloud, std::nullopt);
    co_await async::sleep(std::chrono::seconds(5));
    const pid_t process = process_behind(platform::connect_to_local_socket(computer.desk.socket).value());
    const auto before = processor_time(process);
    co_await async::sleep(kWhile);
    state.counters["percent_of_a_core"] = 100.0 * (processor_time(process) - before) / Duration(kWhile);
    state.counters["megabytes"] = proportional_megabytes(process);
}

void FleetIdle(benchmark::State& state) {
    async::Loop loop;
    for (auto _ : state) loop.run(leave_fleet_alone(state));
}
BENCHMARK(FleetIdle)->ArgName("devices")->Arg(50)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();

}  // namespace
}  // namespace pelisto
