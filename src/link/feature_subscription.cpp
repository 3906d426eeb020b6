#include "link/feature_subscription.h"

namespace pelisto::link {

async::Task<LinkResult<std::optional<FeatureLink>>> FeatureSubscription::next() {
    if (!overflow_.is_cancelled()) {
        auto event = co_await async::select(overflow_.cancelled(), links_->recv());
        if (event.index() == 1) co_return std::get<1>(std::move(event));
    }
    links_.reset();  // ends the routes of those that were not read
    co_return std::unexpected(LinkError(LinkError::RouteOverflow));
}

}  // namespace pelisto::link
