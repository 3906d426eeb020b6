/*
 * Runs a freshly made task again and again, moving the point of its drop or of its trouble one
 * step further each time, until a run gets through untouched.
 */
#include "async/testing.h"

#include <string>

#include <gtest/gtest.h>

namespace pelisto::async::testing {

int abandon_everywhere(const std::function<Task<>()>& make, const std::function<void()>& check) {
    for (int turns = 0;; ++turns) {
        Loop loop(Loop::Time::Virtual);
        Task<> task = make();
        const bool ended = loop.run_turns(task, turns);
        // Rethrows what the task failed with, so a failure isn't taken for a normal end.
        if (ended) task.take();
        task.reset();
        check();
        if (ended) return turns;
    }
}

int trouble_everywhere(const std::function<Task<>(Outside& outside)>& make) {
    int calls = 0;
    for (const auto trouble : {Outside::Failure, Outside::Silence}) {
        for (int troubled_call = 0;; ++troubled_call) {
            SCOPED_TRACE((trouble == Outside::Failure ? "failure at call " : "silence at call ") +
                         std::to_string(troubled_call));
            Outside outside(troubled_call, trouble);
            Loop(Loop::Time::Virtual).run(make(outside));
            // With two calls, runs 0 and 1 meet trouble; run 2 makes calls 0 and 1 only, meets
            // none and gives the count 2.
            if (outside.met() != Outside::None) continue;
            calls = outside.calls();
            break;
        }
    }
    return calls;
}

}  // namespace pelisto::async::testing
