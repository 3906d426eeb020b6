#pragma once

#include "async/async.h"

#include <atomic>
#include <cstdint>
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

// What lies outside of the program, as a test's stand-ins show it: keyring, server, name server, disk. They
// ask here at each call, from any thread, and one call of a run meets trouble.
class Outside {
public:
    enum Trouble : std::uint8_t { None, Failure, Silence };

    Outside(int troubled_call, Trouble trouble) : troubled_call_(troubled_call), trouble_(trouble) {}

    // What becomes of the call that is made now. After Silence it is never answered.
    Trouble call() { return calls_++ == troubled_call_ ? trouble_ : None; }

    int calls() const { return calls_; }
    Trouble met() const { return calls_ > troubled_call_ ? trouble_ : None; }

private:
    const int troubled_call_;
    const Trouble trouble_;
    std::atomic<int> calls_ = 0;
};

// Runs a task with a failure at its first call to the outside, then at its second, until a run gets through
// without one; then the same with silence. Each run must come to an end, from the start and in virtual time.
// Gives how many calls the task makes.
int trouble_everywhere(const std::function<Task<>(Outside& outside)>& make);

}  // namespace pelisto::async::testing
