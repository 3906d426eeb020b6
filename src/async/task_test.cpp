/*
 * Nested coroutines run on a loop in virtual time to pin down when a task starts, in which order
 * its frames are destroyed, where its exceptions surface and how it shares the loop with others.
 * Guards write their names to a log as they die, which makes the order of destruction visible. The
 * last test breaks rules on purpose and expects the process to end with a given message.
 */
#include "async/task.h"

#include "async/async.h"
#include "async/loop_state.h"
#include "async/testing.h"

#include <stdexcept>
#include <string>
#include <vector>

#include <gtest/gtest.h>

namespace pelisto::async {
namespace {

using namespace std::chrono_literals;

// Writes down when it dies.
struct Guard {
    std::vector<std::string>& log;
    std::string name;
    ~Guard() { log.push_back(name); }
};

// The parameter is a pointer because it is moved into the coroutine's frame: the emptied original
// logs nothing, while a Guard passed by value would log the death of each copy.
Task<int> inner(std::vector<std::string>& log, [[maybe_unused]] std::unique_ptr<Guard> parameter) {
    const Guard guard{log, "inner"};
    co_await sleep(1h);
    co_return 7;
}

Task<int> outer(std::vector<std::string>& log) {
    const Guard first{log, "first"};
    const Guard second{log, "second"};
    const int result = co_await inner(log, std::unique_ptr<Guard>(new Guard{log, "parameter"}));
    co_return result + 1;
}

TEST(Task, RunsWhenAwaitedAndGivesItsResult) {
    std::vector<std::string> log;
    Loop loop(Loop::Time::Virtual);
    Task<int> task = outer(log);
    // The call has only made the frame: the body, and with it the first guard, starts when the
    // loop runs the task.
    EXPECT_TRUE(log.empty());
    EXPECT_EQ(loop.run(std::move(task)), 8);
    EXPECT_EQ(log, (std::vector<std::string>{"inner", "parameter", "second", "first"}));
}

TEST(Task, EndsAtOnceInnermostGuardsFirst) {
    std::vector<std::string> log;
    Loop loop(Loop::Time::Virtual);
    Task<int> task = outer(log);
    // One turn brings the task into the sleep of inner(), with all four guards alive.
    EXPECT_FALSE(loop.run_turns(task, 1));
    EXPECT_TRUE(log.empty());
    // Destroys the suspended frames from the inside out, without running the rest of their bodies.
    // The order is the same as after a normal end.
    task.reset();
    EXPECT_EQ(log, (std::vector<std::string>{"inner", "parameter", "second", "first"}));
    EXPECT_FALSE(task);
}

Task<> fail() {
    // Suspends first, so that the exception comes from a resumed task and not from its first step.
    co_await yield();
    throw std::runtime_error("broken");
}

Task<std::string> catching() {
    try {
        co_await fail();
    } catch (const std::runtime_error& error) {
        co_return error.what();
    }
    co_return "nothing";
}

// Ready only after a while, and then it throws before it gives anything.
struct FailsWhenAsked {
    bool poll(Node& node) {
        if (!waiting.poll(node)) return false;
        // Thrown from poll(), so take() is not reached and the waiting side has to handle a
        // failure of the question itself.
        throw std::runtime_error("broken when asked");
    }
    void take() {}
    void leave() { waiting.leave(); }
    Sleep waiting = sleep(1s);
};

Task<std::string> catching_when_asked() {
    std::string text;
    try {
        co_await FailsWhenAsked();
    } catch (const std::runtime_error& error) {
        text = error.what();
    }
    // Another wait after the catch shows that the task can still be suspended and resumed
    // normally.
    co_await yield();
    co_return text;
}

Task<> fail_when_asked() {
    const Outcome<void> guarded_one = co_await guarded(FailsWhenAsked());
    EXPECT_EQ(guarded_one.error_text(), "broken when asked");
    // Unlike guarded(), select() lets the exception through, and it ends this task long before the
    // hour is over.
    co_await select(FailsWhenAsked(), sleep(1h));
}

TEST(Task, ExceptionsReachWhoeverWaits) {
    Loop loop(Loop::Time::Virtual);
    EXPECT_EQ(loop.run(catching()), "broken");
    EXPECT_THROW(loop.run(fail()), std::runtime_error);
    EXPECT_EQ(loop.run(catching_when_asked()), "broken when asked");
    EXPECT_THROW(loop.run(fail_when_asked()), std::runtime_error);
}

Task<> many_waits(int& count) {
    for (; count < 1000; ++count) co_await sleep(0s);
}

Task<int> watch_the_busy_one(int& count) {
    TaskSet<> set;
    set.spawn(many_waits(count));
    // Two yields give the spawned task its chance to run. It must have counted by then, but must
    // not have got through its 1000 waits in one go.
    co_await yield();
    co_await yield();
    co_return count;
}

TEST(Task, OneThatIsNeverOutOfWorkLetsOthersRun) {
    Loop loop(Loop::Time::Virtual);
    int count = 0;
    const int seen = loop.run(watch_the_busy_one(count));
    EXPECT_GT(seen, 0);
    EXPECT_LT(seen, 1000);
}

Task<> end_myself(TaskSet<>& set) {
    co_await yield();
    // The set owns the very task that makes this call, so clear() would destroy a frame that is
    // still running.
    set.clear();
}

Task<> spawn_one_that_ends_itself() {
    TaskSet<> set;
    set.spawn(end_myself(set));
    co_await set.next();
}

Task<> wait_for_ever() {
    // The token is local and nobody else holds it, so nothing can end this wait.
    CancelToken token;
    co_await token.cancelled();
}

TEST(TaskDeathTest, BrokenRulesEndTheProcessWithTheirReason) {
    const auto in_loop = [](Task<> (*task)()) {
        Loop loop(Loop::Time::Virtual);
        loop.state().longest_silence = 0s;
        loop.run(task());
    };
    EXPECT_DEATH(in_loop(spawn_one_that_ends_itself), "a task was ended from inside itself");
    // No loop exists on this thread here, and the clock needs one.
    EXPECT_DEATH(MonoClock::now(), "the thread has none");
    EXPECT_DEATH(
        {
            auto loop = std::make_unique<Loop>(Loop::Time::Virtual);
            TaskSet<> set;
            set.spawn(wait_for_ever());
            loop.reset();
        },
        "a task outlives its loop");
    // A lambda without captures converts to the function pointer that in_loop takes. The message
    // must name two places, one for each of the nested waits.
    EXPECT_DEATH(in_loop([]() -> Task<> { co_await wait_for_ever(); }),
                 "nothing is ready and no timer runs\n  waits task_test.cpp:[0-9]+ < task_test.cpp:[0-9]+");
}

}  // namespace
}  // namespace pelisto::async
