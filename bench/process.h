#pragma once

#include "async/async.h"

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <fstream>
#include <string>

#include <benchmark/benchmark.h>
#include <sys/types.h>

// What the kernel knows of a process that is being measured.
namespace pelisto {

// The time for which all its threads have run.
inline std::chrono::nanoseconds processor_time(pid_t process) {
    std::chrono::nanoseconds sum{};
    const std::filesystem::path threads = "/proc/" + std::to_string(process) + "/task";
    for (const auto& thread : std::filesystem::directory_iterator(threads)) {
        std::int64_t time = 0;
        std::ifstream(thread.path() / "schedstat") >> time;
        sum += std::chrono::nanoseconds(time);
    }
    return sum;
}

// Its memory, with its part of what it shares with others.
inline double proportional_megabytes(pid_t process) {
    std::ifstream file("/proc/" + std::to_string(process) + "/smaps_rollup");
    for (std::string word; file >> word;) {
        double kilobytes = 0;
        if (word == "Pss:" && file >> kilobytes) return kilobytes * 1024 / 1e6;
    }
    return 0;
}

// What it takes while nothing happens, once it has done what it does at its start.
inline async::Task<> measure_rest(benchmark::State& state, pid_t process) {
    constexpr std::chrono::seconds kWhile(20);
    co_await async::sleep(std::chrono::seconds(5));
    const auto before = processor_time(process);
    co_await async::sleep(kWhile);
    state.counters["percent_of_a_core"] = 100.0 * (processor_time(process) - before) / Duration(kWhile);
    state.counters["megabytes"] = proportional_megabytes(process);
}

}  // namespace pelisto
