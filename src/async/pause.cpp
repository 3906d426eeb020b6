#include "async/pause.h"

#include "async/select.h"

#include <algorithm>

namespace pelisto::async {

Duration Pauses::begin(Duration at_most) {
    if (back_.has_changed()) reset();
    back_.get_and_mark();
    length_ = std::min(std::clamp(2 * length_, first_, longest_), at_most);
    until_ = later(MonoClock::now(), length_);
    return length_;
}

Task<> Pauses::over() {
    const auto event = co_await select(back_.changed(), sleep_until(until_));
    if (event.index() == 0) reset();
}

}  // namespace pelisto::async
