#include "terminal/terminal_engine.h"

#include "async/async.h"
#include "async/first_of.h"
#include "base/log.h"
#include "base/random.h"
#include "link/feature_subscription.h"
#include "terminal/terminal_config.h"
#include "terminal/terminal_state.h"

#include <algorithm>
#include <map>
#include <set>
#include <string_view>
#include <utility>
#include <variant>

#include <pelisto/v1/session.pb.h>

namespace pelisto::terminal {

using async::Task;
using engine::files::EngineError;
using engine::files::EngineResult;
using link::DataStream;
using State = v1::TerminalState;

namespace {

constexpr std::string_view kTarget = "pelisto_engine_files::terminal";
constexpr std::size_t kMostSessions = 4;
constexpr std::size_t kMostOfOnePeer = 2;
constexpr std::size_t kMostUsed = 65'535;
constexpr std::string_view kClient = "terminal.client.v1";

// Whatever becomes of a session, its place is free afterwards.
Task<std::string> serve_session(std::string id, SessionTask session) {
    const auto ended = co_await async::guarded(SessionTask::serve(std::move(session)));
    if (ended.error) log::error(kTarget, "Terminal session failed", {{"error", ended.error_text()}});
    co_return id;
}

// What one link brings for terminals. Whoever the peer is on the next one begins anew.
class PeerService {
public:
    PeerService(const TerminalEngine& engine, async::Semaphore& permits, link::FeatureLink peer)
        : engine_(engine),
          permits_(permits),
          link_(std::move(peer.link)),
          route_(std::move(peer.route)),
          dispatch_(engine.routes, link_) {}

    Task<> run();

private:
    struct HostSession {
        std::optional<async::Reply<DataStream>> data;  // until the stream is there
        async::CancelToken stop_token;
    };

    Task<bool> take(link::LinkResult<std::optional<link::RouteEvent>> next);
    Task<> take(proto::Envelope message);
    void take(DataStream stream);
    Task<> answer(const v1::TerminalRequest& request);

    // Begins a session, or says why not.
    State::Error admit(const v1::TerminalRequest& request);

