/*
 * Runs link sessions against each other, and against bare endpoints and plain devices that play
 * odd peers, on a network that the test controls. A scenario is a coroutine: it joins numbered
 * devices, plugs, moves or crashes them, and checks links, wakes and elapsed seconds. A test hands
 * it to run(), or to a loop of its own where it returns a number or a text to judge. Time is
 * virtual, so scenarios can last a day and still be held to tenths of a second. Numbers matter
 * throughout: the lower device of a pair dials and the higher one knocks, so many scenarios run
 * once for each role.
 */
#include "link/quic_link_session.h"

#include "async/testing.h"
#include "base/testing.h"
#include "link/devices_testing.h"
#include "link/plain_device_testing.h"
#include "proto/testing.h"

#include <gtest/gtest.h>
#include <pelisto/v1/session.pb.h>
#include <pelisto/v1/terminal.pb.h>

namespace pelisto::link {
namespace {

using namespace std::chrono_literals;
using async::Loop;
using async::Task;
using testing::LinkedDevices;
using Session = std::shared_ptr<QuicLinkSession>;

// A fresh loop for each scenario, so that neither its clock nor its tasks reach into the next one.
void run(Task<> task) {
    Loop loop(Loop::Time::Virtual);
    loop.run(std::move(task));
}

// Reads the clock that the loop drives, which is why connect() can compare seconds exactly and
// others allow only about a second.
double seconds_since(async::Instant start) {
    return std::chrono::duration<double>(async::MonoClock::now() - start).count();
}

// Passed to join() in the scenarios that claim the terminal feature.
const model::CapabilitySet kTerminals{model::KnownCapability("terminal.host.v1")};

// ---- What features do with links ----

constexpr std::size_t kLonger = 1'000'000;  // than what a stream keeps unsent

// Follows one link from the claim of a feature to its end. Device 1 dials, being the lower one,
// and device 2 meets the link only through its subscription.
Task<> use() {
    LinkedDevices devices(2);
    const Session one = co_await devices.join(1, kTerminals);
    const Session other = co_await devices.join(2, kTerminals);
    auto terminals = other->claim_feature(LinkFeature::Terminal, true);
    // A feature has one subscriber: while the first claim is held, the second gets an error
    // instead of taking links away from it.
    EXPECT_EQ(other->claim_feature(LinkFeature::Terminal, true).error().detail, "Feature already subscribed");

    const auto link = co_await one->ensure_connected(devices.id(2), false);
    EXPECT_TRUE(link) << link.error().text();
    EXPECT_EQ((*link)->path(), model::LinkPath::Direct);
    auto there = co_await terminals->next();
    EXPECT_EQ((*there)->link->peer(), devices.id(1));
    // Compares pointers: the feature gets the very link that the session holds, not another one to
    // the same peer. A device has no link to itself, as the next line checks.
    EXPECT_EQ(other->connected(devices.id(1)), (*there)->link);
    EXPECT_EQ(other->connected(devices.id(2)), nullptr);

    // First the Hello, then what is sent, in order.
    const auto sent = co_await (*link)->send(v1::TerminalStop());
    EXPECT_TRUE(sent);
    auto stream = co_await (*link)->open_stream("term_1");
    EXPECT_TRUE(stream);
    auto event = co_await (*there)->route.next();
    // The session sends the Hello itself, before anything of a feature, so it takes the first
    // place on the route even though only TerminalStop was sent here.
    EXPECT_EQ(std::get<proto::Envelope>(**event).body.as<v1::Hello>()->device_id(), devices.id(1).text());
    event = co_await (*there)->route.next();
    EXPECT_TRUE(std::get<proto::Envelope>(**event).body.as<v1::TerminalStop>());
    event = co_await (*there)->route.next();
    // Refers into event, so event may not be assigned again until this stream is done with.
    auto& incoming = std::get<DataStream>(**event);
    EXPECT_EQ(incoming.name(), "term_1");

    // Terminals answer on the same stream.
    Bytes word(5);
    co_await quic::write_all(incoming.bytes(), Bytes(5, 'x'));
    co_await quic::read_all(stream->bytes(), word);
    EXPECT_EQ(word, Bytes(5, 'x'));
    // Started, not awaited, so that this coroutine can read the end of the stream at the other
    // side before it asks whether everything was delivered.
    auto finished = async::start(incoming.finish_and_wait());
    const auto end = co_await stream->bytes().read_some(word);
    // Zero bytes mean the end of the stream; the five that were sent have been read above.
    EXPECT_EQ(end, 0);
    const auto delivered = co_await finished;
    EXPECT_TRUE(delivered);

    // Long ones that are sent at the same time arrive whole.
    v1::TerminalStop longer;
    longer.set_session_id(std::string(kLonger, 'x'));
    // Both sends are under way together, each longer than the stream takes at once. If their
    // frames mixed, the reader below would get an error or a wrong size instead of twice
    // 1,000,000.
    const auto both = co_await async::join((*link)->send(longer), (*link)->send(longer));
    EXPECT_TRUE(std::get<0>(both) && std::get<1>(both));
    for (int i = 0; i < 2; ++i) {
        event = co_await (*there)->route.next();
        EXPECT_TRUE(*event);
        // ASSERT_TRUE returns with a plain return, which a coroutine can't contain. So this leaves
        // by hand before an empty event is read.
        if (!*event) co_return;
        EXPECT_EQ(std::get<proto::Envelope>(**event).body.as<v1::TerminalStop>()->session_id().size(),
                  kLonger);
    }

    const auto control = co_await (*link)->send(v1::Ping());
    // Refused at this end: a feature that sent a Ping, Hello or the like would get in the way of
    // the session's own talk with its peer.
    EXPECT_EQ(control.error().detail, "Session owns control bodies");
    const auto unknown = co_await (*link)->open_stream("terminal_1");
    // The name of a stream decides whose it is. The one called term_1 was taken above, while this
    // name belongs to no feature.
    EXPECT_EQ(unknown.error().detail, "Unknown stream feature");

    (*link)->close();
    // Closed for this side at once, without waiting for the peer. The peer learns the reason from
    // a Goodbye, which is what its text shows.
    EXPECT_FALSE((*link)->is_open());
    const LinkError reason = co_await (*there)->link->closed();
    EXPECT_EQ(reason.text(), "Peer closed the link: Shutdown");
    event = co_await (*there)->route.next();
    // The route ends with its link, so that a feature that only reads events notices, too.
    EXPECT_FALSE(*event);
    const auto late = co_await (*link)->send(v1::TerminalStop());
    EXPECT_EQ(late.error().kind, LinkError::Closed);
}

TEST(QuicLinkSession, CarriesMessagesAndStreamsOfFeatures) {
    run(use());
}

// ---- Getting a link ----

Task<LinkResult<void>> count_wake(std::shared_ptr<std::vector<double>> wakes, async::Instant start) {
    // Notes when a wake came, not only that it came, so that connect() can check the pause between
    // two of them.
    wakes->push_back(seconds_since(start));
    co_return LinkResult<void>();
}

// Device 2 first asks for 3, which it may dial, and then 3 asks for 1, which it can only knock at
// and wake.
Task<> connect() {
    LinkedDevices devices(4);
    const auto wakes = std::make_shared<std::vector<double>>();
    const async::Instant start = async::MonoClock::now();
    // Not a coroutine itself: it passes copies on to count_wake, whose frame keeps them. A wake
    // under way therefore doesn't depend on this lambda.
    const WakeSender wake = [wakes, start](model::DeviceId) { return count_wake(wakes, start); };
    const Session two = co_await devices.join(2, {}, wake);

    // Nobody is there: woken after two seconds, given up after twenty.
    const auto absent = co_await two->ensure_connected(devices.id(3), true);
    EXPECT_EQ(absent.error().kind, LinkError::TimedOut);
    EXPECT_EQ(*wakes, std::vector<double>{2});
    EXPECT_EQ(seconds_since(start), 20);
    // Again, as soon as half a minute has passed.
    const auto still_absent = co_await two->ensure_connected(devices.id(3), true);
    EXPECT_FALSE(still_absent);
    // This attempt starts at 20 s. Its wake would be due two seconds later, but has to wait until
    // 2 + 30 = 32 s, which is still before the attempt gives up at 40 s.
    EXPECT_EQ(*wakes, (std::vector<double>{2, 32}));
    const auto self = co_await two->ensure_connected(devices.id(2), true);
    // A device isn't a peer of itself. That is refused like a revoked one and wakes nobody.
    EXPECT_EQ(self.error().kind, LinkError::Revoked);

    // The lower device dials, once for all who ask, and finds the other one as soon as it is there.
    auto early = async::start(two->ensure_connected(devices.id(3), false));
    auto late = async::start(two->ensure_connected(devices.id(3), false));
    co_await async::sleep(5s);
    const Session three = co_await devices.join(3, {}, wake);
    const async::Instant there = async::MonoClock::now();
    const auto first = co_await early;
    const auto second = co_await late;
    // Both callers get the same link, since the second one joined the dialling of the first. Two
    // dials would have made two connections for one pair.
    EXPECT_EQ(first, second);
    // Counted from the arrival of device 3, not from the question five seconds earlier: the
    // attempt goes on trying while nobody answers.
    EXPECT_LE(seconds_since(there), 3.1);

    // The higher one has the other woken and waits for it.
    wakes->clear();
    auto waiting = async::start(three->ensure_connected(devices.id(1), true));
    co_await async::sleep(1s);
    // Woken within the first second, while device 2 gave its own dialling two seconds above. The
    // higher device can't dial, so there is nothing to try first.
    EXPECT_EQ(wakes->size(), 1);
    const Session one = co_await devices.join(1);
    // Stands for the wake arriving at device 1: it now dials 3, and that link also answers the one
    // who has been waiting there.
    const auto woken = co_await one->on_wake(devices.id(3));
    EXPECT_TRUE(woken) << woken.error().text();
    const auto linked = co_await waiting;
    EXPECT_EQ((*linked)->peer(), devices.id(1));

    // Device 4 never joins, so only the shutdown can end this attempt after a second. It ends with
    // Closed, not with the time-out that would come much later.
    auto cut_off = async::start(three->ensure_connected(devices.id(4), false));
    co_await async::sleep(1s);
    co_await three->shutdown();
    const auto closed = co_await cut_off;
    EXPECT_EQ(closed.error().kind, LinkError::Closed);
}

TEST(QuicLinkSession, ConnectsOnceAndWakesWhoSleeps) {
    run(connect());
}

// ---- Waiting for a device ----

// Device 2 waits for 1, which dials it, or for 3, which it dials.
struct Waiting {
    // Takes 1 or 3, as 2 is the device that waits. For 1 it can only knock and have it woken, for
    // 3 it dials.
    explicit Waiting(int its_peer) : peer(its_peer) {}

