/*
 * Passes what a peer says on one link to the client that claimed it, through a bounded queue.
 * Copies of ClientRoutes share one map with an entry for each device. An entry also remembers its
 * link, so the dispatch of an older link can't touch the claim of a newer one.
 */
#include "engine/client_routes.h"

#include "async/select.h"

namespace pelisto::engine {

async::Task<link::LinkResult<std::optional<link::RouteEvent>>> ClientRoute::next() {
    auto event = co_await async::select(link_->closed(), events_.recv());
    if (event.index() == 0) co_return std::unexpected(std::get<0>(std::move(event)));
    co_return std::get<1>(std::move(event));
}

files::EngineResult<ClientRoute> ClientRoutes::claim(const std::shared_ptr<link::PeerLink>& link) {
    using files::EngineError;
    if (!link->is_open()) return std::unexpected(EngineError::Link(EngineError::Link::Closed));
    // A route that was dropped leaves a queue without a receiver. Without this sweep its link
    // would still count as claimed.
    std::erase_if(*registrations_, [](const auto& entry) { return !entry.second.events.has_receiver(); });
    const auto claimed = registrations_->find(link->peer());
    if (claimed != registrations_->end() && claimed->second.link.lock() == link)
        return std::unexpected(EngineError::Protocol("Client route already claimed on this link generation"));
    auto [sender, receiver] = async::queue<link::RouteEvent>(kMostUnread);
    // A claim from an earlier link of the same device is replaced, and its route ends.
    registrations_->insert_or_assign(link->peer(), Registration(link, std::move(sender)));
    return ClientRoute(link, std::move(receiver));
}

void PeerDispatch::message(proto::Envelope envelope) {
    const auto claimed = routes_.registrations_->find(link_->peer());
    if (claimed == routes_.registrations_->end() || claimed->second.link.lock() != link_) return;
    link::RouteEvent event = std::move(envelope);
    // Dropping the sender lets the client read what is queued, then find the end.
    if (!claimed->second.events.try_send(event)) routes_.registrations_->erase(claimed);
}

PeerDispatch::~PeerDispatch() {
    const auto claimed = routes_.registrations_->find(link_->peer());
    if (claimed != routes_.registrations_->end() && claimed->second.link.lock() == link_)
        routes_.registrations_->erase(claimed);
}

}  // namespace pelisto::engine
