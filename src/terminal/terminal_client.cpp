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
        case State::LimitExceeded:
            return std::unexpected(EngineError::Protocol("Too many terminals are open on the device"));
        case State::Unsupported:
            return std::unexpected(EngineError::Protocol("The device has no SSH server set up"));
        case State::SpawnFailed:
            return std::unexpected(EngineError::Protocol("The SSH server of the device does not answer"));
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

Task<> withdraw(std::shared_ptr<link::PeerLink> link, std::string id) {
    v1::TerminalStop stop;
    stop.set_session_id(id);
    co_await link->send(std::move(stop));
}

// A request that the peer need not answer any more if this dies before it is settled.
class Question {
public:
    Question(std::shared_ptr<link::PeerLink> link, std::string id, async::TaskSet<>& withdrawals)
        : link_(std::move(link)),
          id_(std::move(id)),
          withdrawals_(withdrawals) {}
    Question(const Question&) = delete;
    Question& operator=(const Question&) = delete;
    ~Question() {
        if (link_) withdrawals_.spawn(withdraw(std::move(link_), std::move(id_)));
    }
    void settle() { link_.reset(); }

private:
    std::shared_ptr<link::PeerLink> link_;
    std::string id_;
    async::TaskSet<>& withdrawals_;
};

}  // namespace

Task<EngineResult<link::DataStream>> open(std::shared_ptr<link::PeerLink> link, link::RouteReader& answers,
                                          async::TaskSet<>& withdrawals) {
    const auto id = engine::files::random_id();
    if (!id) co_return std::unexpected(id.error());
    v1::TerminalRequest request;
    request.set_session_id(*id);
    request.set_cols(80);
    request.set_rows(24);
    request.set_terminal_type("pelisto-ssh");
    Question question(link, *id, withdrawals);
    const auto sent = co_await link->send(std::move(request));
    if (!sent) co_return std::unexpected(EngineError(sent.error()));

    const auto running = co_await async::with_timeout(kAnswerLimit, wait_until_running(answers, *id));
    if (!running) co_return std::unexpected(EngineError::Timeout());
    if (!*running) {
        question.settle();
        co_return std::unexpected(running->error());
    }
    auto stream = co_await link->open_stream(std::string(kStreamPrefix) + *id);
    if (!stream) co_return std::unexpected(EngineError(stream.error()));
    question.settle();
    co_return *std::move(stream);
}

}  // namespace pelisto::terminal
