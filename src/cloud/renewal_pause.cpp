#include "cloud/renewal_pause.h"

#include <algorithm>
#include <chrono>

namespace pelisto::cloud {

using namespace std::chrono_literals;
using async::Instant;

namespace {
constexpr Duration kFirst = 2s;
constexpr Duration kLongest = 40s;  // without the random part, of up to a quarter
constexpr Duration kLatest = 50s;
}  // namespace

void RenewalPause::begin(Instant asked, Duration wished) {
    if (back_.has_changed()) length_ = {};
    back_.get_and_mark();
    length_ = std::clamp(std::max(2 * length_, wished), kFirst, kLongest);
    // No two machines have run for equally long.
    const Instant now = async::MonoClock::now();
    const Duration random = now.time_since_epoch() % (length_ / 4);
    until_ = std::min(now + length_ + random, asked + kLatest);
}

void RenewalPause::end() {
    length_ = {};
    until_ = {};
}

}  // namespace pelisto::cloud
