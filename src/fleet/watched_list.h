#pragma once

#include "base/log.h"
#include "cloud/list_stream.h"
#include "engine/error.h"

#include <optional>
#include <utility>
#include <vector>

namespace pelisto::fleet {

// What an item of a followed list comes to: the list; nothing, after a failure that passes, so that the last
// list holds on; or why the account can't be served any more. A device can be without its cloud for weeks:
// the first failure in a row is worth a warning.
template <class T>
engine::EngineResult<std::optional<std::vector<T>>> snapshot(
    std::optional<cloud::CloudResult<std::vector<T>>> item, bool& is_away) {
    using engine::EngineError;
    if (!item) return std::unexpected(EngineError::Temporary("cloud watcher ended"));
    if (*item) {
        is_away = false;
        return **std::move(item);
    }
    const cloud::CloudFailure& failure = item->error();
    if (failure != cloud::CloudFailure::NetworkUnavailable && failure != cloud::CloudFailure::Conflict) {
        return std::unexpected(EngineError(failure));
    }
    const auto tell = std::exchange(is_away, true) ? log::debug : log::warn;
    tell("pelisto_engine::fleet", "Cloud watcher temporarily unavailable", {{"error", failure.text()}});
    return std::nullopt;
}

}  // namespace pelisto::fleet
