#include "async/async.h"
#include "async/line_stream.h"
#include "async/stream.h"
#include "base/testing.h"
#include "bench/process.h"
#include "platform/child.h"
#include "platform/local_socket.h"

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <unistd.h>

namespace pelisto {
namespace {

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
            ucred process{};
            socklen_t size = sizeof process;
            ::getsockopt(connection->descriptor(), SOL_SOCKET, SO_PEERCRED, &process, &size);
            async::LineStream lines(std::move(*connection));
            co_await lines.write("{\"op\":\"snapshot\"}\n");
            if (co_await lines.read_line()) co_return process.pid;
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

double resident_megabytes(pid_t process) {
    double pages = 0;
    std::ifstream("/proc/" + std::to_string(process) + "/statm") >> pages >> pages;
    return pages * static_cast<double>(::sysconf(_SC_PAGESIZE)) / 1e6;
}

async::Task<> leave_daemon_alone(benchmark::State& state) {
    constexpr std::chrono::seconds kWhile(20);
    Daemon daemon;
    const pid_t process = co_await daemon.answers();
    co_await async::sleep(std::chrono::seconds(2));  // what it does at its start
    const auto before = processor_time(process);
    co_await async::sleep(kWhile);
    state.counters["percent_of_a_core"] = 100.0 * (processor_time(process) - before) / Duration(kWhile);
    state.counters["megabytes"] = resident_megabytes(process);
}

void DaemonIdle(benchmark::State& state) {
    async::Loop loop;
    for (auto _ : state) loop.run(leave_daemon_alone(state));
}
BENCHMARK(DaemonIdle)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();

}  // namespace
}  // namespace pelisto
