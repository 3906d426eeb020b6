#include "link/quic_link_session.h"

#include "async/async.h"
#include "async/first_of.h"
#include "base/log.h"
#include "link/link_policy.h"

#include <algorithm>

namespace pelisto::link {
namespace {

using namespace std::chrono_literals;
using async::on;

constexpr const char* kTarget = "pelisto::link";
constexpr const char* kProtocol = "pelisto/1";

constexpr Duration kEnsureLimit = 20s;
constexpr Duration kTimeToAnswer = 2s;   // to our dial or knock, before a device is woken
constexpr Duration kHearing = 1s;        // of a knock, by a device that is there
constexpr Duration kBetweenKnocks = 5s;  // in which it dials
constexpr Duration kAttemptLimit = 20s;  // of an incoming connection, until it is a link
constexpr std::size_t kMostAttempts = 32;
constexpr long kMostOfOneKey = 8;        // among them, as devices dial all addresses at once
constexpr Duration kSignOfLife = 500ms;  // of a link whose peer dials again
constexpr Duration kQuiet = 1s;          // after which a link that somebody needs is asked...
constexpr Duration kPatience = 2s;       // ...and has time to answer, however short a gap in the air
constexpr Duration kFarewellLimit = 2s;

// For those who have time.
constexpr Duration kLook = 5s;          // for a device that is there, on a slow line too
constexpr Duration kBetweenLooks = 8s;  // so that one that comes home is found within 15 s

std::unexpected<LinkError> error(LinkError::Kind kind) {
    return std::unexpected(LinkError(kind));
}

template <class T>
bool is_late(const LinkResult<T>& link) {
    return !link && link.error().kind == LinkError::TimedOut;
}

// Closes a connection that comes to nothing.
class ConnectionGuard {
public:
    explicit ConnectionGuard(std::shared_ptr<quic::Connection> connection)
        : connection_(std::move(connection)) {}
    ConnectionGuard(const ConnectionGuard&) = delete;
    ConnectionGuard& operator=(const ConnectionGuard&) = delete;
    ~ConnectionGuard() {
        if (connection_) connection_->close(0, "");
    }
    void release() { connection_.reset(); }

private:
    std::shared_ptr<quic::Connection> connection_;
};

LinkResult<Fleet> remembered_fleet(const std::optional<OfflinePeerCache>& cache, const Ed25519Seed& key) {
    if (!cache) return Fleet();
    auto peers = cache->load(ed25519_public_key(key));
    if (!peers) return failure(peers);
    return Fleet::make(*std::move(peers));
}

}  // namespace

// ---- Beginning and ending ----

async::Task<LinkResult<std::shared_ptr<QuicLinkSession>>> QuicLinkSession::bind(SessionConfig config,
                                                                                SessionPorts ports) {
    if (config.local.protocol_version == 0) {
        co_return std::unexpected(LinkError(LinkError::InvalidInput, "Protocol version must be positive"));
    }
    const auto key = co_await ports.key();
    if (!key) co_return std::unexpected(key.error());
    auto fleet = co_await async::run_blocking(
        [cache = ports.cache, key = *key] { return remembered_fleet(cache, key); });
    if (!fleet) co_return failure(fleet);
    auto network = ports.network(config.bind_addr);
    if (!network) co_return std::unexpected(LinkError(LinkError::Transport, network.error().message()));
    if (!config.offline) network->relay = config.relay;
    co_return Self(new QuicLinkSession(std::move(config), std::move(ports), *key, *std::move(fleet),
                                       *std::move(network)));
}

QuicLinkSession::QuicLinkSession(SessionConfig config, SessionPorts ports, const Ed25519Seed& key,
                                 Fleet fleet, quic::Network network)
    : config_(std::move(config)),
      key_(key),
      cache_(std::move(ports.cache)),
      wake_(config_.offline ? nullptr : std::move(ports.wake)),
      comeback_(std::move(ports.comeback)),
      fleet_(std::move(fleet)),
      endpoint_(key, std::move(network), kProtocol),
      reaping_(async::start(reap())),
      listening_(async::start(listen())) {}

QuicLinkSession::~QuicLinkSession() {
    token_.cancel();
}

// Links say goodbye before the endpoint takes their connections away.
async::Task<> QuicLinkSession::shutdown() {
    const Self self = shared_from_this();
    token_.cancel();
    registrations_.clear();
    auto changes = changes_.subscribe();
    async::Sleep limit = async::sleep(kFarewellLimit);
    while (!links_.empty()) {
        const auto event = co_await async::select(changes.changed(), limit);
        if (event.index() == 1) break;
    }
    co_await endpoint_.shut_down(0, "");
}

async::Task<> QuicLinkSession::reap() {
    for (;;) {
        const auto ended = co_await serving_.next();
        if (ended.error) log::error(kTarget, "A link's task failed", {{"error", ended.error_text()}});
    }
}

// ---- Trust ----

std::string QuicLinkSession::endpoint_key() const {
    return NodeId(endpoint_.key()).text();
}

bool QuicLinkSession::local_trusted(const Fleet& fleet) const {
    const OfflinePeer* local = fleet.trusted(endpoint_.key());
    return local && local->device_id == config_.local.device_id;
}

LinkResult<OfflinePeer> QuicLinkSession::trusted_peer(const model::DeviceId& peer) const {
    const OfflinePeer* known = fleet_.peer(peer);
    if (peer == config_.local.device_id || !local_trusted(fleet_) || !known) return error(LinkError::Revoked);
    return *known;
}

// Who is at the other end, and whether he may be.
LinkResult<model::DeviceId> QuicLinkSession::authenticate(
    const quic::Connection& connection, const std::optional<model::DeviceId>& expected) const {
    const model::DeviceId& local = config_.local.device_id;
    const OfflinePeer* peer = fleet_.trusted(connection.peer());
    if (!local_trusted(fleet_) || !peer || peer->device_id == local) return error(LinkError::Revoked);
    if (expected && *expected != peer->device_id) return error(LinkError::Revoked);
    const bool we_dial = expected.has_value();
    if ((local < peer->device_id) != we_dial) return error(LinkError::Closed);
    return peer->device_id;
}

async::Task<LinkResult<void>> QuicLinkSession::replace_fleet(std::vector<model::DeviceRecord> devices) {
    const Self self = shared_from_this();
    wakes_.follow(devices);
    std::vector<OfflinePeer> peers;
    for (const model::DeviceRecord& device : devices) {
        if (!device.fields.capabilities.contains(model::kPeerLink)) continue;
        auto peer = OfflinePeer::from(device);
        if (peer) {
            peers.push_back(*std::move(peer));
        } else {
            log::warn(kTarget, "Ignoring a fleet device with invalid link identity");
        }
    }
    auto fleet = Fleet::make(std::move(peers));
    if (!fleet) co_return failure(fleet);
    fleet->retain_addresses(fleet_);
    fleet->refused = fleet_.refused;
    fleet_ = *std::move(fleet);
    revoke_links();
    changes_.set({});
    auto written = co_await write_cache();
    if (written) co_return written;

    // A device that was revoked must not be trusted again at the next start. Without a list, nobody is.
    const auto removed = co_await disk_.run([cache = *cache_] { return cache.invalidate(); });
    if (!removed) {
        log::error(kTarget, "Could not invalidate stale fleet cache",
                   {{"invalidate_error", removed.error().message()}});
        co_return written;
    }
    cache_is_behind_ = true;  // also if a link has written it meanwhile
    log::warn(kTarget, "Could not persist trusted fleet", {{"error", written.error().text()}});
    co_return LinkResult<void>();
}

void QuicLinkSession::revoke_links() {
    for (const auto& [peer, link] : links_) {
        const OfflinePeer* trusted = fleet_.trusted(link->connection()->peer());
        if (!local_trusted(fleet_) || !trusted || trusted->device_id != peer)
            link->request_close(GoodbyeReason::Revoked);
    }
}

std::shared_ptr<const void> QuicLinkSession::refuse(const model::DeviceId& peer) {
    fleet_.refused.insert(peer);
    revoke_links();
    changes_.set({});
    return {nullptr, [self = shared_from_this(), peer](const void*) { self->fleet_.refused.extract(peer); }};
}

async::Task<LinkResult<void>> QuicLinkSession::write_cache() {
    if (!cache_) co_return LinkResult<void>();
    cache_is_behind_ = true;
    auto written =
        co_await disk_.run([cache = *cache_, key = key_, fleet = fleet_] { return cache.write(key, fleet); });
    if (written) cache_is_behind_ = false;
    co_return written;
}

async::Task<LinkResult<void>> QuicLinkSession::observe_address(Ed25519PublicKey node,
                                                               platform::SocketAddress address) {
    if (!cache_) co_return LinkResult<void>();
    if (!fleet_.observe(node, address) && !cache_is_behind_) co_return LinkResult<void>();
    co_return co_await write_cache();
}

// ---- Getting a link ----

QuicLinkSession::Link QuicLinkSession::open_link(const model::DeviceId& peer) const {
    const auto found = links_.find(peer);
    return found != links_.end() && found->second->is_open() ? found->second : nullptr;
}

std::shared_ptr<PeerLink> QuicLinkSession::connected(const model::DeviceId& peer) const {
    return open_link(peer);
}

async::Task<LinkResult<std::shared_ptr<PeerLink>>> QuicLinkSession::ensure_connected(model::DeviceId peer,
                                                                                     bool wake) {
    return in_time(shared_from_this(), ensure(peer, wake), kEnsureLimit);
}

async::Task<LinkResult<std::shared_ptr<PeerLink>>> QuicLinkSession::in_time(
    Self self, async::Task<LinkResult<Link>> attempt, Duration limit) {
    auto event =
        co_await async::select(self->token_.cancelled(), async::with_timeout(limit, std::move(attempt)));
    if (event.index() == 0) co_return error(LinkError::Closed);
    auto& link = std::get<1>(event);
    if (!link) co_return error(LinkError::TimedOut);
    co_return *std::move(link);
}

async::Task<LinkResult<std::shared_ptr<PeerLink>>> QuicLinkSession::wait_for(model::DeviceId peer) {
    return wait(shared_from_this(), peer);
}

async::Task<LinkResult<std::shared_ptr<PeerLink>>> QuicLinkSession::wait(Self self, model::DeviceId peer) {
    auto back = self->comeback_.subscribe();
    for (;;) {
        auto link = co_await async::first_of<LinkResult<std::shared_ptr<PeerLink>>>(
            on(self->wanted(peer), [] { return error(LinkError::TimedOut); }),
            on(in_time(self, self->look(peer), kLook), [](auto found) { return found; }));
        if (is_late(link) && self->wake_ && self->wakes_.is_due(peer))
            link = co_await in_time(self, self->ensure(peer, true), kEnsureLimit);
        if (!is_late(link)) co_return link;
        co_await self->pause(peer, back);
    }
}

void QuicLinkSession::want(const model::DeviceId& peer) {
    if (!wake_ || open_link(peer)) return;
    wakes_.want(peer);
    changes_.set({});
}

// Ready once it may be woken for somebody who has asked in vain.
async::Task<> QuicLinkSession::wanted(model::DeviceId peer) {
    auto changes = changes_.subscribe();
    while (async::MonoClock::now() < wakes_.wanted(peer))
        co_await async::select(changes.changed(), async::sleep_until(wakes_.wanted(peer)));
}

async::Task<LinkResult<QuicLinkSession::Link>> QuicLinkSession::look(model::DeviceId peer) {
    if (config_.local.device_id < peer) co_return co_await dial_once(peer);
    if (Link link = co_await living_link(peer)) co_return link;
    const auto guard = co_await dialling_.lock(peer);
    auto event = co_await async::select(wait_incoming(peer), knock(peer));
    if (event.index() == 0) co_return std::get<0>(std::move(event));
    co_return error(LinkError::TimedOut);
}

// Until there is a link, or a reason to look for the device.
async::Task<> QuicLinkSession::pause(model::DeviceId peer, async::WatchReader<async::Unit>& back) {
    auto changes = changes_.subscribe();
    const async::Instant end = async::later(async::MonoClock::now(), kBetweenLooks);
    bool is_over = false;
    while (!is_over && !open_link(peer)) {
        co_await async::first_of(
            on(changes.changed(), [] {}), on(back.changed(), [&] { wakes_.expect(peer); }),
            on(wanted(peer), [&] { is_over = true; }), on(async::sleep_until(end), [&] { is_over = true; }),
            on(token_.cancelled(), [&] { is_over = true; }));
        is_over |= wake_ && wakes_.is_due(peer);
    }
}

async::Task<LinkResult<std::shared_ptr<PeerLink>>> QuicLinkSession::on_wake(model::DeviceId peer) {
    return answer_wake(shared_from_this(), peer);
}

// A device that asks for a link has none: one that is open here may be left from before it started again.
async::Task<LinkResult<std::shared_ptr<PeerLink>>> QuicLinkSession::answer_wake(Self self,
                                                                                model::DeviceId peer) {
    auto trusted = self->trusted_peer(peer);
    if (!trusted) co_return failure(trusted);
    self->endpoint_.look_again();
    co_await self->make_way(peer);
    co_return co_await in_time(self, self->ensure(peer, false), kEnsureLimit);
}

async::Task<LinkResult<QuicLinkSession::Link>> QuicLinkSession::ensure(model::DeviceId peer, bool wake) {
    auto trusted = trusted_peer(peer);
    if (!trusted) co_return failure(trusted);
    if (config_.local.device_id < peer) {
        // Side by side, since whoever waits for the turn of another one may be the first to have it woken.
        auto dialled = co_await async::select(dial_once(peer), wake_then_wait(peer, wake, kTimeToAnswer));
        co_return std::get<0>(std::move(dialled));
    }
    if (Link link = co_await living_link(peer)) co_return link;
    auto event = co_await async::select(wait_incoming(peer),
                                        async::join(wake_then_wait(peer, wake, 0s), keep_knocking(peer)));
    co_return std::get<0>(std::move(event));
}

// Those who want the same peer at the same time share one connection.
async::Task<LinkResult<QuicLinkSession::Link>> QuicLinkSession::dial_once(model::DeviceId peer) {
    const auto guard = co_await dialling_.lock(peer);
    if (Link link = co_await living_link(peer)) co_return link;
    auto dialled = co_await dial(peer);
    if (!dialled) {
        if (Link link = open_link(peer)) co_return link;  // the old one, which had only been slow
    }
    co_return dialled;
}

async::Task<LinkResult<QuicLinkSession::Link>> QuicLinkSession::dial(model::DeviceId peer) {
    auto connection = co_await connect(peer);
    if (!connection) co_return failure(connection);
    co_return co_await attach(*std::move(connection), peer);
}

// The device that doesn't dial can still let the other one know that it is wanted. That needs no cloud. Ready
// when one that is there has had the time to dial, or with false where it is trusted no more.
async::Task<bool> QuicLinkSession::knock(model::DeviceId peer) {
    const auto connection = co_await connect(peer);
    if (!connection) co_return false;
    async::Sleep time_to_dial = async::sleep(kTimeToAnswer);
    {
        const ConnectionGuard closing(*connection);
        co_await async::with_timeout(kHearing, (*connection)->ended());
    }
    co_await time_to_dial;
    wakes_.expect(peer, true);
    changes_.set({});
    co_return true;
}

async::Task<> QuicLinkSession::keep_knocking(model::DeviceId peer) {
    const auto guard = co_await dialling_.lock(peer);  // one for all who want it, as above
    while (co_await knock(peer)) co_await async::sleep(kBetweenKnocks - kTimeToAnswer);
}

async::Task<LinkResult<std::shared_ptr<quic::Connection>>> QuicLinkSession::connect(model::DeviceId peer) {
    for (std::uint32_t failures = 1;; ++failures) {
        auto known = trusted_peer(peer);
        if (!known) co_return failure(known);
        auto connection = co_await endpoint_.dial(known->node_id.key(),
                                                  {known->lan_addresses.begin(), known->lan_addresses.end()});
        if (connection) co_return *std::move(connection);
        log::debug(kTarget, "Link dial failed",
                   {{"error", connection.error().text()}, {"failures", failures}});
        co_await async::sleep(LinkPolicy::dial_retry_delay(failures));
    }
}

async::Task<LinkResult<QuicLinkSession::Link>> QuicLinkSession::wait_incoming(model::DeviceId peer) {
    auto changes = changes_.subscribe();
    for (;;) {
        auto trusted = trusted_peer(peer);
        if (!trusted) co_return failure(trusted);
        if (Link link = co_await living_link(peer)) co_return link;
        co_await async::select(changes.changed(),
                               async::when(open_link(peer) != nullptr, async::sleep(kPatience)));
    }
}

// Never ends: whoever waits for the link drops it.
async::Task<> QuicLinkSession::wake_then_wait(model::DeviceId peer, bool wake, Duration delay) {
    if (wake && wake_) {
        co_await async::sleep(delay);
        // The last one may have led to a link that is dead by now.
        while (!wakes_.reserve(peer)) {
            // Sooner, if the cloud doesn't take the one that is under way.
            const async::Instant soon = async::later(async::MonoClock::now(), 1s);
            co_await async::sleep_until(std::min(wakes_.next(peer), soon));
        }
        endpoint_.look_again();  // as the woken one does: both may pause before they try the relay again
        // Whoever waits may give up before the cloud takes it. Then it doesn't count.
        struct Attempt {
            ~Attempt() {
                if (!is_sent && !session.open_link(peer)) session.wakes_.failed(peer);
            }
            QuicLinkSession& session;
            const model::DeviceId& peer;
            bool is_sent = false;
        } attempt{*this, peer};
        const auto sent = co_await wake_(peer);
        attempt.is_sent = sent.has_value();
        if (!sent) log::debug(kTarget, "Could not send link wake", {{"error", sent.error().text()}});
    }
    co_await async::sleep_until(async::Instant::max());
}

// ---- Making a link of a connection ----

async::Task<> QuicLinkSession::listen() {
    async::TaskSet<> attempts;
    // Each attempt holds a copy of what stands here for its key, so that the copies count them. All strangers
    // share one key, so that they never keep a device waiting.
    std::map<quic::Key, std::shared_ptr<const int>> places;
    using Arrival = std::optional<std::shared_ptr<quic::Connection>>;  // null at the end
    for (;;) {
        const Arrival arrival = co_await async::first_of_fair<Arrival>(
            on(token_.cancelled(), [] { return nullptr; }), on(attempts.next(), [] {}),
            on(async::when(attempts.size() < kMostAttempts, endpoint_.accept()),
               [](auto connection) { return connection; }));
        if (!arrival) continue;
        const auto& connection = *arrival;
        if (!connection) co_return;
        std::erase_if(places, [](const auto& place) { return place.second.use_count() == 1; });
        auto& place = places[fleet_.trusted(connection->peer()) ? connection->peer() : quic::Key()];
        if (!place) place = std::make_shared<int>();
        if (place.use_count() > kMostOfOneKey) {
            connection->close(0, "");
            continue;
        }
        attempts.spawn(attend(connection, place));
    }
}

// A device that may not dial us and greets us all the same is told to go, as whoever is let in no further.
async::Task<> QuicLinkSession::attend(std::shared_ptr<quic::Connection> connection,
                                      std::shared_ptr<const void> /*place*/) {
    const auto [link, dialled] = co_await async::join(
        async::with_timeout(kAttemptLimit, attach(connection, std::nullopt)), dial_back(connection));
    if (link && !*link) log::debug(kTarget, "Incoming link rejected", {{"error", link->error().text()}});
}

async::Task<> QuicLinkSession::dial_back(std::shared_ptr<quic::Connection> connection) {
    const OfflinePeer* known = fleet_.trusted(connection->peer());
    if (!known || known->device_id <= config_.local.device_id) co_return;
    const model::DeviceId peer = known->device_id;
    cache_is_behind_ |= fleet_.observe(connection->peer(), connection->address());
    co_await make_way(peer);
    co_await async::with_timeout(kBetweenKnocks, ensure(peer, false));
}

async::Task<LinkResult<QuicLinkSession::Link>> QuicLinkSession::attach(
    std::shared_ptr<quic::Connection> connection, std::optional<model::DeviceId> expected) {
    ConnectionGuard guard(connection);
    auto control = co_await open_control(connection, expected ? LinkRole::Dialler : LinkRole::Acceptor);
    if (!control) co_return failure(control);
    auto link = co_await introduce(connection, *control, expected);
    if (link) {
        guard.release();
        co_return link;
    }
    const auto reason = goodbye_for(link.error());
    if (reason) co_await control->writer.goodbye(*reason);
    co_return link;
}

async::Task<LinkResult<QuicLinkSession::Link>> QuicLinkSession::introduce(
    std::shared_ptr<quic::Connection> connection, ControlStream& control,
    std::optional<model::DeviceId> expected) {
    const auto peer = authenticate(*connection, expected);
    if (!peer) co_return std::unexpected(peer.error());
    connection->admit();
    auto greeting =
        co_await greet(control, config_.local, *peer, expected ? LinkRole::Dialler : LinkRole::Acceptor);
    if (!greeting) co_return failure(greeting);
    co_await make_way(*peer);
    auto link = verify_install(connection, *peer, std::move(greeting->hello), control.writer);
    if (!link) co_return link;
    serving_.spawn(ActiveLink::run(
        *link, std::move(control.reader),
        [this, node = connection->peer()](platform::SocketAddress address) {
            return observe_address(node, address);
        },
        [this, link = link->get()] { forget(*link); }));
    co_return link;
}

// The open link, if its peer is there. After a crash of the peer, or a sleep of this machine, a dead one
// stays open until a Ping has had no answer.
async::Task<QuicLinkSession::Link> QuicLinkSession::living_link(model::DeviceId peer) {
    const Link link = open_link(peer);
    if (!link || async::MonoClock::now() - link->connection()->last_heard() < kQuiet) co_return link;
    const bool alive = co_await link->connection()->answers(kPatience);
    co_return alive ? link : nullptr;
}

// A peer that comes again has perhaps crashed, and doesn't know its old link. One that still answers stays:
// the first link wins.
async::Task<> QuicLinkSession::make_way(model::DeviceId peer) {
    const Link old = open_link(peer);
    if (!old) co_return;
    const bool alive = co_await old->connection()->answers(kSignOfLife);
    if (!alive) old->connection()->close(0, "");
}

LinkResult<QuicLinkSession::Link> QuicLinkSession::verify_install(
    const std::shared_ptr<quic::Connection>& connection, const model::DeviceId& peer, proto::Envelope hello,
    const ControlWriter& writer) {
    const OfflinePeer* trusted = fleet_.trusted(connection->peer());
    if (!local_trusted(fleet_) || !trusted || trusted->device_id != peer) return error(LinkError::Revoked);
    if (token_.is_cancelled() || open_link(peer)) return error(LinkError::Closed);
    auto link = std::make_shared<ActiveLink>(
        peer, connection, writer, LinkRouter(std::move(hello), config_.local.capabilities), token_.child());
    offer(link);
    links_[peer] = link;
    wakes_.found(peer);
    changes_.set({});
    return link;
}

void QuicLinkSession::forget(const ActiveLink& link) {
    const auto found = links_.find(link.peer());
    if (found == links_.end() || found->second.get() != &link) return;
    links_.erase(found);
    wakes_.expect(link.peer());
    changes_.set({});
}

// ---- Features ----

// Whoever leaves too many links unread is cut off, and holds nobody up.
void QuicLinkSession::offer(const Link& link) {
    for (auto entry = registrations_.begin(); entry != registrations_.end();) {
        Registration& registration = entry->second;
        bool kept = false;
        if (auto route = link->claim(entry->first, registration.streams)) {
            FeatureLink offered{link, *std::move(route)};
            kept = registration.links.try_send(offered);
        }
        if (!kept) registration.overflow.cancel();
        entry = kept ? std::next(entry) : registrations_.erase(entry);
    }
}

LinkResult<FeatureSubscription> QuicLinkSession::claim_feature(LinkFeature feature, bool streams) {
    if (token_.is_cancelled()) return error(LinkError::Closed);
    const auto present = registrations_.find(feature);
    if (present != registrations_.end() && present->second.links.has_receiver())
        return std::unexpected(LinkError(LinkError::InvalidInput, "Feature already subscribed"));
    auto [sender, receiver] = async::queue<FeatureLink>(FeatureSubscription::kMostUnread);
    for (const auto& [peer, link] : links_) {
        if (!link->is_open()) continue;
        auto route = link->claim(feature, streams);
        if (!route) return failure(route);
        FeatureLink offered{link, *std::move(route)};
        if (!sender.try_send(offered)) return error(LinkError::RouteOverflow);
    }
    const async::CancelToken overflow;
    registrations_.insert_or_assign(feature, Registration{std::move(sender), overflow, streams});
    return FeatureSubscription(std::move(receiver), overflow);
}

}  // namespace pelisto::link
