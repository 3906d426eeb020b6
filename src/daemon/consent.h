#pragma once

#include "async/async.h"
#include "engine/consent.h"

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace pelisto::daemon {

// Where what peers ask for meets the person at this device: an engine asks a question and waits, the state
// document shows it, and the answer comes back through the controller. A question without an answer in time
// is refused, and so is one too many. It has to outlive those who ask.
class DesktopConsent {
public:
    // Dropping the task takes the question back.
    async::Task<engine::ConsentAnswer> ask(model::DeviceId peer, std::string peer_name, std::string feature,
                                           std::string subject);

    // Whether the answer was in time for somebody who waits for it. Either way the question is gone.
    bool answer(std::uint64_t id, engine::ConsentAnswer answer);

    // Refuse the questions of one device, and all of them.
    void withdraw_peer(const model::DeviceId& peer);
    void clear();

    // Those that can still be answered, the oldest first. The watch only tells that it is worth looking.
    std::vector<engine::PendingQuestion> current() const;
    async::WatchReader<async::Unit> changes() const { return changed_.subscribe(); }

private:
    struct Pending {
        engine::PendingQuestion shown;
        async::Instant deadline;
        async::Reply<engine::ConsentAnswer> reply;
    };
    struct Withdrawal;

    bool is_one_too_many(const model::DeviceId& peer, const std::string& feature) const;

    async::Watch<async::Unit> changed_;
    std::uint64_t last_id_ = 0;
    std::map<std::uint64_t, Pending> pending_;
};

}  // namespace pelisto::daemon
