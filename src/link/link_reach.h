#pragma once

#include "async/async.h"
#include "link/link_session.h"

#include <map>
#include <memory>

namespace pelisto::link {

// For those who need a device within some time, though it may not be there yet. All who wait for one device
// share the effort, which goes on as long as the most patient of them has asked for.
class LinkReach {
public:
    explicit LinkReach(std::shared_ptr<LinkSession> session, async::Comeback comeback = {});
    LinkReach(const LinkReach&) = delete;
    LinkReach& operator=(const LinkReach&) = delete;
    ~LinkReach();  // all who still wait are told Closed

    using Answer = LinkResult<std::shared_ptr<PeerLink>>;

    // Whoever gives up waiting ends nothing.
    async::Task<Answer> request(model::DeviceId device, Duration within);

private:
    struct Effort;
    async::Task<> reach(model::DeviceId device, std::shared_ptr<Effort> effort);
    static async::Task<Answer> in_time(async::Task<Answer> attempt, std::shared_ptr<Effort> effort);
    async::Task<Answer> pause(model::DeviceId device, async::Task<> over);
    async::Task<> reap();

    std::shared_ptr<LinkSession> session_;
    const async::Comeback comeback_;
    std::map<model::DeviceId, std::shared_ptr<Effort>> efforts_;
    async::TaskSet<> running_;
    async::Running<void> reaping_;
};

}  // namespace pelisto::link
