/*
 * Works out how long a pause lasts, then waits for its end or for a comeback, whichever is first.
 */
#include "async/pause.h"

#include "async/select.h"

#include <algorithm>

namespace pelisto::async {

Duration Pauses::begin(Duration at_most, Duration wished) {
    if (back_.has_changed()) reset();
    back_.get_and_mark();
    length_ = std::min(std::clamp(std::max(2 * length_, wished), first_, longest_), at_most);
    const Instant now = MonoClock::now();
    Duration more{};
    // No two machines have run for equally long.
    if (lengths_ == Lengths::Scattered) {
        // With `at_most` equal to `length_` there is nothing to add: Duration(1) keeps the divisor
        // above zero, and the remainder is 0.
        more = now.time_since_epoch() % std::max(std::min(length_, at_most - length_), Duration(1));
    }
    until_ = later(now, length_ + more);
    return length_;
}

Task<> Pauses::over() {
    const auto event = co_await select(back_.changed(), sleep_until(until_));
    if (event.index() == 0) reset();
}

}  // namespace pelisto::async
