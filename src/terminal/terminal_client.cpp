#include "terminal/terminal_client.h"

#include "async/select.h"
#include "terminal/terminal_state.h"

#include <chrono>
#include <optional>
#include <utility>

namespace pelisto::terminal {

using async::Task;
using engine::files::EngineError;
using engine::files::EngineResult;
using State = v1::TerminalState;

namespace {

constexpr Duration kAnswerLimit = std::chrono::seconds(45);

// None while the peer has not decided.
std::optional<EngineResult<void>> outcome_of(const State& state) {
    if (state.state() == State::Running && state.error() == State::None) return EngineResult<void>();
    if (state.state() != State::Ended && state.state() != State::Failed) return std::nullopt;
    switch (state.error()) {
        case State::PermissionDenied: return std::unexpected(EngineError::Denied());
        case State::Timeout: return std::unexpected(EngineError::Timeout());
        default: return std::unexpected(EngineError::Protocol("Terminal request failed"));
    }
}

Task<EngineResult<void>> wait_until_running(link::RouteReader& answers, const std::string& id) {
    for (;;) {
        const auto event = co_await answers.next();
        if (!event || !*event || std::holds_alternative<link::RouteOverflow>(**event)) {
            co_return std::unexpected(EngineError::Protocol("Terminal route closed"));
        }
        const auto* message = std::get_if<proto::Envelope>(&**event);
        const auto* state = message ? message->body.as<State>() : nullptr;
        if (!state || state->session_id() != id) continue;
        if (auto outcome = outcome_of(*state)) co_return *std::move(outcome);
    }
}

}  // namespace

Task<EngineResult<link::DataStream>> open(std::shared_ptr<link::PeerLink> link, link::RouteReader& answers) {
    const auto id = engine::files::random_id();
    if (!id) co_return std::unexpected(id.error());
    v1::TerminalRequest request;
    request.set_session_id(*id);
    request.set_cols(80);
    request.set_rows(24);
    request.set_terminal_type("pelisto-ssh");
    const auto sent = co_await link->send(std::move(request));
    if (!sent) co_return std::unexpected(EngineError(sent.error()));

    const auto running = co_await async::with_timeout(kAnswerLimit, wait_until_running(answers, *id));
    if (!running) co_return std::unexpected(EngineError::Timeout());
    if (!*running) co_return std::unexpected(running->error());
    auto stream = co_await link->open_stream(std::string(kStreamPrefix) + *id);
    if (!stream) co_return std::unexpected(EngineError(stream.error()));
    co_return *std::move(stream);
}

}  // namespace pelisto::terminal