    const TerminalEngine& engine_;
    async::Semaphore& permits_;
    const std::shared_ptr<link::PeerLink> link_;
    link::LinkRoute route_;
    engine::PeerDispatch dispatch_;
    async::Semaphore questions_{1};
    bool is_client_ = false;  // as its Hello says
    std::map<std::string, HostSession> sessions_;
    std::set<std::string> used_;  // no identifier is good for a second session
    async::TaskSet<std::string> tasks_;
};

Task<> PeerService::run() {
    Task<link::LinkError> closed = link_->closed();
    bool goes_on = true;
    while (goes_on) {
        goes_on = co_await async::first_of_fair<bool>(
            on(closed, [] { return false; }),
            on(route_.next(), [this](auto next) { return take(std::move(next)); }),
            on(tasks_.next(), [this](const auto& ended) {
                sessions_.erase(*ended.value);
                return true;
            }));
    }
    for (const auto& [id, session] : sessions_) session.stop_token.cancel();
    while (tasks_.size() > 0) co_await tasks_.next();
}

// Whether more may come.
Task<bool> PeerService::take(link::LinkResult<std::optional<link::RouteEvent>> next) {
    if (!next || !*next || std::holds_alternative<link::RouteOverflow>(**next)) co_return false;
    if (auto* stream = std::get_if<DataStream>(&**next)) {
        take(std::move(*stream));
    } else {
        co_await take(std::get<proto::Envelope>(**std::move(next)));
    }
    co_return true;
}

// A relay has no size and takes no signals, so TerminalResize and TerminalSignal change nothing; and it
// always stops at once, forced or not.
Task<> PeerService::take(proto::Envelope message) {
    const proto::Body& body = message.body;
    if (const auto* hello = body.as<v1::Hello>()) {
        is_client_ = std::ranges::count(hello->capabilities(), kClient) > 0;
    } else if (const auto* request = body.as<v1::TerminalRequest>()) {
        co_await answer(*request);
    } else if (const auto* stop = body.as<v1::TerminalStop>()) {
        const auto session = sessions_.find(stop->session_id());
        if (session != sessions_.end()) session->second.stop_token.cancel();
    } else if (body.as<v1::TerminalState>()) {
        dispatch_.message(std::move(message));
    }
}

// A stream that belongs to no session, or to one that has its stream, ends here.
void PeerService::take(DataStream stream) {
    if (!stream.name().starts_with(kStreamPrefix)) return;
    const auto session = sessions_.find(stream.name().substr(kStreamPrefix.size()));
    if (session == sessions_.end() || !session->second.data) return;
    std::exchange(session->second.data, std::nullopt)->send(std::move(stream));
}

Task<> PeerService::answer(const v1::TerminalRequest& request) {
    const std::string& id = request.session_id();
    if (!is_opaque_id(id)) co_return;
    State::Error refusal = State::PermissionDenied;
    if (is_client_ && engine_.consent) {
        if (sessions_.contains(id)) {  // asked twice
            if (const auto current = engine_.admin.current(id)) co_await link_->send(*current);
            co_return;
        }
        refusal = admit(request);
    }
    if (refusal != State::None) co_await link_->send(make_state(id, 1, State::Failed, refusal));
}

State::Error PeerService::admit(const v1::TerminalRequest& request) {
    const std::string& id = request.session_id();
    const auto config = TerminalConfig::parse(request);
    auto permit = permits_.try_acquire();
    auto local = engine_.admin.reserve(id);
    if (used_.contains(id) || !local) return State::ProtocolError;
    if (used_.size() > kMostUsed) return State::LimitExceeded;
    if (!config) return State::ProtocolError;
    if (!config->ssh || !engine_.ssh_server) return State::Unsupported;
    if (!permit || sessions_.size() >= kMostOfOnePeer) return State::LimitExceeded;

    used_.insert(id);
    auto [reply, data] = async::one_shot<DataStream>();
    const async::CancelToken stop;
    sessions_.emplace(id, HostSession(std::move(reply), stop));
    tasks_.spawn(serve_session(id, {.id = id,
                                    .permit = std::move(permit),
                                    .link = link_,
                                    .peer_name = engine_.peer_name(link_->peer()),
                                    .stop_token = stop,
                                    .data = std::move(data),
                                    .local = *std::move(local),
                                    .consent = engine_.consent,
                                    .questions = questions_,
                                    .ssh_server = *engine_.ssh_server}));
    return State::None;
}

Task<> serve_peer(const TerminalEngine& engine, async::Semaphore& permits, link::FeatureLink peer) {
    PeerService service(engine, permits, std::move(peer));
    co_await service.run();
}

}  // namespace

Task<EngineResult<void>> TerminalEngine::run(TerminalEngine engine,
                                             std::shared_ptr<link::LinkSession> links) {
    if (engine.ssh_server && (!engine.ssh_server->is_loopback() || engine.ssh_server->port() == 0)) {
        co_return std::unexpected(EngineError::Configuration("SSH server must be a loopback endpoint"));
    }
    auto subscription = links->claim_feature(link::LinkFeature::Terminal, true);
    if (!subscription) co_return std::unexpected(EngineError(subscription.error()));
    async::Semaphore permits(kMostSessions);
    async::TaskSet<> peers;
    for (;;) {
        auto event = co_await async::select_fair(subscription->next(), peers.next());
        if (const auto* ended = std::get_if<1>(&event)) {
            if (ended->error) {
                log::error(kTarget, "Terminal service of a peer failed", {{"error", ended->error_text()}});
            }
            continue;
        }
        auto& next = std::get<0>(event);
        if (!next) co_return std::unexpected(EngineError(next.error()));
        if (!*next) break;
        peers.spawn(serve_peer(engine, permits, **std::move(next)));
    }
    while (peers.size() > 0) co_await peers.next();
    co_return EngineResult<void>();
}

}  // namespace pelisto::terminal
