#pragma once

#include "async/async.h"

#include <functional>

namespace pelisto::async::testing {

// Drops a task at each of its waits in turn: it runs for 0, 1, 2 ... turns of the loop, until it ends by
// itself, each time from the start and in virtual time. Right after each drop, in the same statement, `check`
// looks whether everything is as if the task had never been: guards have run, locks are free, readers are
// gone. Gives how many turns the task takes.
//
//     EXPECT_GT(abandon_everywhere([&] { return upload(mutex); }, [&] { EXPECT_FALSE(mutex.is_locked()); }),
//     3);
int abandon_everywhere(const std::function<Task<>()>& make, const std::function<void()>& check);

}  // namespace pelisto::async::testing
