#pragma once

#include "async/channel.h"
#include "engine/files_error.h"
#include "link/link_router.h"
#include "link/link_session.h"

#include <map>
#include <memory>

namespace pelisto::engine {

// What the peer says on one link to whoever asked it for something there.
class ClientRoute final : public link::RouteReader {
public:
    ClientRoute(std::shared_ptr<link::PeerLink> link, async::Receiver<link::RouteEvent> events)
        : link_(std::move(link)),
          events_(std::move(events)) {}

    // Fails as soon as the link has ended, whatever is still unread.
    async::Task<link::LinkResult<std::optional<link::RouteEvent>>> next() override;

private:
    std::shared_ptr<link::PeerLink> link_;
    async::Receiver<link::RouteEvent> events_;
};

// A link gives the messages of a feature to one reader: the engine that serves the peer. Where this device is
// the client, the answers come to that engine too, and it hands them on through here. Copies are the same.
//
//     auto route = routes.claim(link);  // first, or early answers are lost
//     co_await link->send(request);
//     co_await route->next();
class ClientRoutes {
public:
    static constexpr std::size_t kMostUnread = 64;

    // One at a time on each link; the route is free again once it was dropped.
    files::EngineResult<ClientRoute> claim(const std::shared_ptr<link::PeerLink>& link);

private:
    friend class PeerDispatch;
    struct Registration {
        std::weak_ptr<link::PeerLink> link;
        async::Sender<link::RouteEvent> events;
    };
    std::shared_ptr<std::map<model::DeviceId, Registration>> registrations_ =
        std::make_shared<std::map<model::DeviceId, Registration>>();
};

// The engine's end, for one link. The client's route ends with it.
class PeerDispatch {
public:
    PeerDispatch(ClientRoutes routes, std::shared_ptr<link::PeerLink> link)
        : routes_(std::move(routes)),
          link_(std::move(link)) {}
    PeerDispatch(const PeerDispatch&) = delete;
    PeerDispatch& operator=(const PeerDispatch&) = delete;
    ~PeerDispatch();

    // Never waits: a client that has left too much unread loses its route.
    void message(proto::Envelope envelope);

private:
    ClientRoutes routes_;
    std::shared_ptr<link::PeerLink> link_;
};

}  // namespace pelisto::engine
