#include "terminal/terminal_engine.h"

#include "async/stream.h"
#include "async/testing.h"
#include "base/testing.h"
#include "link/devices_testing.h"
#include "model/ids_testing.h"
#include "terminal/bridge.h"
#include "terminal/copy_bytes.h"
#include "terminal/terminal_client.h"
#include "terminal/terminal_state.h"

#include <array>
#include <chrono>
#include <deque>
#include <stdexcept>

#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/socket.h>

namespace pelisto::terminal {
namespace {

using namespace std::chrono_literals;
using async::Task;
using engine::ConsentAnswer;
using link::DataStream;
using link::testing::LinkedDevices;
using State = v1::TerminalState;

// A server of this machine that only listens.
class Server {
public:
    Server() : listener_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        sockaddr_in name{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof name;
        auto* any = reinterpret_cast<sockaddr*>(&name);
        EXPECT_EQ(::bind(listener_.descriptor(), any, size), 0);
        EXPECT_EQ(::listen(listener_.descriptor(), 8), 0);
        EXPECT_EQ(::getsockname(listener_.descriptor(), any, &size), 0);
        address = platform::SocketAddress::parse("127.0.0.1:" + std::to_string(ntohs(name.sin_port))).value();
    }

    Task<async::Stream> accept() {
        co_await listener_.readable();
        co_return async::Stream(::accept4(listener_.descriptor(), nullptr, nullptr, SOCK_CLOEXEC));
    }

    platform::SocketAddress address;

private:
    async::Stream listener_;
};

Task<ConsentAnswer> answer_after(Duration time, ConsentAnswer answer) {
    co_await async::sleep(time);
    co_return answer;
}
Task<ConsentAnswer> fault() {
    throw std::runtime_error("the disk is full");
    co_return ConsentAnswer::Allow;
}

const model::CapabilitySet kClient{model::KnownCapability("terminal.client.v1")};
const model::CapabilitySet kHost{model::KnownCapability("terminal.host.v1")};

// Device 2 lets device 1 in.
struct Desk {
    Task<> begin(model::CapabilitySet capabilities = kClient) {
        host = co_await devices.join(2, kHost);
        hosting.emplace(async::start(TerminalEngine::run({.ssh_server = ssh_server,
                                                          .peer_name = [](const auto&) { return "Masa"; },
                                                          .consent = consent,
                                                          .admin = admin},
                                                         host)));
        client = co_await devices.join(1, std::move(capabilities));
        link = (co_await client->ensure_connected(devices.id(2), false)).value();
    }

    // What a client sends that keeps to no program of ours.
    Task<> request(int id, std::function<void(v1::TerminalRequest&)> change = {}) {
        if (!answers) answers = link->claim(link::LinkFeature::Terminal, false).value();
        v1::TerminalRequest request;
        request.set_session_id(name(id));
        request.set_cols(80);
        request.set_rows(24);
        request.set_terminal_type("pelisto-ssh");
        if (change) change(request);
        co_await link->send(std::move(request));
    }

    // The next that the host says: its number, the revision, the state, the error.
    Task<std::string> answer() {
        for (;;) {
            const auto event = co_await answers->next();
            if (!event.value()) co_return "end";
            const auto* state = std::get<proto::Envelope>(**event).body.as<State>();
            if (!state) continue;
            co_return std::to_string(std::stoi(state->session_id())) + ' ' +
                std::to_string(state->revision()) + ' ' + State::State_Name(state->state()) + ' ' +
                State::Error_Name(state->error());
        }
    }

    // Until only the client's stream is missing.
    Task<> let_in(int id) {
        co_await request(id);
        EXPECT_EQ(co_await answer(), std::to_string(id) + " 1 Pending None");
        EXPECT_EQ(co_await answer(), std::to_string(id) + " 2 Running None");
    }

    static std::string name(int id) { return std::string(model::device_id(id).text()); }

