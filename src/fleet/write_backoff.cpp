#include "fleet/write_backoff.h"

#include "base/log.h"

#include <algorithm>
#include <chrono>
#include <string_view>

namespace pelisto::fleet {

using namespace std::chrono_literals;

namespace {
constexpr Duration kFirstPause = 5s;
constexpr Duration kLongestPause = 300s;
}  // namespace

bool WriteBackoff::is_resting(const std::string& name) const {
    const auto pause = pauses_.find(name);
    return pause != pauses_.end() && async::MonoClock::now() < pause->second.until;
}

void WriteBackoff::rest(const std::string& name) {
    Pause& pause = pauses_[name];
    pause.length = std::clamp(pause.length * 2, kFirstPause, kLongestPause);
    pause.until = async::later(async::MonoClock::now(), pause.length);
    log::warn(
        "pelisto_engine::fleet", "Fleet write failed",
        {{"operation", std::string_view(name).substr(0, name.find(':'))}, {"retry_s", pause.length / 1s}});
}

}  // namespace pelisto::fleet
