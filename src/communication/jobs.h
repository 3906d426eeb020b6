#pragma once

#include "async/async.h"
#include "communication/refusal.h"

#include <cstddef>
#include <utility>

namespace pelisto::communication {

// What takes its time while a session goes on: the machine's answers, and words on their way to peers. A job
// may change what its owner holds when it ends. Whoever runs the session reads how each one ended.
class Jobs {
public:
    using Job = async::Task<engine::EngineResult<void>>;
    static constexpr std::size_t kMost = 256;

    // For what peers can cause: refuses it, unbegun, while too many others run.
    engine::EngineResult<void> start(Job job) {
        auto place = places_.try_acquire();
        if (!place) return refuse(kFull);
        running_.spawn(run(std::move(job), std::move(place)));
        return {};
    }

    // For what only this device causes.
    void add(Job job) { running_.spawn(std::move(job)); }

    auto next() { return running_.next(); }

private:
    static Job run(Job job, async::Semaphore::Permit /*place*/) { co_return co_await std::move(job); }

    async::Semaphore places_{kMost};
    async::TaskSet<engine::EngineResult<void>> running_;
};

}  // namespace pelisto::communication