    // May be called again once the session is shut down; the new session and the new wait then
    // replace the old ones. The wake keeps a pointer to this object, which therefore has to stay
    // where it is.
    Task<> start() {
        session = co_await devices.join(
            2, {}, [this](const model::DeviceId& device) { return count(device); }, comeback);
        // Runs in the background: the scenarios sleep, change the network and count wakes while it
        // waits, and take the link from here if they need it.
        link.emplace(async::start(session->wait_for(devices.id(peer))));
    }
    // Plays the cloud. During an outage a request hangs here and looks again after five seconds,
    // so it can be counted up to five seconds after the end of the outage. Wakes of the third
    // device aren't counted.
    Task<LinkResult<void>> count(model::DeviceId device) {
        while (is_cloud_away) co_await async::sleep(5s);
        wakes += device == devices.id(peer);
        co_return LinkResult<void>();
    }
    // Tells the session what a new list from the cloud would: this device was seen just now. The
    // change stays in records, so later lists repeat it for the other devices.
    Task<> see(int device) {
        records[static_cast<std::size_t>(device - 1)].fields.last_seen_at = async::utc_now();
        co_await session->replace_fleet(records);
    }
    // The first sighting comes at once and the next after a period. A period of zero means never,
    // as the loop isn't entered.
    Task<> see_every(int device, Duration period) {
        for (; period > 0s; co_await async::sleep(period)) co_await see(device);
    }
    // Zero means never here, too. Nothing is awaited from want(): it returns at once, and only the
    // wakes show what it did.
    Task<> ask_every(Duration period) {
        for (; period > 0s; co_await async::sleep(period)) session->want(devices.id(peer));
    }