    LinkedDevices devices{2};
    Server server;
    std::optional<platform::SocketAddress> ssh_server = server.address;
    std::deque<Task<ConsentAnswer>> person;  // what happens to one question after the other
    AskConsent consent = [this](const auto&, const auto&) {
        if (person.empty()) return answer_after(1s, ConsentAnswer::Allow);
        Task<ConsentAnswer> next = std::move(person.front());
        person.pop_front();
        return next;
    };
    TerminalAdmin admin;
    std::shared_ptr<link::LinkSession> host;
    std::shared_ptr<link::LinkSession> client;
    std::shared_ptr<link::PeerLink> link;
    std::optional<link::LinkRoute> answers;
    std::optional<async::Running<engine::files::EngineResult<void>>> hosting;
};

void play(Task<> test) {
    async::Loop(async::Loop::Time::Virtual).run(std::move(test));
}

template <class Stream>
Task<std::string> read(Stream& stream) {
    Bytes buffer(100);
    const auto count = io_result(co_await stream.read_some(buffer));
    co_return count ? std::string(text_of(ByteView(buffer).first(*count))) : count.error().message();
}

// Waits until what people see has changed to this.
template <class Holds>
Task<> see(async::WatchReader<LocalTerminals>& shown, Holds holds) {
    while (!holds(shown.get_and_mark())) co_await shown.changed();
}

// ---- A session as it should be ----

Task<> reach_the_server(TerminalAdmin admin = {}) {
    Desk desk;
    desk.admin = admin;
    co_await desk.begin();
    engine::ClientRoutes routes;  // this end has an engine, too, which hands on what the host says
    auto engine = async::start(TerminalEngine::run({.routes = routes}, desk.client));
    auto route = routes.claim(desk.link).value();
    auto shown = desk.admin.observe();
    async::TaskSet<> withdrawals;
    auto opening = async::start(open(desk.link, route, withdrawals));
    co_await see(shown, [](const auto& all) { return !all.empty(); });
    const auto [id, session] = *shown.get().begin();
    EXPECT_EQ(session.device, desk.devices.id(1));
    EXPECT_EQ(session.label, "Masa");
    std::optional<async::Stream> server = co_await desk.server.accept();
    auto opened = co_await opening;
    DataStream& stream = opened.value();
    EXPECT_EQ(stream.name(), "term_" + id);
    co_await see(shown, [](const auto& all) { return all.begin()->second.data_connected; });

    co_await quic::write_all(stream.bytes(), {'h', 'i'});
    EXPECT_EQ(co_await read(*server), "hi");
    EXPECT_TRUE(stream.finish());
    EXPECT_EQ(co_await read(*server), "") << "the client has no more to say";
    co_await server->write_some(bytes_of("last words"));
    server.reset();
    EXPECT_EQ(co_await read(stream.bytes()), "last words");
    EXPECT_EQ(co_await read(stream.bytes()), "");
    co_await see(shown, [](const auto& all) { return all.empty(); });
}
TEST(TerminalEngine, LetsADeviceReachTheServerOfThisOne) {
    play(reach_the_server());
}
TEST(TerminalEngine, CanBeDroppedAtAnyMoment) {
    const TerminalAdmin admin;
    const auto shown = admin.observe();
    EXPECT_GT(async::testing::abandon_everywhere([&] { return reach_the_server(admin); },
                                                 [&] { EXPECT_TRUE(shown.get().empty()); }),
              30);
}

// ---- Requests that come to nothing ----

Task<> refuse() {
    using Request = v1::TerminalRequest;
    struct Case {
        std::function<void(Request&)> change;
        std::string answer;
    };
    Desk desk;
    co_await desk.begin();
    int id = 0;
    for (const auto& [change, answer] : {
             Case{[](Request& it) { it.set_terminal_type("xterm"); }, "Unsupported"},
             Case{[](Request& it) { it.set_cols(0); }, "ProtocolError"},
             Case{[](Request& it) { it.add_initial_command("ls"); }, "ProtocolError"},
         }) {
        co_await desk.request(++id, change);
        EXPECT_EQ(co_await desk.answer(), std::to_string(id) + " 1 Failed " + answer);
    }
    co_await desk.request(9, [](Request& it) { it.set_session_id(std::string(32, 'A')); });
    co_await desk.request(1);  // which was refused, and so is free
    EXPECT_EQ(co_await desk.answer(), "1 1 Pending None");
}

Task<> refuse_without(std::function<void(Desk&)> change, model::CapabilitySet capabilities,
                      std::string answer) {
    Desk desk;
    change(desk);
    co_await desk.begin(std::move(capabilities));
    co_await desk.request(1);
    EXPECT_EQ(co_await desk.answer(), "1 1 Failed " + answer);
}
TEST(TerminalEngine, SaysWhyItRefuses) {
    play(refuse());
    play(refuse_without([](Desk&) {}, {}, "PermissionDenied"));
    play(refuse_without([](Desk& desk) { desk.consent = {}; }, kClient, "PermissionDenied"));
    play(refuse_without([](Desk& desk) { desk.ssh_server.reset(); }, kClient, "Unsupported"));
}

Task<> limit() {
    Desk desk;
    co_await desk.begin();
    co_await desk.request(1);
    EXPECT_EQ(co_await desk.answer(), "1 1 Pending None");
    co_await desk.request(2);
    EXPECT_EQ(co_await desk.answer(), "2 2 Failed Busy") << "one question at a time";
    EXPECT_EQ(co_await desk.answer(), "1 2 Running None");
    co_await desk.request(1);
    EXPECT_EQ(co_await desk.answer(), "1 2 Running None") << "asked twice";
    co_await desk.request(2);
    EXPECT_EQ(co_await desk.answer(), "2 1 Failed ProtocolError") << "used up";
    co_await desk.request(3);
    EXPECT_EQ(co_await desk.answer(), "3 1 Pending None");
    co_await desk.request(4);
    EXPECT_EQ(co_await desk.answer(), "4 1 Failed LimitExceeded");
}
TEST(TerminalEngine, GivesADeviceTwoAtATime) {
    play(limit());
}

Task<> fail() {
    Desk desk;
    pelisto::testing::LogCapture log;
    desk.person.push_back(fault());
    desk.person.push_back(fault());
    co_await desk.begin();
    for (const int id : {1, 2, 3}) {
        co_await desk.request(id);
        EXPECT_EQ(co_await desk.answer(), std::to_string(id) + " 1 Pending None");
        co_await async::sleep(100ms);
    }
    EXPECT_EQ(desk.admin.observe().get().size(), 1);
}
TEST(TerminalEngine, FreesThePlaceOfASessionThatBroke) {
    play(fail());
}

// ---- How sessions end ----

Task<> end() {
    Desk desk;
    desk.person.push_back(answer_after(1s, ConsentAnswer::Deny));
    desk.person.push_back(answer_after(30s, ConsentAnswer::Deny));
    desk.person.push_back(answer_after(1h, ConsentAnswer::Deny));
    co_await desk.begin();
    co_await desk.request(1);
    EXPECT_EQ(co_await desk.answer(), "1 1 Pending None");
    EXPECT_EQ(co_await desk.answer(), "1 2 Failed PermissionDenied");
    co_await desk.request(2);
    EXPECT_EQ(co_await desk.answer(), "2 1 Pending None");
    EXPECT_EQ(co_await desk.answer(), "2 2 Failed Timeout")
        << "the question ends at the same time, with a no";
    co_await desk.request(3);
    EXPECT_EQ(co_await desk.answer(), "3 1 Pending None");
    EXPECT_TRUE(desk.admin.stop(Desk::name(3)));
    EXPECT_EQ(co_await desk.answer(), "3 2 Failed PermissionDenied");

    co_await desk.let_in(4);
    EXPECT_EQ(co_await desk.answer(), "4 3 Ended Timeout") << "the client never opens its stream";

    co_await desk.let_in(5);
    auto stream = co_await desk.link->open_stream("term_" + Desk::name(5));
    auto second = co_await desk.link->open_stream("term_" + Desk::name(5));
    EXPECT_EQ(co_await read(second->bytes()), "Connection reset by peer");
    v1::TerminalStop stop;
    stop.set_session_id(Desk::name(5));
    co_await desk.link->send(stop);
    EXPECT_EQ(co_await read(stream->bytes()), "");
    EXPECT_EQ(co_await desk.answer(), "5 3 Ended None");
}
TEST(TerminalEngine, TellsBothSidesHowASessionEnds) {
    play(end());
}

Task<> lose_the_server() {
    Desk desk;
    {
        const Server gone;
        desk.ssh_server = gone.address;
    }
    co_await desk.begin();
    co_await desk.request(1);
    EXPECT_EQ(co_await desk.answer(), "1 1 Pending None");
    EXPECT_EQ(co_await desk.answer(), "1 2 Failed SpawnFailed");
}

Task<> lose_the_peer() {
    Desk desk;
    co_await desk.begin();
    co_await desk.let_in(1);
    const auto stream = co_await desk.link->open_stream("term_" + Desk::name(1));
    auto server = co_await desk.server.accept();
    auto shown = desk.admin.observe();
    desk.link->close();
    EXPECT_EQ(co_await read(server), "");
    co_await see(shown, [](const auto& all) { return all.empty(); });
}

// The server never learns that it should end, as when the network is down.
Task<> lose_the_client() {
    Desk desk;
    co_await desk.begin();
    co_await desk.let_in(1);
    auto stream = co_await desk.link->open_stream("term_" + Desk::name(1));
    auto server = co_await desk.server.accept();
    std::array<int, 2> ends{};
    EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data()), 0);
    std::optional<async::Stream> client(std::in_place, ends[0]);
    async::Stream local(ends[1]);
    auto carried = async::start(bridge("first ", local, *stream));
    co_await client->write_some(bytes_of("last"));
    EXPECT_EQ(co_await read(server), "first last");
    ::shutdown(client->descriptor(), SHUT_WR);
    EXPECT_EQ(co_await read(server), "");
    const auto early = co_await async::with_timeout(1min, carried);
    EXPECT_FALSE(early) << "the server may have more to say";
    client.reset();
    const auto ended = co_await carried;
    EXPECT_TRUE(ended);
}

