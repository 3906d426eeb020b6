#pragma once

#include "async/sync.h"
#include "async/task.h"
#include "link/link_session.h"
#include "proto/envelope.h"

#include <deque>
#include <memory>

namespace pelisto::folders {

// What a device is told without an answer, one after the other: whoever lets go of something there may be a
// task that ends at once.
class Farewells {
public:
    void add(proto::Body message);

    // Ready once all of them are on their way.
    auto said() {
        return async::Until(changed_, [this] { return messages_.empty(); }, [] {});
    }

    // Says them for as long as it runs.
    async::Task<> say(std::shared_ptr<link::PeerLink> link);

private:
    std::deque<proto::Body> messages_;
    async::WaitList changed_;
};

}  // namespace pelisto::folders
