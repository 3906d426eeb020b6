#pragma once

#include "async/sync.h"
#include "link/data_stream.h"
#include "link/link_feature.h"
#include "proto/envelope.h"

#include <cstddef>
#include <map>
#include <memory>
#include <optional>
#include <variant>

namespace pelisto::link {

// The reader was too slow: all that waited for it is lost, and nothing more will come.
struct RouteOverflow {};

// What a link has for a feature. The first message of a link is always the peer's Hello.
using RouteEvent = std::variant<proto::Envelope, DataStream, RouteOverflow>;

// Whatever features read messages and streams from.
class RouteReader {
public:
    virtual ~RouteReader() = default;

    // In the order in which they came; none at the end.
    virtual async::Task<LinkResult<std::optional<RouteEvent>>> next() = 0;
};

// What waits for one reader. Nobody ever waits for a slow one: it overflows.
class Inbox {
public:
    explicit Inbox(bool accepts_streams) : accepts_streams_(accepts_streams) {}

    void push(RouteEvent event);
    void close();
    auto changed() {
        return async::Until(
            waiting_, [this] { return closed_ || !waiting_events_.empty(); }, [] { return async::Unit(); });
    }
    std::optional<RouteEvent> take();

private:
    struct Size {
        std::size_t messages = 0;
        std::size_t streams = 0;
        std::size_t bytes = 0;   // as they were sent
        std::size_t memory = 0;  // as they stand here, which can be fifty times as much
    };
    struct Waiting {
        RouteEvent event;
        Size size;
    };
    static Size size_of(const RouteEvent& event);

    const bool accepts_streams_;
    std::deque<Waiting> waiting_events_;
    Size size_;
    bool closed_ = false;
    async::WaitList waiting_;
};

// The right to one feature on one link, until it is dropped.
class LinkRoute final : public RouteReader {
public:
    explicit LinkRoute(std::shared_ptr<Inbox> inbox) : inbox_(std::move(inbox)) {}
    LinkRoute(LinkRoute&&) noexcept = default;
    LinkRoute& operator=(LinkRoute&& other) noexcept {
        std::swap(inbox_, other.inbox_);
        return *this;
    }
    ~LinkRoute() override {
        if (inbox_) inbox_->close();
    }

    async::Task<LinkResult<std::optional<RouteEvent>>> next() override;

private:
    std::shared_ptr<Inbox> inbox_;
};

// Hands what comes in on one link to those who have claimed its feature, and drops the rest.
class LinkRouter {
public:
    LinkRouter(proto::Envelope hello, model::CapabilitySet own_capabilities)
        : hello_(std::move(hello)),
          own_capabilities_(std::move(own_capabilities)) {}

    // One claim a feature at a time. Streams come only if this device has a capability for them.
    LinkResult<LinkRoute> claim(LinkFeature feature, bool streams);

    void message(proto::Envelope envelope);
    void stream(DataStream stream);

    // Ends all routes.
    void close();

private:
    void dispatch(LinkFeature feature, RouteEvent event);

    const proto::Envelope hello_;
    const model::CapabilitySet own_capabilities_;
    std::map<LinkFeature, std::weak_ptr<Inbox>> inboxes_;
    bool closed_ = false;
};

}  // namespace pelisto::link