// The server never tells that it has ended, nor anything else.
Task<> lose_the_peer_of_a_silent_server() {
    Desk desk;
    co_await desk.begin();
    co_await desk.let_in(1);
    {
        auto stream = co_await desk.link->open_stream("term_" + Desk::name(1));
        EXPECT_TRUE(stream->finish());
        const auto early = co_await async::with_timeout(1min, desk.answer());
        EXPECT_FALSE(early) << "the server may have more to say";
    }
    EXPECT_EQ(co_await desk.answer(), "1 3 Ended None");
}
TEST(TerminalEngine, LeavesNothingOpenWhenOneSideIsGone) {
    play(lose_the_server());
    play(lose_the_peer());
    play(lose_the_peer_of_a_silent_server());
    play(lose_the_client());
}

Task<> keep_to_this_machine() {
    LinkedDevices devices{1};
    const auto links = co_await devices.join(1);
    for (const char* address : {"192.168.1.5:22", "[::ffff:127.0.0.1]:22", "127.0.0.1:0"}) {
        const auto ended = co_await TerminalEngine::run(
            {.ssh_server = platform::SocketAddress::parse(address).value()}, links);
        EXPECT_EQ(ended.error().text(), "SSH server must be a loopback endpoint") << address;
    }
}
TEST(TerminalEngine, OffersNoServerOfAnotherMachine) {
    play(keep_to_this_machine());
}

}  // namespace
}  // namespace pelisto::terminal