    const int peer;
    LinkedDevices devices{3};
    // Filled from devices, which must therefore be declared before it.
    std::vector<model::DeviceRecord> records = devices.records();
    const async::Comeback comeback;
    bool is_cloud_away = false;
    int wakes = 0;
    // Declared after the network, the comeback and the counter that its wake uses, so it is
    // destroyed before them. The running wait below is destroyed even earlier.
    Session session;
    std::optional<async::Running<LinkResult<std::shared_ptr<PeerLink>>>> link;
};

// What goes on around the device that waits while no link comes about. A duration of zero means
// that it never happens.
struct Weather {
    const char* name;
    Duration peer_seen;  // how often by the cloud
    Duration other_seen;
    Duration network_back;  // on this device
    Duration asked{};       // for it, in vain
};

// Lets a whole day pass in steps of a minute and returns how often the peer was woken. Nobody
// joins as the peer, so the wait never succeeds.
Task<int> wakes_a_day(int peer, Weather weather) {
    Waiting waiting(peer);
    co_await waiting.start();
    // These tasks use members of waiting. They are declared after it and so are destroyed first.
    const auto seen = async::start(waiting.see_every(peer, weather.peer_seen));
    // The third device of the fleet: 4 - 1 = 3, and 4 - 3 = 1.
    const auto other = async::start(waiting.see_every(4 - peer, weather.other_seen));
    const auto asking = async::start(waiting.ask_every(weather.asked));
    for (Duration day{}; day < 24h; day += 1min) {
        co_await async::sleep(1min);
        // With a period of a minute this is true in each round, so the session hears 1440 times a
        // day that its own network is back. The check for zero must come first, since the
        // remainder by zero isn't defined.
        if (weather.network_back > 0s && day % weather.network_back == 0s) waiting.comeback.tell();
    }
    co_return waiting.wakes;
}

// Holds the wakes within a band for both roles and all kinds of unrest. Between 230 and 250 a day
// is one in about six minutes: 86,400 s / 250 = 346 s, and / 230 = 376 s.
TEST(QuicLinkSession, WakesADeviceSeldomThatIsAwayForLong) {
    for (const Weather& weather : {Weather{"switched off", 0s, 0s, 0s},
                                   {"on another network", model::kHeartbeatPeriod + 300ms, 0s, 0s},
                                   {"off, while another one comes and goes", 0s, 80s, 0s},
                                   {"all on flaky Wi-Fi", 40s, 50s, 1min},
                                   {"there for none of the programs that ask", 40s, 50s, 1min, 5s}}) {
        for (const int peer : {1, 3}) {
            Loop loop(Loop::Time::Virtual);
            const int wakes = loop.run(wakes_a_day(peer, weather));
            EXPECT_GE(wakes, 230) << weather.name << peer;
            // Asking each five seconds makes 17,280 questions a day, yet only 68 more wakes are
            // allowed for them: 318 in all.
            EXPECT_LE(wakes, weather.asked > 0s ? 250 + 68 : 250) << weather.name << peer;
        }
    }
}

// A device that hears each knock, and dials for none.
Task<int> wakes_in_vain(Duration away) {
    Waiting waiting(1);
    // Has the key by which device 1 is known, so its connections count as those of device 1.
    // Nothing here passes it a wake or a fleet, so it stays with hearing knocks.
    testing::PlainDevice deaf({waiting.devices.id(1), "1.0", {}, 1}, quic::testing::seed(1),
                              waiting.devices.network.join(1));
    co_await waiting.start();
    for (int minute = 0; minute < 180; ++minute) {
        waiting.devices.network.unplug(1);
        // The two sleeps add up to a minute whatever away is, so both runs last three hours. With
        // zero the device is out of reach for no time at all.
        co_await async::sleep(away);
        waiting.devices.network.plug_in(1);
        co_await async::sleep(1min - away);
    }
    co_return waiting.wakes;
}

TEST(QuicLinkSession, WakesADeviceSeldomThatIsThereInVain) {
    for (const Duration away : {0s, 30s}) {
        Loop loop(Loop::Time::Virtual);
        const int wakes = loop.run(wakes_in_vain(away));
        // Thirty to forty wakes in 180 minutes are one in 4.5 to 6 minutes. That the device can be
        // reached, or comes back each minute, makes it no more frequent.
        EXPECT_GE(wakes, 30) << away.count();
        EXPECT_LE(wakes, 40) << away.count();
    }
}

// A phone that falls asleep a minute after each link, and then hears nothing but the cloud. Or one that stays
// within reach, but closes each link after a moment.
Task<int> wakes_for_short_links(bool sleeps) {
    Waiting waiting(1);
    testing::PlainDevice phone({waiting.devices.id(1), "1.0", {}, 1}, quic::testing::seed(1),
                               waiting.devices.network.join(1));
    // Without a fleet the phone wouldn't know device 2, and on_wake() below couldn't link to it.
    co_await phone.replace_fleet(waiting.records);
    co_await waiting.start();
    // One round is one short link. The number of wakes that were already answered is kept in
    // before, so a round goes on only when a further one has come.
    for (int links = 0, before = 0; async::MonoClock::now() < async::Instant() + 24h; ++links) {
        const async::Instant unlinked = async::MonoClock::now();
        if (sleeps) waiting.devices.network.unplug(1);
        while (waiting.wakes == before) co_await async::sleep(1s);
        // Only the round after the first link is held to ten seconds: a single short link is no
        // reason to let the phone wait. Later rounds may take longer, and have to if the day is to
        // stay within 250 wakes.
        if (sleeps && links == 1) EXPECT_LT(seconds_since(unlinked), 10);
        before = waiting.wakes;
        waiting.devices.network.plug_in(1);
        co_await phone.on_wake(waiting.devices.id(2));
        const auto link = co_await *waiting.link;
        co_await async::sleep(sleeps ? 1min : 1s);
        if (sleeps) waiting.devices.network.unplug(1);
        if (!sleeps) phone.connected(waiting.devices.id(2))->close();
        // Waits until this side has seen the end, which takes a while if the phone just fell
        // silent. Asked earlier, the session would still have the old link to give.
        co_await (*link)->closed();
        waiting.link.emplace(async::start(waiting.session->wait_for(waiting.devices.id(1))));
    }
    co_return waiting.wakes;
}

TEST(QuicLinkSession, LetsAPhoneRestThatIsLinkedInVain) {
    for (const bool sleeps : {true, false}) {
        Loop loop(Loop::Time::Virtual);
        // At most 250 wakes a day, the same bound as for a device that is never there. Links that
        // end soon don't entitle a session to more.
        EXPECT_LE(loop.run(wakes_for_short_links(sleeps)), 250) << sleeps;
    }
}

// A phone that has asked for a link on its way home, and dials only when it is woken.
Task<> notice_who_has_asked() {
    // The phone is away when its request arrives and back a second later. The session has to keep
    // knocking, since only the knock tells it that the phone can be reached now.
    Waiting waiting(1);
    const testing::PlainDevice phone({waiting.devices.id(1), "1.0", {}, 1}, quic::testing::seed(1),
                                     waiting.devices.network.join(1));
    waiting.devices.network.unplug(1);
    co_await waiting.start();
    co_await async::sleep(10min);
    const int before = waiting.wakes;
    // What device 2 does when it hears that 1 wants a link. It is the higher one, so it can't dial
    // and depends on being dialled.
    const auto answering = async::start(waiting.session->on_wake(waiting.devices.id(1)));
    co_await async::sleep(1s);
    waiting.devices.network.plug_in(1);
    co_await async::sleep(14s);
    // Exactly one: the phone hears a knock but doesn't dial, so it has to be woken, and further
    // knocks in these 15 seconds may not wake it again.
    EXPECT_EQ(waiting.wakes, before + 1);
}

// Checks what shortens a long wait: a sign of the peer, the return of this device's own network, a
// person who asks, or the peer itself coming home.
Task<> find_soon(int peer, bool was_away_itself) {
    Waiting waiting(peer);
    co_await waiting.start();
    // The peer is seen twelve times in a row without a link coming about, then not at all for
    // minutes. By then the session has no fresh reason to hurry.
    for (int i = 0; i < 12; ++i) {
        co_await waiting.see(peer);
        co_await async::sleep(model::kHeartbeatPeriod);
    }
    co_await async::sleep(4min);  // it is late
    const int before = waiting.wakes;
    if (was_away_itself) waiting.comeback.tell();
    if (!was_away_itself) co_await waiting.see(peer);
    co_await async::sleep(10s);
    // Either sign has to bring a wake within ten seconds rather than at the next regular one, and
    // only one wake, not one for each later attempt.
    EXPECT_EQ(waiting.wakes, before + 1) << "perhaps only it can connect";
    // Lets the half minute pass that has to lie between two wakes, so that the question of a
    // person can bring one at once.
    co_await async::sleep(30s);
    const auto asked =
        co_await async::with_timeout(5s, waiting.session->ensure_connected(waiting.devices.id(peer), true));
    EXPECT_FALSE(asked);
    EXPECT_EQ(waiting.wakes, before + 2) << "for a person";

    // Nobody tells that it is home again, and whether it is woken doesn't matter.
    co_await async::sleep(3s);
    const Session home = co_await waiting.devices.join(peer);
    const async::Instant back = async::MonoClock::now();
    const auto link = co_await *waiting.link;
    EXPECT_TRUE(link) << link.error().text();
    // The session finds the peer by its own attempts: no sighting is reported, and the count in
    // the next line shows that no wake was needed.
    EXPECT_LT(seconds_since(back), 15);
    EXPECT_EQ(waiting.wakes, before + 2);

    // Others may be quicker.
    co_await waiting.session->shutdown();
    co_await waiting.start();
    co_await async::sleep(4s);
    const Session again = co_await waiting.devices.join(peer);
    // Now the other device makes the link, while the session here is still waiting in its round.
    const auto others = co_await again->on_wake(waiting.devices.id(2));
    // A limit of zero accepts only a wait that is already over: the link that the other side made
    // must have ended it, not the session's next look.
    const auto same = co_await async::with_timeout(0s, *waiting.link);
    EXPECT_TRUE(others && same && *same);
}

Task<> wake_after_an_outage(int peer) {
    Waiting waiting(peer);
    waiting.is_cloud_away = true;
    co_await waiting.start();
    co_await async::sleep(10min);
    waiting.is_cloud_away = false;
    // Up to five seconds go by before count() notices the end of the outage. The rest is for a
    // session that has to send its request once more.
    co_await async::sleep(25s);
    EXPECT_EQ(waiting.wakes, 1);

    // For a person, too, who comes while a feature has one under way.
    waiting.is_cloud_away = true;
    co_await async::sleep(7min);
    // This attempt gives up after 20 s. The wake has to be counted within 10 + 7 = 17 s, so the
    // person is still waiting when it goes out.
    const auto asked = async::start(waiting.session->ensure_connected(waiting.devices.id(peer), true));
    co_await async::sleep(10s);
    waiting.is_cloud_away = false;
    co_await async::sleep(7s);
    // One wake serves both the feature and the person: it was 1 before this outage, and a second
    // request on top would make it 3.
    EXPECT_EQ(waiting.wakes, 2);
}

TEST(QuicLinkSession, WakesADeviceAsSoonAsTheCloudTakesIt) {
    for (const int peer : {1, 3}) run(wake_after_an_outage(peer));
}

// Wherever the one who waits for it stands in his round.
Task<> ask_in_vain(int peer) {
    Waiting waiting(peer);
    co_await waiting.start();
    co_await async::sleep(1min);
    // A round takes 3 + 38 = 41 s, more than the half minute between two wakes. Thirteen of them
    // take 533 s, longer than the six minutes or so between regular wakes, so the questions meet
    // the waiting session at different points.
    for (int wakes = waiting.wakes, i = 0; i < 13; ++i) {
        waiting.session->want(waiting.devices.id(peer));
        co_await async::sleep(3s);
        // Counts exactly one wake a round: the one for the question comes within three seconds,
        // and no regular one comes on top of it.
        EXPECT_EQ(waiting.wakes, ++wakes) << i;
        co_await async::sleep(38s);
    }
}

TEST(QuicLinkSession, WakesADeviceAtOnceThatSomebodyAsksForInVain) {
    for (const int peer : {1, 3}) run(ask_in_vain(peer));
}

// On a slow line it takes seconds to make a link.
Task<> find_from_afar(int peer) {
    // Half a second each way makes each exchange take a second, so an attempt that is cut off too
    // early would never succeed, however often it is repeated.
    LinkedDevices devices(2, {.delay = 500ms});
    const Session here = co_await devices.join(3 - peer);
    auto waiting = async::start(here->wait_for(devices.id(peer)));
    co_await async::sleep(100s);
    const Session home = co_await devices.join(peer);
    const async::Instant back = async::MonoClock::now();
    const auto link = co_await waiting;
    EXPECT_TRUE(link);
    // Five seconds more than on a fast line in find_soon().
    EXPECT_LT(seconds_since(back), 20);
}

TEST(QuicLinkSession, FindsADeviceSoonThatComesHome) {
    for (const int peer : {1, 3}) {
        run(find_soon(peer, false));
        run(find_soon(peer, true));
    }
    for (const int peer : {1, 2}) run(find_from_afar(peer));
    run(notice_who_has_asked());
}

// All of its packets get lost, which counts them.
Task<std::size_t> packets_an_hour(int device, std::size_t waiting) {
    // With drop_every = 1 no packet arrives, so lost() is the number of packets sent. Both devices
    // are there, but neither can hear the other.
    LinkedDevices devices(2, {.drop_every = 1});
    const Session here = co_await devices.join(device);
    const Session there = co_await devices.join(3 - device);
    async::TaskSet<LinkResult<std::shared_ptr<PeerLink>>> tasks;
    while (tasks.size() < waiting) tasks.spawn(here->wait_for(devices.id(3 - device)));
    co_await async::sleep(1h);
    // Read after an hour with all waits still running, for they can't succeed.
    co_return devices.network.lost();
}

// Of phones that dial for no knock, and there is no cloud to wake them. One packet in ten is lost.
Task<std::size_t> packets_to_phones(int count) {
    // One packet in ten is lost, so lost() is about a tenth of the traffic. That is enough to
    // compare two runs, and links could still come about, unlike in packets_an_hour().
    LinkedDevices devices(3, {.delay = 5ms, .drop_every = 10});
    const Session here = co_await devices.join(3);
    std::vector<std::unique_ptr<testing::PlainDevice>> phones;
    async::TaskSet<LinkResult<std::shared_ptr<PeerLink>>> tasks;
    for (int i = 1; i <= count; ++i) {
        phones.push_back(std::make_unique<testing::PlainDevice>(
            LocalIdentity{devices.id(i), "1.0", {}, 1}, quic::testing::seed(i), devices.network.join(i)));
        tasks.spawn(here->wait_for(devices.id(i)));
    }
    co_await async::sleep(1h);
    co_return devices.network.lost();
}

TEST(QuicLinkSession, LooksOnceForAllWhoWait) {
    for (const int device : {1, 2}) {
        const auto count = [device](std::size_t waiting) {
            return Loop(Loop::Time::Virtual).run(packets_an_hour(device, waiting));
        };
        // Ten who wait for the same device may cost less than twice the packets of one. If each
        // looked for itself, it would be about ten times as many.
        EXPECT_LT(count(10), 2 * count(1)) << device;
    }
    const auto count = [](int phones) { return Loop(Loop::Time::Virtual).run(packets_to_phones(phones)); };
    // Two phones should cost about twice as much as one. Three times or more would mean that an
    // answer from one sets off knocking at the other.
    EXPECT_LT(count(2), 3 * count(1)) << "to knock at one is no reason to knock at the other";
}

// ---- How links live and end ----

Task<> age() {
    LinkedDevices devices(3);
    const Session one = co_await devices.join(1);
    const Session other = co_await devices.join(2);
    auto link = co_await one->ensure_connected(devices.id(2), false);
    {
        // Both ends hold a lease for an hour without sending anything. As long as they do, the
        // lack of use may not end the link.
        const LinkLease lease = (*link)->lease();
        const LinkLease other_lease = other->connected(devices.id(1))->lease();
        co_await async::sleep(1h);
        EXPECT_TRUE((*link)->is_open());
    }
    const async::Instant unused = async::MonoClock::now();
    LinkError end = co_await (*link)->closed();
    // Both leases ended with the block above, so this is the time that an unused link is kept: two
    // minutes.
    EXPECT_NEAR(seconds_since(unused), 120, 1.1);

    // A peer that vanishes is asked after half a minute, and has fifteen seconds to answer.
    link = co_await one->ensure_connected(devices.id(2), false);
    // With a lease it can't be the lack of use that ends this link, only the peer's silence.
    const LinkLease lease = (*link)->lease();
    devices.network.unplug(2);
    const async::Instant gone = async::MonoClock::now();
    end = co_await (*link)->closed();
    EXPECT_EQ(end.kind, LinkError::TimedOut);
    // 30 s until the peer is asked and 15 s for its answer make 45 s.
    EXPECT_NEAR(seconds_since(gone), 45, 1.1);
    EXPECT_EQ(one->connected(devices.id(2)), nullptr);

    // One whose program has ended isn't waited for: it may be back already, at another port.
    devices.network.plug_in(2);
    link = co_await one->ensure_connected(devices.id(2), false);
    // Unlike unplug(), which just loses packets, this ends the program at the other end. The
    // difference is 4 s against 45 s until the link is given up.
    devices.network.crash(2);
    const async::Instant crashed = async::MonoClock::now();
    const auto sent = co_await (*link)->send(v1::TerminalStop());
    // Succeeds although nobody is there: to have sent a message doesn't mean that the peer got it.
    // Sending is what makes the loss show soon.
    EXPECT_TRUE(sent);
    end = co_await (*link)->closed();
    EXPECT_LT(seconds_since(crashed), 4);

    // Nor is one that goes on with another address, unless it has dialled.
    const Session third = co_await devices.join(3);
    link = co_await one->ensure_connected(devices.id(3), false);
    const LinkLease third_lease = (*link)->lease();
    // Device 1 is lower and has dialled. In QUIC only the side that opened a connection may go on
    // with it from another address, so this link survives.
    devices.network.move(1, 8);
    co_await async::sleep(20s);
    EXPECT_TRUE((*link)->is_open());
    // Device 3 was dialled, so its new address ends the link, and quickly, so that a new one can
    // be made.
    devices.network.move(3, 9);
    const async::Instant moved = async::MonoClock::now();
    end = co_await (*link)->closed();
    // Gives the other end a moment to notice, too, before it is asked.
    co_await async::sleep(100ms);
    EXPECT_FALSE(third->connected(devices.id(1)));
    EXPECT_LT(seconds_since(moved), 4);
}

TEST(QuicLinkSession, KeepsLinksThatAreUsedAndNoOthers) {
    run(age());
}

// Whichever of the two crashes, a new link stands within a second of its return.
Task<> come_back(int crashed) {
    LinkedDevices devices(2);
    // Indexed by device number, so the first place stays empty.
    std::array<Session, 3> sessions;
    for (const int i : {1, 2}) sessions[static_cast<std::size_t>(i)] = co_await devices.join(i);
    const auto before = co_await sessions[1]->ensure_connected(devices.id(2), false);
    EXPECT_TRUE(before);
    co_await async::sleep(2s);
    // Unplugged first, so that nothing the old session may say when it is destroyed reaches the
    // peer, just as in a crash.
    devices.network.unplug(crashed);
    // The old session has to be gone before join() makes the next one for the same device. join()
    // also brings the device back onto the network, so there is no plug_in().
    sessions[static_cast<std::size_t>(crashed)].reset();
    sessions[static_cast<std::size_t>(crashed)] = co_await devices.join(crashed);
    const async::Instant back = async::MonoClock::now();
    // Device 1 dials in both runs. If 2 has crashed, 1 still holds the old link and must not be
    // content with it; if 1 has, it is 2 that must let the new link replace the old.
    const auto after = co_await sessions[1]->on_wake(devices.id(2));
    EXPECT_TRUE(after) << after.error().text();
    EXPECT_LT(seconds_since(back), 1);
    co_await async::sleep(1s);
    // A second later both ends still have a link: neither has taken the new one for a duplicate
    // and closed it.
    EXPECT_TRUE(sessions[2]->connected(devices.id(1)));
    EXPECT_TRUE((*after)->is_open());
}

TEST(QuicLinkSession, LetsAPeerInThatHasCrashed) {
    run(come_back(1));
    run(come_back(2));
}

// A device that wakes really reach. The answers run in waking, which is declared after the session
// and so destroyed before it.
struct Sleeper {
    Session session;
    async::TaskSet<LinkResult<std::shared_ptr<PeerLink>>> waking{};
};

// Returns as soon as the answer has been started, as a cloud would, without waiting for the link.
// Otherwise the one who wakes would wait for a link that it is itself part of.
Task<LinkResult<void>> wake_up(std::shared_ptr<Sleeper> sleeper, int other) {
    sleeper->waking.spawn(sleeper->session->on_wake(LinkedDevices::id(other)));
    co_return LinkResult<void>();
}

// Nor has the one that still sees the old link to wait for its end.
Task<> need_again(int crashed) {
    LinkedDevices devices(2);
    const int stays = 3 - crashed;
    const auto other = std::make_shared<Sleeper>(co_await devices.join(crashed));
    const Session one = co_await devices.join(
        stays, {}, [other, stays](const model::DeviceId&) { return wake_up(other, stays); });
    // Asks with a wake because device 2 may be the one that stays: it can't dial, and 1 dials when
    // it is woken.
    const auto first = co_await one->ensure_connected(devices.id(crashed), true);
    EXPECT_TRUE(first);

    co_await async::sleep(30s);
    devices.network.unplug(crashed);
    // The link still looks open, but the peer doesn't answer at this moment. The session checks
    // before it hands the link out, so this has to wait.
    auto asking = async::start(one->ensure_connected(devices.id(crashed), false));
    co_await async::sleep(1s);
    devices.network.plug_in(crashed);
    const auto same = co_await asking;
    // The peer answers after a second, so the old link is kept. To replace it right away would cut
    // off features on a line that is only slow.
    EXPECT_EQ(same.value(), first.value()) << "only slow";

    co_await async::sleep(30s);
    devices.network.unplug(crashed);
    other->session.reset();
    other->session = co_await devices.join(crashed);
    const async::Instant back = async::MonoClock::now();
    // Looks the same as before from here, but now the peer has a new session that doesn't know the
    // old link. The check fails, and a new link is made within five seconds instead of after the
    // 45 of age().
    const auto again = co_await one->ensure_connected(devices.id(crashed), true);
    EXPECT_TRUE(again) << again.error().text();
    EXPECT_LT(seconds_since(back), 5);
    EXPECT_TRUE(other->session->connected(devices.id(stays)));
}

// Ends only when a write fails, which is when the stream or its link is gone. It keeps the line
// full until then.
Task<> send_for_ever(quic::Stream stream) {
    const Bytes block(1 << 16);
    while (co_await quic::write_all(stream, block)) {
    }
}

Task<> read_for_ever(quic::Stream stream) {
    Bytes block(1 << 16);
    // Fewer bytes than a whole block mean that the stream has ended.
    while (co_await quic::read_all(stream, block) == block.size()) {
    }
}

// A sender that fills the line can hardly ask anything until it hears from the other one.
Task<> come_back_while_busy(int away, int sender, bool moves) {
    // At a million bytes a second a sender that never pauses fills the line, so the session's own
    // questions have to queue behind data.
    LinkedDevices devices(2, {.delay = 3ms, .bytes_a_second = 1'000'000});
    const Session one = co_await devices.join(1, kTerminals);
    const Session other = co_await devices.join(2, kTerminals);
    auto terminals = other->claim_feature(LinkFeature::Terminal, true);
    const auto link = co_await one->ensure_connected(devices.id(2), false);
    auto stream = co_await (*link)->open_stream("term_1");
    auto there = co_await terminals->next();
    auto event = co_await (*there)->route.next();  // the greeting
    event = co_await (*there)->route.next();
    // By device number: with sender 1, ends[0] sends and ends[1] reads; with sender 2, ends[1]
    // sends and ends[0] reads. One of them lies in event, which therefore isn't assigned again
    // below.
    quic::Stream* ends[] = {&stream->bytes(), &std::get<DataStream>(**event).bytes()};
    const auto sending = async::start(send_for_ever(*ends[sender - 1]));
    const auto reading = async::start(read_for_ever(*ends[2 - sender]));

    co_await async::sleep(1s);
    devices.network.unplug(away);
    // Ten seconds out of reach are well below the 45 after which a silent peer is given up.
    co_await async::sleep(10s);
    devices.network.plug_in(away);
    if (moves) devices.network.move(away, 8);
    co_await async::sleep(15s);
    // The 15 seconds after its return leave the session time to end the link by mistake, if it
    // took the full line for a peer that doesn't answer.
    EXPECT_TRUE((*link)->is_open()) << away << sender << moves;
}

TEST(QuicLinkSession, KeepsABusyLinkThatWasOutOfReach) {
    for (const int sender : {1, 2}) {
        run(come_back_while_busy(1, sender, true));
        run(come_back_while_busy(1, sender, false));
        // No run moves device 2: it was dialled, and a new address ends its links, as age() shows.
        run(come_back_while_busy(2, sender, false));
    }
}

TEST(QuicLinkSession, ReplacesALinkWhosePeerIsGone) {
    run(need_again(1));
    run(need_again(2));
}

Task<> revoke() {
    LinkedDevices devices(3);
    const Session one = co_await devices.join(1);
    const Session two = co_await devices.join(2);
    const Session three = co_await devices.join(3);
    const auto link = co_await one->ensure_connected(devices.id(2), false);
    const auto kept = co_await one->ensure_connected(devices.id(3), false);
    const auto there = two->connected(devices.id(1));
    auto records = devices.records();
    // The list begins with device 1, so this is device 2.
    records[1].fields.revoked = true;
    const auto told = co_await one->replace_fleet(records);
    EXPECT_TRUE(told);
    // Closed by the time that replace_fleet() returns, while the link to device 3 isn't touched by
    // the same list.
    EXPECT_FALSE((*link)->is_open());
    EXPECT_TRUE((*kept)->is_open());
    const LinkError here = co_await (*link)->closed();
    // Each end names the reason in its own way: here it is the kind of the error, at the peer it
    // is what the Goodbye said.
    EXPECT_EQ(here.kind, LinkError::Revoked);
    const LinkError reason = co_await there->closed();
    EXPECT_EQ(reason.text(), "Peer closed the link: Revoked");
    const auto again = co_await one->ensure_connected(devices.id(2), false);
    EXPECT_EQ(again.error().kind, LinkError::Revoked);
}

TEST(QuicLinkSession, EndsTheLinksOfARevokedDevice) {
    run(revoke());
}

// For as long as somebody wants it, whatever lists come meanwhile.
Task<> refuse() {
    LinkedDevices devices(2);
    const Session one = co_await devices.join(1);
    const Session other = co_await devices.join(2);
    const auto link = co_await one->ensure_connected(devices.id(2), false);
    // The refusal lasts as long as the returned handle is held, and it closes the open link before
    // refuse() returns.
    auto first = one->refuse(devices.id(2));
    EXPECT_FALSE((*link)->is_open());
    auto second = one->refuse(devices.id(2));
    // The second handle still holds the refusal, so letting go of the first one changes nothing.
    first.reset();
    // The list names device 2 as one to be trusted. That must not lift the refusal, or each update
    // from the cloud would end it.
    co_await one->replace_fleet(devices.records());
    co_await async::sleep(1s);
    // Tries both directions: device 1 won't dial, and it won't be moved to by a knock of device 2
    // either.
    for (const auto& [from, to] : {std::pair(one, 2), std::pair(other, 1)}) {
        const auto again = co_await from->ensure_connected(devices.id(to), false);
        EXPECT_FALSE(again) << to;
    }
    // With the last handle the refusal ends, and the next attempt succeeds without a new list.
    second.reset();
    const auto again = co_await one->ensure_connected(devices.id(2), false);
    EXPECT_TRUE(again);
}

TEST(QuicLinkSession, RefusesADeviceForAWhile) {
    run(refuse());
}

// ---- Peers that don't keep to the rules ----

Task<std::string> answer_to(Bytes frames, int from, bool is_revoked_meanwhile = false) {
    LinkedDevices devices(3);
    const Session session = co_await devices.join(2);
    quic::Endpoint rude(quic::testing::seed(from), devices.network.join(from), "pelisto/1");
    const auto connection = co_await rude.dial(ed25519_public_key(quic::testing::seed(2)),
                                               {quic::testing::MemoryNetwork::address(2)});
    const auto stream = co_await (*connection)->open(quic::Direction::Both);
    // Sends one byte and then the rest, so the session holds an unfinished frame in between. That
    // is the moment at which the device can be revoked while it greets.
    co_await quic::write_all(*stream, Bytes(frames.begin(), frames.begin() + 1));
    if (is_revoked_meanwhile) {
        co_await async::sleep(1s);
        auto records = devices.records();
        records[static_cast<std::size_t>(from - 1)].fields.revoked = true;
        co_await session->replace_fleet(records);
    }
    co_await quic::write_all(*stream, Bytes(frames.begin() + 1, frames.end()));
    ControlReader reader(*stream);
    // Passes over what else the session says, such as its own Hello, and returns the reason of its
    // Goodbye, or the error if the connection ends without one.
    for (;;) {
        const auto answer = co_await reader.next();
        if (!answer) co_return answer.error().text();
        if (const auto* goodbye = answer->body.as<v1::Goodbye>())
            co_return std::string(name_of(goodbye_reason(goodbye->reason())));
    }
}

Bytes frame(std::uint64_t seq, proto::Body body) {
    return *proto::encode_envelope({.seq = seq, .body = std::move(body)});
}

Bytes operator+(Bytes one, const Bytes& other) {
    one.insert(one.end(), other.begin(), other.end());
    return one;
}

// The device named here needn't be the one whose key the connection proves. The table below uses
// that to greet as device 2 with the key of 1.
v1::Hello hello(int device, std::uint32_t version = 1) {
    v1::Hello hello;
    hello.set_device_id(std::string(LinkedDevices::id(device).text()));
    hello.set_protocol_version(version);
    return hello;
}

TEST(QuicLinkSession, EndsLinksThatBreakTheProtocol) {
    const Bytes greeting = frame(1, hello(1));
    // The first rows spoil the greeting: a sequence that starts at 2, another body, version 0,
    // another device's name, a lone zero byte. The others greet properly and then skip from 1 to
    // 3, greet twice, or say goodbye, which is answered by the end of the connection alone.
    for (const auto& [frames, reason] : {
             std::pair(frame(2, hello(1)), "ProtocolMismatch"),
             std::pair(frame(1, v1::Ping()), "ProtocolMismatch"),
             std::pair(frame(1, hello(1, 0)), "ProtocolMismatch"),
             std::pair(frame(1, hello(2)), "Revoked"),
             std::pair(Bytes{0}, "ProtocolMismatch"),
             std::pair(greeting + frame(3, v1::Ping()), "ProtocolMismatch"),
             std::pair(greeting + frame(2, hello(1)), "ProtocolMismatch"),
             std::pair(greeting + frame(2, v1::Goodbye()), "the connection has ended"),
         }) {
        Loop loop(Loop::Time::Virtual);
        EXPECT_EQ(loop.run(answer_to(frames, 1)), reason) << to_hex(frames);
    }
    Loop loop(Loop::Time::Virtual);
    // The greeting is in order and the device is trusted, but of 2 and 3 it is 2 that dials. A
    // connection from 3 is only a knock and never becomes a link.
    EXPECT_EQ(loop.run(answer_to(frame(1, hello(3)), 3)), "Shutdown") << "for 2 dials 3";
    EXPECT_EQ(loop.run(answer_to(greeting, 1, true)), "Revoked") << "while it greets";
}

// A peer that answers no question, but passes data.
Task<> pass_data() {
    LinkedDevices devices(2);
    const Session session = co_await devices.join(2, kTerminals);
    auto terminals = session->claim_feature(LinkFeature::Terminal, true);
    quic::Endpoint busy(quic::testing::seed(1), devices.network.join(1), "pelisto/1");
    const auto connection = co_await busy.dial(ed25519_public_key(quic::testing::seed(2)),
                                               {quic::testing::MemoryNetwork::address(2)});
    const auto control = co_await (*connection)->open(quic::Direction::Both);
    co_await quic::write_all(*control, frame(1, hello(1)));
    auto there = co_await terminals->next();
    auto stream = co_await (*connection)->open(quic::Direction::Both);
    // The length has to be given because the text contains a zero, at which it would otherwise
    // end: 4 + 2 + 6 = 12 characters.
    const std::string_view header("PLF1\0\6term_1", 12);  // as devices that others have built write it
    co_await quic::write_all(*stream, Bytes(header.begin(), header.end()));
    auto event = co_await (*there)->route.next();  // the greeting
    event = co_await (*there)->route.next();
    auto& arrived = std::get<DataStream>(**event);

    // In either direction.
    Bytes byte(1);
    // Each direction alone carries one byte each 20 s, for 200 s. That is below the half minute of
    // silence after which the peer is asked, a question that this one would leave unanswered.
    for (quic::Stream* from : {&*stream, &arrived.bytes()}) {
        quic::Stream* to = from == &arrived.bytes() ? &*stream : &arrived.bytes();
        for (int i = 0; i < 10; ++i) {
            co_await quic::write_all(*from, Bytes(1));
            co_await quic::read_all(*to, byte);
            co_await async::sleep(20s);
        }
    }
    EXPECT_TRUE((*there)->link->is_open());
    const async::Instant last = async::MonoClock::now();
    const LinkError end = co_await (*there)->link->closed();
    EXPECT_EQ(end.kind, LinkError::TimedOut);
    // The last byte passed 20 s before the clock was read. Of the 30 + 15 = 45 s that a silent
    // peer has, 25 are left.
    EXPECT_NEAR(seconds_since(last), 25, 1.1);
}

TEST(QuicLinkSession, AsksNobodyWhoPassesData) {
    run(pass_data());
}

// Connects, proves some key and says nothing.
Task<> fall_silent(LinkedDevices::Network& network, int place, int key) {
    // Place and key are separate, so that one device can seem to connect from many addresses.
    quic::Endpoint rude(quic::testing::seed(key), network.join(place), "pelisto/1");
    const auto connection = co_await rude.dial(ed25519_public_key(quic::testing::seed(2)),
                                               {quic::testing::MemoryNetwork::address(2)});
    // Holds the endpoint until the other side ends the connection. To return earlier would destroy
    // it and free the place that it is meant to occupy.
    if (connection) co_await (*connection)->ended();
}

// Strangers, or one device of the fleet again and again.
Task<> crowd(bool is_one_device) {
    LinkedDevices devices(3);
    const Session session = co_await devices.join(2);
    async::TaskSet<> silent;
    // Forty connections, either with keys that belong to nobody in the fleet or all with the key
    // of device 3.
    for (int i = 100; i < 140; ++i) silent.spawn(fall_silent(devices.network, i, is_one_device ? 3 : i));
    co_await async::sleep(1s);
    const Session one = co_await devices.join(1);
    const async::Instant start = async::MonoClock::now();
    const auto link = co_await one->ensure_connected(devices.id(2), false);
    EXPECT_TRUE(link);
    // A tenth of a second: device 1 may not have to wait until one of the silent connections runs
    // out of time.
    EXPECT_LT(seconds_since(start), 0.1);
}

TEST(QuicLinkSession, WhoeverStaysSilentKeepsNoDeviceWaiting) {
    run(crowd(false));
    run(crowd(true));
}

// ---- The fleet on the disk ----

Task<LinkResult<Ed25519Seed>> first_key() {
    co_return quic::testing::seed(1);
}

Task<LinkResult<Session>> open(LinkedDevices& devices, OfflinePeerCache cache) {
    // The session keeps a reference to devices through its network function, so devices has to
    // outlive it. No wake is given: these sessions reach only who is there.
    return QuicLinkSession::bind(
        {.local = {.device_id = devices.id(1), .protocol_version = 1}},
        {.key = first_key, .cache = std::move(cache), .network = [&devices](const quic::Address&) {
             return devices.network.join(1);
         }});
}

Task<> remember(std::filesystem::path folder) {
    LinkedDevices devices(3);
    const auto cache = *OfflinePeerCache::make(folder / "fleet.json", "account");
    auto one = co_await open(devices, cache);
    const Session other = co_await devices.join(2);
    auto told = co_await (*one)->replace_fleet(devices.records());
    EXPECT_TRUE(told);

    // Where a peer is, is saved as soon as that works.
    {
        // For as long as this object lives, writing fails. The link has to come about all the
        // same, since its address is only an aid for later.
        const pelisto::testing::FullDisk full;
        const auto link = co_await (*one)->ensure_connected(devices.id(2), false);
        EXPECT_TRUE(link);
        co_await async::sleep(1s);
    }
    const Ed25519PublicKey key = ed25519_public_key(quic::testing::seed(1));
    auto peers = co_await async::run_blocking([cache, key] { return cache.load(key); });
    // The entry of device 2. Its address couldn't be saved, and what the file held before is still
    // readable.
    EXPECT_TRUE(peers->at(1).lan_addresses.empty());
    co_await async::sleep(10s);
    peers = co_await async::run_blocking([cache, key] { return cache.load(key); });
    // Written by a later attempt of the session, as nothing was asked of it in these ten seconds.
    EXPECT_TRUE(peers->at(1).lan_addresses.contains(quic::testing::MemoryNetwork::address(2)));
    told = co_await (*one)->replace_fleet(devices.records());  // which say nothing of addresses
    EXPECT_TRUE(told);
    // A list from the cloud replaces who is in the fleet, but what this device has learnt about
    // their addresses stays.
    EXPECT_EQ(co_await async::run_blocking([cache, key] { return cache.load(key); }), peers);

    // The next start needs no cloud.
    one->reset();
    // No list follows this time, so device 2 is trusted and found only by what the file says.
    one = co_await open(devices, cache);
    const auto link = co_await (*one)->ensure_connected(devices.id(2), false);
    EXPECT_TRUE(link);

    // A fleet that can't be written leaves none that trusts a revoked device.
    {
        const pelisto::testing::FullDisk full;
        const pelisto::testing::UnwritableFolder unwritable(folder);
        told = co_await (*one)->replace_fleet(devices.records());
        // Neither can the new list be written nor the old file be removed, and that file might
        // still trust a device revoked since. So the caller has to be told.
        EXPECT_FALSE(told);
    }
    {
        const pelisto::testing::FullDisk full;
        told = co_await (*one)->replace_fleet(devices.records());
        // The new list can't be written, but the old file can be removed. That counts as success,
        // since no outdated trust is left for the next start.
        EXPECT_TRUE(told);
    }
    EXPECT_FALSE(std::filesystem::exists(folder / "fleet.json"));
    // Trouble with the disk doesn't end links; the session goes on with the fleet in its memory.
    EXPECT_TRUE(link.value()->is_open());
    co_await async::sleep(10s);
    // The session hasn't forgotten that the file is behind, and writes it once there is room.
    EXPECT_TRUE(std::filesystem::exists(folder / "fleet.json"));
}

TEST(QuicLinkSession, RemembersItsFleet) {
    const pelisto::testing::TestFolder folder;
    run(remember(folder.path()));
}

// The first device, with a relay that never answers.
Task<Session> join_silent_relay(LinkedDevices& devices, quic::Port& relay, bool offline) {
    // A relay is given as its public key in hex, an @ and its address. Only a port stands there,
    // without an endpoint, so it receives packets but answers none.
    const std::string place =
        to_hex(ed25519_public_key(quic::testing::seed(9))) + '@' + relay.addresses().front().text();
    const auto one = co_await QuicLinkSession::bind(
        {.local = {.device_id = devices.id(1), .protocol_version = 1},
         .offline = offline,
         .relay = quic::RelayPlace::parse(place)},
        {.key = first_key,
         .wake = [](model::DeviceId) -> Task<LinkResult<void>> { co_return LinkResult<void>(); },
         .network = [&devices](const quic::Address&) { return devices.network.join(1); }});
    co_return *one;
}

Task<bool> asks_for_relay(bool offline) {
    LinkedDevices devices(1);
    const auto relay = devices.network.join(9).port;
    const Session one = co_await join_silent_relay(devices, *relay, offline);
    // No value after an hour means that not a single packet was sent to the relay.
    const auto heard = co_await async::with_timeout(1h, relay->readable());
    co_return heard.has_value();
}

TEST(QuicLinkSession, UsesNoRelayOffline) {
    Loop loop(Loop::Time::Virtual);
    EXPECT_TRUE(loop.run(asks_for_relay(false)));
    EXPECT_FALSE(loop.run(asks_for_relay(true)));
}

// After hours without the relay there are minutes between two looks for it. Somebody who wants a link now
// doesn't wait for the next one.
Task<> want_a_link() {
    LinkedDevices devices(2);
    const auto relay = devices.network.join(9).port;
    const Session one = co_await join_silent_relay(devices, *relay, false);
    // Makes device 2 known. Otherwise the question below would be refused at once and give no
    // reason to look for the relay.
    const auto told = co_await one->replace_fleet(devices.records());
    EXPECT_TRUE(told);
    co_await async::sleep(1h);
    // Empties the port until 15 seconds pass without a packet. The session is then in one of its
    // long pauses, so a packet after the question comes from the question.
    while (co_await async::with_timeout(15s, relay->readable())) {
        while (relay->receive()) {
        }
    }
    const auto asking = async::start(one->ensure_connected(devices.id(2), true));
    const auto heard = co_await async::with_timeout(3s, relay->readable());
    EXPECT_TRUE(heard);
}

TEST(QuicLinkSession, LooksForTheRelayWhereALinkIsWanted) {
    run(want_a_link());
}

// Touches each stage once, from joining and linking to streams, messages and shutdown, so that it
// can be broken off in all of them.
Task<> whole_life() {
    LinkedDevices devices(2);
    const Session one = co_await devices.join(1);
    const Session other = co_await devices.join(2);
    const auto link = co_await one->ensure_connected(devices.id(2), false);
    auto stream = co_await (*link)->open_stream("term_1");
    co_await (*link)->send(v1::TerminalStop());
    co_await one->shutdown();
    co_await other->shutdown();
}

TEST(QuicLinkSession, CanBeDroppedAtAnyMoment) {
    // The number has to exceed 20, so that the test can't pass with a scenario that ends after a
    // few steps and leaves hardly a moment to drop it at.
    EXPECT_GT(async::testing::abandon_everywhere(whole_life, [] {}), 20);
}

}  // namespace
}  // namespace pelisto::link
