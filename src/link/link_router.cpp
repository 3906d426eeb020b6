/*
 * Sorts what arrives on a link into one Inbox for each claimed feature, from which a LinkRoute
 * reads. The router holds its inboxes weakly and the route owns its own, so dropping the route
 * ends the claim. push never waits: past a limit the inbox closes and leaves a RouteOverflow as
 * the last event. Closing the router closes the inboxes and refuses later claims.
 */
#include "link/link_router.h"

#include <google/protobuf/message.h>

namespace pelisto::link {
namespace {

constexpr std::size_t kMostMessages = 256;
constexpr std::size_t kMostStreams = 16;
constexpr std::size_t kMostBytes = 32 << 20;
// Limited apart from the encoded size, because a small message can take far more room once
// decoded.
constexpr std::size_t kMostMemory = 128 << 20;

}  // namespace

// ---- Inboxes ----

Inbox::Size Inbox::size_of(const RouteEvent& event) {
    // Streams are limited by number alone; what they carry isn't counted here.
    if (std::holds_alternative<DataStream>(event)) return {.streams = 1};
    const auto* envelope = std::get_if<proto::Envelope>(&event);
    if (!envelope) return {};
    const auto* message = envelope->body.message();
    return {.messages = 1,
            .bytes = proto::encoded_size(*envelope),
            .memory = message ? message->SpaceUsedLong() : 0};
}

void Inbox::push(RouteEvent event) {
    // Streams are dropped quietly on a route that doesn't take them, and don't count towards its
    // limits.
    if (closed_ || (std::holds_alternative<DataStream>(event) && !accepts_streams_)) return;
    const Size size = size_of(event);
    size_.messages += size.messages;
    size_.streams += size.streams;
    size_.bytes += size.bytes;
    size_.memory += size.memory;
    // The new event is counted before the test, so 256 messages may wait and the 257th overflows.
    if (size_.messages > kMostMessages || size_.streams > kMostStreams || size_.bytes > kMostBytes ||
        size_.memory > kMostMemory) {
        close();
        // Must follow close, which empties the queue. The event that went over the limit is lost
        // with the rest, and the reader gets this one and then the end.
        waiting_events_.push_back({RouteOverflow(), {}});
        return;
    }
    waiting_events_.push_back({std::move(event), size});
    waiting_.wake_all();
}

// What is dropped may end things that look back here, so the inbox is in order before it goes.
void Inbox::close() {
    closed_ = true;
    size_ = {};
    const auto dropped = std::exchange(waiting_events_, {});
    waiting_.wake_all();
}

std::optional<RouteEvent> Inbox::take() {
    if (waiting_events_.empty()) return std::nullopt;
    Waiting next = std::move(waiting_events_.front());
    waiting_events_.pop_front();
    if (!closed_) {
        size_.messages -= next.size.messages;
        size_.streams -= next.size.streams;
        size_.bytes -= next.size.bytes;
        size_.memory -= next.size.memory;
    }
    return std::move(next.event);
}

async::Task<LinkResult<std::optional<RouteEvent>>> LinkRoute::next() {
    // Keeps the inbox alive while waiting, even if the route is dropped meanwhile. The drop closes
    // it, which ends the wait.
    const std::shared_ptr<Inbox> inbox = inbox_;
    co_await inbox->changed();
    // The wait ends when something is there or the inbox is closed, so an empty result here means
    // the end.
    co_return inbox->take();
}

// ---- The router ----

LinkResult<LinkRoute> LinkRouter::claim(LinkFeature feature, bool streams) {
    if (closed_) return std::unexpected(LinkError(LinkError::Closed));
    std::weak_ptr<Inbox>& claimed = inboxes_[feature];
    // Expired covers both a feature never claimed and one whose route is gone.
    if (!claimed.expired())
        return std::unexpected(LinkError(LinkError::InvalidInput, "Feature already claimed"));
    const auto inbox = std::make_shared<Inbox>(streams && takes_streams(feature, own_capabilities_));
    // Pushed before the inbox is registered, so Hello comes ahead of anything dispatched. It is
    // copied, as each later claim needs it again.
    inbox->push(hello_);
    claimed = inbox;
    return LinkRoute(inbox);
}

void LinkRouter::message(proto::Envelope envelope) {
    // A number that belongs to no feature, such as 13 or 180, is dropped here.
    if (const auto feature = feature_of_message(envelope.body.number()))
        dispatch(*feature, std::move(envelope));
}

void LinkRouter::stream(DataStream stream) {
    if (const auto feature = feature_of_stream(stream.name())) dispatch(*feature, std::move(stream));
}

void LinkRouter::dispatch(LinkFeature feature, RouteEvent event) {
    const auto claimed = inboxes_.find(feature);
    if (claimed == inboxes_.end()) return;
    // The lock holds the inbox for the length of the push, and fails if its route has been
    // dropped.
    if (const auto inbox = claimed->second.lock()) inbox->push(std::move(event));
}

void LinkRouter::close() {
    closed_ = true;
    // The map is emptied before any inbox closes, so code that runs on closing and comes back to
    // the router can't disturb the loop. closed_ is set by then, so it can't claim anew either.
    for (const auto& [feature, claimed] : std::exchange(inboxes_, {})) {
        if (const auto inbox = claimed.lock()) inbox->close();
    }
}

}  // namespace pelisto::link
