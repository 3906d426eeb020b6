#include "terminal/terminal_session.h"

#include "async/first_of.h"
#include "platform/tcp.h"
#include "terminal/bridge.h"
#include "terminal/terminal_state.h"

#include <chrono>
#include <functional>
#include <optional>

namespace pelisto::terminal {

using async::Task;
using link::DataStream;
using State = v1::TerminalState;

namespace {

using namespace std::chrono_literals;

constexpr Duration kConsentLimit = 30s;
constexpr Duration kConnectLimit = 15s;
constexpr Duration kStreamLimit = 15s;
constexpr Duration kFarewell = 2s;  // for the peer to take the last bytes

// The person sees each state, also one that the peer can't be told any more. Whether it was.
Task<bool> publish(SessionTask& session, std::uint64_t revision, State::State state, State::Error error) {
    const proto::Body message = make_state(session.id, revision, state, error);
    session.local.publish({.device = session.link->peer(),
                           .label = session.peer_name,
                           .state = message,
                           .stop_token = session.stop_token});
    const auto sent = co_await session.link->send(message);
    co_return sent.has_value();
}

Task<State::Error> ask(SessionTask& session) {
    const auto question = session.questions.try_acquire();
    if (!question) co_return State::Busy;
    const bool told = co_await publish(session, 1, State::Pending, State::None);
    if (!told) co_return State::Revoked;
    const auto answer = co_await session.consent(session.link->peer(), session.peer_name);
    co_return answer == engine::ConsentAnswer::Allow ? State::None : State::PermissionDenied;
}

// The question has a limit of its own, which says no. The peer is to know that nobody answered, so this one
// is looked at first.
Task<State::Error> authorize(SessionTask& session) {
    co_return co_await async::first_of<State::Error>(
        on(session.stop_token.cancelled(), [] { return State::PermissionDenied; }),
        on(async::sleep(kConsentLimit), [] { return State::Timeout; }), on(ask(session), std::identity()));
}

// Until both sides have ended or somebody stops it. The server's connection is closed then.
Task<State::Error> relay(async::Stream server, DataStream& data, async::CancelToken stop) {
    const auto event = co_await async::select_fair(stop.cancelled(), bridge({}, server, data));
    const auto* ended = std::get_if<1>(&event);
    co_return ended && !*ended ? State::ProtocolError : State::None;
}

Task<State::Error> serve_stream(SessionTask& session, async::Stream server) {
    auto event = co_await async::select(session.stop_token.cancelled(),
                                        async::with_timeout(kStreamLimit, session.data));
    if (event.index() == 0) co_return State::None;
    auto& arrived = std::get<1>(event);
    if (!arrived) co_return State::Timeout;
    if (!*arrived) co_return State::ProtocolError;
    DataStream data = **std::move(arrived);
    session.local.data_connected();
    const State::Error error = co_await relay(std::move(server), data, session.stop_token);
    co_await async::with_timeout(kFarewell, data.finish_and_wait());
    co_return error;
}

}  // namespace

Task<> SessionTask::serve(SessionTask session) {
    const link::LinkLease lease = session.link->lease();
    const State::Error refused = co_await authorize(session);
    if (refused != State::None) {
        co_await publish(session, 2, State::Failed, refused);
        co_return;
    }
    if (!session.link->is_open() || session.stop_token.is_cancelled()) co_return;

    auto server = co_await async::with_timeout(kConnectLimit, platform::connect_tcp(session.ssh_server));
    if (!server || !*server) {
        co_await publish(session, 2, State::Failed, State::SpawnFailed);
        co_return;
    }
    const bool told = co_await publish(session, 2, State::Running, State::None);
    if (!told) co_return;
    const State::Error error = co_await serve_stream(session, **std::move(server));
    co_await publish(session, 3, error == State::ProtocolError ? State::Failed : State::Ended, error);
}

}  // namespace pelisto::terminal
