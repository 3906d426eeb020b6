#pragma once

#include "async/async.h"
#include "link/link_router.h"
#include "link/link_session.h"

#include <memory>
#include <optional>

namespace pelisto::link {

// A link, and what it brings for the feature that claimed it.
struct FeatureLink {
    std::shared_ptr<PeerLink> link;
    LinkRoute route;
};

// All links for one feature, until it is dropped.
class FeatureSubscription {
public:
    static constexpr std::size_t kMostUnread = 64;

    FeatureSubscription(async::Receiver<FeatureLink> links, async::CancelToken overflow)
        : links_(std::move(links)),
          overflow_(std::move(overflow)) {}

    // The next link; none when the session has ended. Fails for good with RouteOverflow once too many were
    // left unread: then the feature may be claimed again.
    async::Task<LinkResult<std::optional<FeatureLink>>> next();

private:
    std::optional<async::Receiver<FeatureLink>> links_;
    async::CancelToken overflow_;
};

}  // namespace pelisto::link
