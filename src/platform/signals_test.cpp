/*
 * Raises real signals to check that stop_signal takes them while its task lives, and that they end
 * the process again once it is dropped.
 */
#include "platform/signals.h"

#include "async/async.h"

#include <csignal>

#include <gtest/gtest.h>

namespace pelisto::platform {
namespace {

async::Task<> send(int signal) {
    ::raise(signal);
    co_return;
}

async::Task<int> wait_for(int signal) {
    // The signal has to be registered before raise runs, or it would end the test itself.
    const auto [received, sent] = co_await async::join(stop_signal(), send(signal));
    co_return received ? *received : 0;
}

bool ends_the_process(int signal) {
    struct sigaction action{};
    ::sigaction(signal, nullptr, &action);
    return action.sa_handler == SIG_DFL;
}

TEST(StopSignal, IsTakenWhileSomebodyWaits) {
    async::Loop loop(async::Loop::Time::Virtual);
    for (const int signal : {SIGINT, SIGTERM}) {
        EXPECT_EQ(loop.run(wait_for(signal)), signal);
        auto dropped = stop_signal();
        // One turn lets the task get as far as registering.
        loop.run_turns(dropped, 1);
        EXPECT_FALSE(ends_the_process(signal));
        dropped.reset();
        EXPECT_TRUE(ends_the_process(signal));
    }
}

}  // namespace
}  // namespace pelisto::platform
