#pragma once

#include "async/task.h"
#include "async/watch.h"

namespace pelisto::async {

// Says that something which was away is there again: the network, or the cloud. Whoever waits before trying
// again listens to it, so that no pause outlives its reason. Whoever notices such a return tells it here, and
// so does a person who wants no more waiting.
//
// What works all the time has not come back. Told each time, it would have whatever is denied asked for
// without end.
//
// Copies are the same one.
class Comeback {
public:
    void tell() const { watch_->set({}); }
    WatchReader<Unit> subscribe() const { return watch_->subscribe(); }

private:
    std::shared_ptr<Watch<Unit>> watch_ = std::make_shared<Watch<Unit>>();
};

// The pauses between attempts: each twice as long as the one before, up to the longest. One is over as soon
// as something has come back, and then they are short again.
//
//     Pauses pauses(account.comeback, 1s, 60s);
//     while (!co_await attempt()) co_await pauses.next();
class Pauses {
public:
    // Scattered ones last up to twice as long, at random: devices that have lost a server at the same
    // moment don't come back to it at the same moment.
    enum class Lengths : std::uint8_t { Exact, Scattered };

    Pauses(Comeback comeback, Duration first, Duration longest, Lengths lengths = Lengths::Exact)
        : comeback_(std::move(comeback)),
          back_(comeback_.subscribe()),
          first_(first),
          longest_(longest),
          lengths_(lengths) {}

    // Begins a pause, which is ready when it is over.
    Task<> next() {
        begin();
        return over();
    }

    // The same in steps, for those who tell how long it is, or do something else meanwhile. `at_most` is for
    // this pause alone. One that is wished, as by a server, is no longer than the longest either.
    Duration begin(Duration at_most = Duration::max(), Duration wished = {});
    Duration length() const { return length_; }  // of the latest one
    bool is_over() const { return back_.has_changed() || MonoClock::now() >= until_; }
    Task<> over();

    // After a success: this one is over, and the next one is the first again.
    void reset() {
        length_ = {};
        until_ = {};
    }

private:
    const Comeback comeback_;  // kept alive
    WatchReader<Unit> back_;   // since the latest pause began
    const Duration first_;
    const Duration longest_;
    const Lengths lengths_;
    Duration length_{};
    Instant until_;
};

}  // namespace pelisto::async
