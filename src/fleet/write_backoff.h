#pragma once

#include "async/pause.h"
#include "async/task.h"
#include "engine/error.h"

#include <map>
#include <optional>
#include <string>

namespace pelisto::fleet {

// Writes that are wanted every second, with pauses once they fail: 5 seconds after the first failure, then
// twice as long each time, up to five minutes, or 50 seconds where the cloud is away. Each is known by its
// name; the log shows what stands before a colon in it.
class WriteBackoff {
public:
    explicit WriteBackoff(async::Comeback comeback = {}) : comeback_(std::move(comeback)) {}

    // Nothing if the write was not due: then it hasn't begun. A forced one always is.
    template <class E>
    async::Task<std::optional<engine::EngineResult<void>>> run(std::string name, bool forced,
                                                               async::Task<Result<void, E>> write) {
        if (!forced && is_resting(name)) co_return std::nullopt;
        engine::EngineResult<void> written = co_await std::move(write);
        if (written) {
            pauses_.erase(name);
        } else {
            rest(name, written.error());
        }
        co_return written;
    }

private:
    bool is_resting(const std::string& name) const;
    void rest(const std::string& name, const engine::EngineError& error);

    const async::Comeback comeback_;
    std::map<std::string, async::Pauses> pauses_;  // of those that failed last time
};

}  // namespace pelisto::fleet
