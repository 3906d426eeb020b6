/*
 * Measures ssh from one test computer to another, directly and through the daemons, and reports
 * bulk throughput and key-press delay as counters. Each measurement starts its own Session, which
 * makes two named pipes and then launches ssh with them as input and output. The coroutines write
 * keys into one pipe and read the screen from the other. The computers must have begun before a
 * Session is made, and the four measurements run one after another, so they do not compete.
 */
#include "async/async.h"
#include "async/stream.h"
#include "tests/pelisto/two_computers.h"

#include <algorithm>
#include <vector>

#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <sys/stat.h>

// The secure shell of another device, through two daemons on this machine, beside the same connection
// without them. At least half as much is to arrive in the same time, and a key press is to come back less
// than 2 ms later.
namespace pelisto {
namespace {

using async::Task;

constexpr std::size_t kBulk = 500'000'000;
constexpr int kKeys = 500;

double seconds_since(async::Instant start) {
    return std::chrono::duration<double>(async::MonoClock::now() - start).count();
}

// A session on the desk, with pipes in place of a terminal.
struct Session {
    Session(testing::TwoComputers& computers, bool through_pelisto, const std::string& command)
        : folder(computers.laptop.desk.folder().path()) {
        const testing::ShellServer& shells = computers.shells;
        // Single quotes hand the command to ssh as one argument, so the command itself must hold
        // none.
        const std::string arguments = " '" + command + "' <" + name("keys") + " >" + name("screen");
        if (through_pelisto) {
            const std::string ssh = "ssh" + shells.options_through_pelisto() + computers.host;
            program.emplace(computers.reach(ssh + arguments, true));
        } else {
            const std::string ssh = "ssh" + shells.options() + shells.address;
            program.emplace(computers.laptop.desk.shell(ssh + arguments));
        }
    }

    std::string name(const std::string& pipe) const { return folder + '/' + pipe; }
    async::Stream open(const std::string& pipe) const {
        ::mkfifo(name(pipe).c_str(), 0600);
        // Opening a pipe for both reading and writing succeeds on Linux before ssh has opened its
        // end. It also means that the screen shows no end of file when ssh leaves, so readers must
        // count bytes.
        return async::Stream(::open(name(pipe).c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC));
    }

    std::string folder;
    // Both pipes are opened as members, before the constructor body starts the program that
    // redirects to them. They need folder, so it must stay declared first.
    async::Stream keys = open("keys");
    async::Stream screen = open("screen");
    std::optional<async::Running<std::string>> program;
};

Task<double> receive(testing::TwoComputers& computers, bool through_pelisto) {
    Session session(computers, through_pelisto, "head -c " + std::to_string(kBulk) + " /dev/zero");
    Bytes piece(65'536);
    // The clock starts only after the first piece, which leaves the start of ssh and its login out
    // of the time.
    std::size_t received = static_cast<std::size_t>(co_await session.screen.read_some(piece));
    const async::Instant start = async::MonoClock::now();
    while (received < kBulk) {
        received += static_cast<std::size_t>(co_await session.screen.read_some(piece));
    }
    const double seconds = seconds_since(start);
    co_await *session.program;
    // Bytes per second become megabytes of a million bytes: 500,000,000 bytes in 4 s give 125.
    co_return kBulk / seconds / 1e6;
}

Task<double> press_keys(testing::TwoComputers& computers, bool through_pelisto) {
    Session session(computers, through_pelisto, "cat");
    std::vector<double> milliseconds;
    std::uint8_t key = 'x';
    for (int i = 0; i < kKeys; ++i) {
        const async::Instant start = async::MonoClock::now();
        co_await session.keys.write_some({&key, 1});
        co_await session.screen.read_some({&key, 1});
        milliseconds.push_back(seconds_since(start) * 1e3);
    }
    std::ranges::sort(milliseconds);
    // The median, so a few slow presses do not move the result: of 500 sorted times, the one at
    // index 250.
    co_return milliseconds[milliseconds.size() / 2];
}

Task<> measure(benchmark::State& state) {
    testing::TwoComputers computers(PELISTO_FULL_PROGRAM);
    co_await computers.begin();
    state.counters["direct_MB_s"] = co_await receive(computers, false);
    state.counters["MB_s"] = co_await receive(computers, true);
    state.counters["direct_key_ms"] = co_await press_keys(computers, false);
    state.counters["key_ms"] = co_await press_keys(computers, true);
}

void shell_of_another_device(benchmark::State& state) {
    for (auto _ : state) async::Loop().run(measure(state));
}
// One iteration is enough, since it already moves the bulk twice and presses 1000 keys.
BENCHMARK(shell_of_another_device)->Iterations(1)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pelisto
