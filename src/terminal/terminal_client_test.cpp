#include "terminal/terminal_client.h"

#include "async/async.h"
#include "engine/client_routes.h"
#include "link/testing.h"
#include "terminal/terminal_state.h"

#include <chrono>

#include <gtest/gtest.h>

namespace pelisto::terminal {
namespace {

using async::Task;
using State = v1::TerminalState;

// What the person reads who has asked for a terminal, when the peer answers this. The link itself has no
// streams, so that whoever gets so far learns that it is closed.
Task<std::string> ask(std::vector<std::pair<State::State, State::Error>> answers, bool link_ends) {
    const auto link = std::make_shared<link::testing::PlayedLink>();
    engine::ClientRoutes routes;
    engine::PeerDispatch dispatch(routes, link);
    async::TaskSet<> withdrawals;
    auto route = routes.claim(link);
    auto opening = async::start(open(link, *route, withdrawals));
    co_await async::yield();
    const std::string id = link->sent.at(0).as<v1::TerminalRequest>()->session_id();
    dispatch.message({.body = make_state(std::string(32, '0'), 1, State::Failed, State::Busy)});
    for (const auto& [state, error] : answers) {
        dispatch.message({.body = make_state(id, 1, state, error)});
    }
    if (link_ends) link->close();
    const auto opened = co_await opening;
    co_return opened.error().text();
}

TEST(TerminalClient, SaysWhyThereIsNoTerminal) {
    struct Case {
        std::vector<std::pair<State::State, State::Error>> answers;
        std::string text;
        bool link_ends = false;
    };
    for (const auto& [answers, text, link_ends] : {
             Case{{{State::Pending, State::None}, {State::Running, State::None}},
                  "Endpoint or link is closed"},
             Case{{{State::Failed, State::LimitExceeded}}, "Too many terminals are open on the device"},
             Case{{{State::Failed, State::Unsupported}}, "The device has no SSH server set up"},
             Case{{{State::Pending, State::None}, {State::Failed, State::SpawnFailed}},
                  "The SSH server of the device does not answer"},
             Case{{{State::Failed, State::ProtocolError}}, "Terminal request failed"},
             Case{{{State::Failed, State::PermissionDenied}}, "Request denied"},
             Case{{{State::Ended, State::Timeout}}, "Operation timed out"},
             Case{{{State::Running, State::Busy}}, "Operation timed out"},  // which says nothing
             Case{{}, "Terminal route closed", true},
         }) {
        async::Loop loop(async::Loop::Time::Virtual);
        EXPECT_EQ(loop.run(ask(answers, link_ends)), text);
    }
}

}  // namespace
}  // namespace pelisto::terminal
