/*
 * Checks who gets a peer's messages as routes are claimed, dropped, overfilled and outlived by a
 * newer link. Served plays the engine's end of a link, and next() reads the client's end on a loop
 * with virtual time.
 */
#include "engine/client_routes.h"

#include "async/loop.h"
#include "link/testing.h"
#include "model/ids_testing.h"

#include <gtest/gtest.h>
#include <pelisto/v1/terminal.pb.h>

namespace pelisto::engine {
namespace {

using async::Loop;
using link::testing::PlayedLink;

// The engine that serves a peer on one link.
struct Served {
    explicit Served(const ClientRoutes& routes) : dispatch(routes, link) {}
    void message(std::uint64_t number) { dispatch.message({.seq = number, .body = v1::TerminalState()}); }

    // Stands before dispatch, whose constructor needs it: members are initialised in the order of
    // their declaration.
    std::shared_ptr<PlayedLink> link = std::make_shared<PlayedLink>(model::device_id(2));
    PeerDispatch dispatch;
};

// The number of the next message; none at the route's end.
std::optional<std::uint64_t> next(Loop& loop, ClientRoute& route) {
    const auto event = loop.run(route.next());
    if (!event.value()) return std::nullopt;
    return std::get<proto::Envelope>(**event).seq;
}

TEST(ClientRoutes, GiveAnswersToTheOneClientOfALink) {
    Loop loop(Loop::Time::Virtual);
    ClientRoutes routes;
    auto peer = std::make_optional<Served>(routes);
    // Keeps the link open after peer is reset, so that the route below ends by its queue and not
    // by a closed link.
    const auto link = peer->link;
    peer->message(1);  // nobody asked for it
    {
        auto route = routes.claim(link);
        ASSERT_TRUE(route);
        EXPECT_EQ(routes.claim(link).error().text(), "Client route already claimed on this link generation");
        // Another device has an entry of its own, so the claim above is not in its way.
        EXPECT_TRUE(routes.claim(std::make_shared<PlayedLink>(model::device_id(3))));
        peer->message(2);
        EXPECT_EQ(next(loop, *route), 2);
    }
    // The first route went with its block, which frees the same link for a new claim.
    auto again = routes.claim(link);
    ASSERT_TRUE(again);
    peer->message(3);
    // Takes the registration and its sender away. Message 3 is already queued and still arrives
    // before the end.
    peer.reset();
    EXPECT_EQ(next(loop, *again), 3);
    EXPECT_EQ(next(loop, *again), std::nullopt);
}

TEST(ClientRoutes, CutOffWhoDoesNotRead) {
    Loop loop(Loop::Time::Virtual);
    ClientRoutes routes;
    Served peer(routes);
    auto route = routes.claim(peer.link);
    // With room for 64, message 65 finds the queue full and costs the client its route; 66 finds
    // no claim.
    for (std::uint64_t i = 1; i <= ClientRoutes::kMostUnread + 2; ++i) peer.message(i);
    for (std::uint64_t i = 1; i <= ClientRoutes::kMostUnread; ++i) EXPECT_EQ(next(loop, *route), i);
    EXPECT_EQ(next(loop, *route), std::nullopt);
}

TEST(ClientRoutes, EndWithTheirLink) {
    Loop loop(Loop::Time::Virtual);
    ClientRoutes routes;
    auto old_peer = std::make_optional<Served>(routes);
    auto old_route = routes.claim(old_peer->link);
    old_peer->message(1);
    old_peer->link->close();
    // Message 1 is still unread, but the closed link comes first.
    EXPECT_EQ(loop.run(old_route->next()).error(), link::LinkError(link::LinkError::Closed));
    EXPECT_EQ(routes.claim(old_peer->link).error(), files::EngineError::Link(link::LinkError::Closed));

    // The device is connected anew, and the engine of the old link has not ended yet.
    Served peer(routes);
    auto route = routes.claim(peer.link);
    // The entry now belongs to the new link, so the old dispatch finds that it isn't its own and
    // drops message 2.
    old_peer->message(2);
    peer.message(3);
    EXPECT_EQ(next(loop, *route), 3);
    // Its destructor makes the same comparison and leaves the new route in place.
    old_peer.reset();
    peer.message(4);
    EXPECT_EQ(next(loop, *route), 4);
}

}  // namespace
}  // namespace pelisto::engine
