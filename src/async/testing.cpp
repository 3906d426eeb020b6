#include "async/testing.h"

namespace pelisto::async::testing {

int abandon_everywhere(const std::function<Task<>()>& make, const std::function<void()>& check) {
    for (int turns = 0;; ++turns) {
        Loop loop(Loop::Time::Virtual);
        Task<> task = make();
        const bool ended = loop.run_turns(task, turns);
        if (ended) task.take();
        task.reset();
        check();
        if (ended) return turns;
    }
}

}  // namespace pelisto::async::testing
