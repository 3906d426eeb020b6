/*
 * Checks how a LinkRouter hands the messages of one link to whoever has claimed a feature. Each
 * test builds a router from a Hello, claims a route, pushes envelopes in and reads them back
 * through next(). One test follows a claim from the first message to the closing of the router,
 * the other fills routes until they overflow.
 */
#include "link/link_router.h"

#include <gtest/gtest.h>
#include <pelisto/v1/everyday.pb.h>
#include <pelisto/v1/phone.pb.h>
#include <pelisto/v1/session.pb.h>
#include <pelisto/v1/terminal.pb.h>

namespace pelisto::link {
namespace {

using async::Loop;

// An empty result means that the route has ended.
std::optional<RouteEvent> next(Loop& loop, LinkRoute& route) {
    return *loop.run(route.next());
}

proto::Envelope message(std::size_t size) {
    v1::TerminalStop stop;
    stop.set_session_id(std::string(size, 'x'));
    return {.seq = 1, .body = stop};
}

TEST(LinkRouter, GivesEachClaimTheHelloAndItsOwnMessages) {
    Loop loop(Loop::Time::Virtual);
    LinkRouter router({.seq = 1, .body = v1::Hello()}, {});
    router.message(message(1));  // nobody wants it
    auto route = router.claim(LinkFeature::Terminal, false);
    ASSERT_TRUE(route);
    EXPECT_EQ(router.claim(LinkFeature::Terminal, false).error().detail, "Feature already claimed");
    // Not a message for Terminal: the route has to skip it and go from the Hello straight to
    // message(2).
    router.message({.seq = 3, .body = v1::OpenUri()});
    router.message(message(2));
    EXPECT_TRUE(std::get<proto::Envelope>(*next(loop, *route)).body.as<v1::Hello>());
    EXPECT_EQ(std::get<proto::Envelope>(*next(loop, *route)), message(2));

    // Dropping the route frees the feature, so that the same claim that failed above now succeeds.
    route = LinkRoute(nullptr);
    auto again = router.claim(LinkFeature::Terminal, false);
    ASSERT_TRUE(again);
    router.close();
    // Closing ends the route at once: not even the Hello comes any more.
    EXPECT_FALSE(next(loop, *again));
    EXPECT_EQ(router.claim(LinkFeature::Phone, false).error().kind, LinkError::Closed);
}

// A small message may take much room once it is read.
proto::Envelope many_notifications(int count) {
    v1::NotificationSnapshot sync;
    for (int i = 0; i < count; ++i) sync.add_notifications();
    return {.seq = 1, .body = std::move(sync)};
}

TEST(LinkRouter, CutsOffWhoDoesNotRead) {
    Loop loop(Loop::Time::Virtual);
    struct Case {
        const char* what;
        LinkFeature feature;
        proto::Envelope message;
        int fitting;  // with the Hello before them
    };
    // The first case fills up by number: 255 messages and the Hello make 256. The second does by
    // size: three messages of 8 MiB make 24 MiB.
    for (const Case& c : {Case{"messages", LinkFeature::Terminal, message(1), 255},
                          Case{"bytes", LinkFeature::Terminal, message(8 << 20), 3},
                          Case{"memory", LinkFeature::Phone, many_notifications(500'000), 1}}) {
        LinkRouter router({.seq = 1, .body = v1::Hello()}, {});
        auto route = router.claim(c.feature, false);
        for (int i = 0; i < c.fitting; ++i) router.message(c.message);
        EXPECT_TRUE(std::holds_alternative<proto::Envelope>(*next(loop, *route))) << c.what;
        // Reading the Hello has made a little room, so one more might still fit. Three are too
        // many in each case.
        for (int i = 0; i < 3; ++i) router.message(c.message);
        // The overflow comes ahead of the messages that were still waiting, and nothing follows
        // it.
        EXPECT_TRUE(std::holds_alternative<RouteOverflow>(*next(loop, *route))) << c.what;
        EXPECT_FALSE(next(loop, *route)) << c.what;
    }
}

}  // namespace
}  // namespace pelisto::link
