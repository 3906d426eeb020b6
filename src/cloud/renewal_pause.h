#pragma once

#include "async/pause.h"

namespace pelisto::cloud {

// How long the identity service is left alone after it gave no new token. In an outage every device of every
// household needs one, and a service that counts what it has refused would let none of them in again.
//
// Pauses grow, and have a random part, so that those who failed together don't come back together. They end
// at the latest 50 seconds after the service was asked, and early when something has come back.
class RenewalPause {
public:
    // It has to outlive this.
    explicit RenewalPause(const async::Comeback& comeback) : back_(comeback.subscribe()) {}

    bool is_over() const { return back_.has_changed() || async::MonoClock::now() >= until_; }

    // Begins one after a request of that moment, which is as long as the service wishes, if it can be.
    void begin(async::Instant asked, Duration wished);

    // The next one is the first again.
    void end();

private:
    async::WatchReader<async::Unit> back_;  // since it began
    Duration length_{};
    async::Instant until_;
};

}  // namespace pelisto::cloud
