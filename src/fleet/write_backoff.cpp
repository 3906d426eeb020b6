/*
 * Keeps a row of growing pauses for each write that failed last time. run() asks is_resting()
 * before an attempt and calls rest() after a failure; a success drops the row, so that the next
 * failure starts at 5 seconds again.
 */
#include "fleet/write_backoff.h"

#include "base/log.h"

#include <chrono>
#include <string_view>

namespace pelisto::fleet {

using namespace std::chrono_literals;

namespace {
constexpr Duration kFirstPause = 5s;
constexpr Duration kLongestPause = 300s;
constexpr Duration kLongestWhileAway = 50s;  // it may take writes again, and be read all the time
}  // namespace

bool WriteBackoff::is_resting(const std::string& name) const {
    const auto pause = pauses_.find(name);
    return pause != pauses_.end() && !pause->second.is_over();
}

void WriteBackoff::rest(const std::string& name, const engine::EngineError& error) {
    // A row that is there is kept, or its pauses would never grow.
    auto& pauses = pauses_.try_emplace(name, comeback_, kFirstPause, kLongestPause).first->second;
    const Duration before = pauses.length();
    const bool is_away = error == engine::EngineError(cloud::CloudFailure::NetworkUnavailable);
    const Duration length = pauses.begin(is_away ? kLongestWhileAway : kLongestPause);
    // A pause of 300 seconds after one of 300 is no news.
    const auto tell = length == before ? log::debug : log::warn;  // the log is kept
    tell("pelisto_engine::fleet", "Fleet write failed",
         {{"operation", std::string_view(name).substr(0, name.find(':'))}, {"retry_s", length / 1s}});
}

}  // namespace pelisto::fleet
