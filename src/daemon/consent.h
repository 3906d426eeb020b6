#pragma once

#include "async/async.h"
#include "engine/consent.h"
#include "ipc/pending_question.h"

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace pelisto::daemon {

// The name of another device, which chooses it itself, for what the person is asked or told: what breaks
// lines or turns the direction of writing could make another message of it.
std::string in_one_line(std::string_view name);

// Where what peers ask for meets the person at this device: an engine asks a question and waits, the state
// document shows it, and the answer comes back through the controller. A question without an answer in time
// is refused, and so is one too many, or one to which the person has just said no. It has to outlive those
// who ask.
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

    // Those that can still be answered, the oldest first.
    async::WatchReader<std::vector<ipc::PendingQuestion>> questions() const { return shown_.subscribe(); }

private:
    struct Pending {
        ipc::PendingQuestion shown;
        async::Instant deadline;
        async::Reply<engine::ConsentAnswer> reply;
    };
    struct Withdrawal;

    bool is_one_too_many(const model::DeviceId& peer, const std::string& feature) const;
    bool was_just_refused(const model::DeviceId& peer, const std::string& feature);
    void publish();

    async::Watch<std::vector<ipc::PendingQuestion>> shown_;
    std::uint64_t last_id_ = 0;
    std::map<std::uint64_t, Pending> pending_;

    // What the person has said no to, of which device, and how long that lasts.
    std::map<std::pair<model::DeviceId, std::string>, async::Instant> refused_;
};

}  // namespace pelisto::daemon
