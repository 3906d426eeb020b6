#include "async/blocking.h"

#include "async/async.h"

#include <atomic>
#include <semaphore>
#include <stdexcept>
#include <thread>

#include <gtest/gtest.h>

namespace pelisto::async {
namespace {

using namespace std::chrono_literals;

Task<> use_pool(std::shared_ptr<std::atomic<int>> finished) {
    const auto here = std::this_thread::get_id();
    const auto there = co_await run_blocking([] { return std::this_thread::get_id(); });
    EXPECT_NE(here, there);
    const auto failed = co_await guarded(run_blocking([] { throw std::runtime_error("disk"); }));
    EXPECT_EQ(failed.error_text(), "disk");

    // The clock stands still meanwhile, so a time limit does not pass.
    const auto gate = std::make_shared<std::binary_semaphore>(0);
    auto job = run_blocking([gate, finished] {
        gate->acquire();
        return ++*finished;
    });
    const auto first = co_await select(job, yield());
    EXPECT_EQ(first.index(), 1);
    gate->release();
    const auto in_time = co_await with_timeout(1ns, job);
    EXPECT_EQ(in_time, 1);

    // Abandoned work runs to its end all the same.
    const auto abandoned = co_await select(run_blocking([finished] { ++*finished; }), yield());
    EXPECT_EQ(abandoned.index(), 1);
}

// Whoever waits for a person holds up nobody but those behind them, who keep their order.
Task<> wait_for_a_person() {
    const auto person = std::make_shared<std::binary_semaphore>(0);
    const auto order = std::make_shared<std::string>();
    auto first = run_patiently([person, order] {
        person->acquire();
        *order += "1";
    });
    auto event = co_await select(first, yield());
    EXPECT_EQ(event.index(), 1);
    // Abandoned at once, and done all the same.
    event = co_await select(run_patiently([order] { *order += "2"; }), yield());
    EXPECT_EQ(event.index(), 1);
    for (int i = 0; i < 4; ++i) co_await run_blocking([] {});

    EXPECT_FALSE(Loop::current().finish(1ms));
    person->release();
    EXPECT_TRUE(Loop::current().finish(1min));
    EXPECT_EQ(*order, "12");
}

TEST(Blocking, IsPatientInOrder) {
    Loop(Loop::Time::Virtual).run(wait_for_a_person());
}

TEST(Blocking, RunsBesideTheLoop) {
    const auto finished = std::make_shared<std::atomic<int>>(0);
    {
        Loop loop(Loop::Time::Virtual);
        loop.run(use_pool(finished));
    }
    EXPECT_EQ(*finished, 2);
}

}  // namespace
}  // namespace pelisto::async
