#include "quic/endpoint.h"

#include "async/first_of.h"
#include "base/log.h"

#include <algorithm>
#include <exception>

#include <ngtcp2/ngtcp2_crypto.h>

namespace pelisto::quic {
namespace {

using namespace std::chrono_literals;

// Half a handshake costs a stranger one datagram, which may come from a false address. From so many on, he
// has to prove his address: he gets a Retry packet with a token, to be sent back (RFC 9000, section 8.1.2).
constexpr std::size_t kProveAddressFrom = 16;
constexpr Duration kTokenLife = 10s;

// And then there is an end to it: for one place, so that it keeps nobody else out, and for all together. One
// who has had his time makes room for the next: honest people may be at the same place, and a stranger at
// many.
constexpr std::size_t kMostHandshakesOfOne = 2 * kProveAddressFrom;
constexpr std::size_t kMostHandshakes = 256;
constexpr Duration kEnoughForHandshake = 1s;

constexpr std::size_t kMostArrived = 64;      // that nobody has accepted yet
constexpr int kDatagramsInOneTurn = 100;      // then the others have theirs
constexpr Duration kTimeForAnswers = 1200ms;  // of a device that nobody knows an address of
constexpr Duration kTimeForRelay = 3s;        // which may be far away, on a slow line
constexpr Duration kMostFarewell = 1s;
constexpr Duration kBetweenLooks = 250ms;

}  // namespace

Endpoint::Endpoint(const Ed25519Seed& seed, Network network, std::string protocol, Duration silence_limit)
    : port_(std::make_shared<RelayedPort>(std::move(network.port))),
      switchboard_(std::make_shared<Switchboard>(seed, std::move(protocol), silence_limit, port_)),
      run_(async::start(run())),
      follow_network_(async::start(follow_network())) {
    const std::vector<Address> own = addresses();
    if (network.neighbourhood && !own.empty())
        discovery_ = std::make_unique<Discovery>(key(), own.front().port(), std::move(network.neighbourhood));
    if (network.relay) relay_ = std::make_unique<RelayAccess>(*this, *port_, *std::move(network.relay));
}

Endpoint::~Endpoint() {
    close_all(0, "");
    for (const auto& connection : connections_) connection->release();
}

// ---- Serving connections ----

async::Task<> Endpoint::run() {
    for (;;) {
        switchboard_->send_rest();
        const bool more = receive();
        serve_all();
        if (more) {
            co_await async::yield();
        } else {
            const async::Instant next = schedule_.empty() ? async::Instant::max() : schedule_.begin()->first;
            co_await async::select(switchboard_->work.notified(), port_->readable(), async::sleep_until(next),
                                   async::when(switchboard_->is_full(), port_->writable()));
        }
    }
}

// Those that are due or have something to do. There may be thousands of others.
void Endpoint::serve_all() {
    const async::Instant now = async::MonoClock::now();
    while (!schedule_.empty() && schedule_.begin()->first <= now) {
        Connection& connection = *schedule_.begin()->second;
        schedule_.erase(schedule_.begin());
        connection.expire();
    }
    bool some_are_over = false;
    for (Connection* connection : std::exchange(switchboard_->touched, {})) {
        serve(*connection);
        some_are_over |= connection->is_over();
    }
    if (some_are_over) drop_ended();
}

void Endpoint::serve(Connection& connection) {
    if (connection.is_open() && arriving_.erase(&connection) > 0) {
        arrived_.push_back(connection.shared_from_this());
        changed_.wake_all();
    }
    connection.touched_ = false;
    Connection::Entry& entry = connection.entry_;
    if (const Address place = connection.address(); place != entry.place) {
        places_.erase({entry.place, &connection});
        places_.emplace(entry.place = place, &connection);
    }
    schedule_.erase({entry.due, &connection});
    if (switchboard_->is_full()) return connection.mark();  // until there is room again
    connection.write();
    schedule_.emplace(entry.due = connection.due(), &connection);
}

void Endpoint::drop_ended() {
    const auto dropped = std::erase_if(connections_, [this](const auto& connection) {
        if (!connection->is_over()) return false;  // asked once: the next moment others are, too
        schedule_.erase({connection->entry_.due, connection.get()});
        places_.erase({connection->entry_.place, connection.get()});
        arriving_.erase(connection.get());
        connection->release();
        return true;
    });
    std::erase_if(arrived_, [](const auto& connection) { return connection->is_over(); });
    if (dropped > 0) changed_.wake_all();
}

bool Endpoint::receive() {
    for (int count = 0; count < kDatagramsInOneTurn; ++count) {  // an empty one is work, too
        const auto burst = port_->receive();
        if (!burst) return false;
        if (burst->refused) refused(*burst);
        for (std::size_t at = 0; at < burst->bytes.size(); at += burst->size, ++count) {
            Burst datagram = *burst;
            datagram.bytes = burst->bytes.subspan(at, std::min(burst->size, burst->bytes.size() - at));
            take(datagram);
        }
    }
    return true;
}

std::vector<Connection*> Endpoint::connections_to(const Address& address) const {
    std::vector<Connection*> result;
    for (auto one = places_.lower_bound({address, nullptr}); one != places_.end() && one->first == address;
         ++one)
        result.push_back(one->second);
    return result;
}

void Endpoint::refused(const Burst& datagram) {
    for (Connection* connection : connections_to(datagram.peer)) {
        if (connection->is_handshaking()) connection->refuse();
        if (datagram.closed) connection->doubted_ = async::MonoClock::now();
    }
}

void Endpoint::take(const Burst& datagram) {
    constexpr std::uint8_t kLongHeader = 0x80;
    ngtcp2_version_cid id;
    if (ngtcp2_pkt_decode_version_cid(&id, datagram.bytes.data(), datagram.bytes.size(),
                                      Switchboard::kIdSize) != 0)
        return;
    if (Connection* connection = switchboard_->find({id.dcid, id.dcidlen})) {
        if (datagram.peer != connection->entry_.place) {
            connection->elsewhere_ = datagram.peer;
            connection->doubted_ = async::MonoClock::now();
        }
        connection->receive(datagram);
    } else if ((datagram.bytes[0] & kLongHeader) != 0) {
        begin(datagram);
    } else {
        take_unknown(datagram, {id.dcid, id.dcidlen});
    }
}

// A datagram of a connection that we don't know. It may be a stateless reset (RFC 9000, section 10.3), by
// which a peer says that it knows ours no longer: such a one has a made-up id. If not, we answer with one.
void Endpoint::take_unknown(const Burst& datagram, ByteView id) {
    for (Connection* connection : connections_to(datagram.peer)) {
        if (!connection->is_open()) continue;
        connection->receive(datagram);
        if (connection->end()) return;
    }
    std::array<std::uint8_t, NGTCP2_MIN_STATELESS_RESET_RANDLEN + 25> random;
    std::array<std::uint8_t, random.size() + NGTCP2_STATELESS_RESET_TOKENLEN> packet;
    // Shorter than what it answers, so that two ends never go on resetting each other (section 10.3.3).
    const std::size_t most =
        datagram.bytes.size() -
        std::min<std::size_t>(datagram.bytes.size(), NGTCP2_STATELESS_RESET_TOKENLEN + 1);
    if (most < NGTCP2_MIN_STATELESS_RESET_RANDLEN) return;
    ngtcp2_cid unknown;
    ngtcp2_cid_init(&unknown, id.data(), id.size());
    std::array<std::uint8_t, NGTCP2_STATELESS_RESET_TOKENLEN> token;
    switchboard_->write_reset_token(token.data(), unknown);
    fill_random(random);
    const ngtcp2_ssize size = ngtcp2_pkt_write_stateless_reset(packet.data(), packet.size(), token.data(),
                                                               random.data(), std::min(random.size(), most));
    if (size <= 0) return;
    const ByteView reset = ByteView(packet).first(static_cast<std::size_t>(size));
    switchboard_->answer({datagram.peer, reset, reset.size()});
}

// ---- Accepting ----

Endpoint::Handshakes Endpoint::unfinished_handshakes(const std::optional<Address>& place) const {
    Handshakes result;
    for (Connection* connection : arriving_) {
        // One that failed counts, too: it stays for a second, to answer what still comes.
        if (connection->established_ || (place && !is_same_place(connection->address(), *place))) continue;
        ++result.count;
        if (!result.oldest || connection->entry_.begun < result.oldest->entry_.begun)
            result.oldest = connection;
    }
    return result;
}

bool Endpoint::make_room(const Handshakes& full) {
    if (async::MonoClock::now() - full.oldest->entry_.begun < kEnoughForHandshake) return false;
    full.oldest->refuse();
    arriving_.erase(full.oldest);
    return true;
}

void Endpoint::begin(const Burst& datagram) {
    ngtcp2_pkt_hd header;
    if (shut_down_ || ngtcp2_accept(&header, datagram.bytes.data(), datagram.bytes.size()) != 0) return;
    if (arrived_.size() >= kMostArrived) return;
    const Handshakes all = unfinished_handshakes();
    std::optional<ngtcp2_cid> before_retry;
    if (header.tokenlen > 0) {
        const sockaddr_in6 from = datagram.peer.for_system();
        before_retry.emplace();
        if (ngtcp2_crypto_verify_retry_token(
                &*before_retry, header.token, header.tokenlen, switchboard_->secret().data(),
                switchboard_->secret().size(), header.version, reinterpret_cast<const sockaddr*>(&from),
                sizeof from, &header.dcid, static_cast<ngtcp2_duration>(kTokenLife.count()), now()) != 0)
            return;
    } else if (all.count >= kProveAddressFrom) {
        return send_retry(datagram, header);
    }
    const Handshakes beside = unfinished_handshakes(datagram.peer);
    if (beside.count >= kMostHandshakesOfOne) {
        if (!make_room(beside)) return;
    } else if (all.count >= kMostHandshakes && !make_room(all)) {
        return;
    }
    try {
        auto connection = Connection::accept(switchboard_, {datagram, header, before_retry});
        if (connection->is_over()) return;
        connection->entry_.begun = async::MonoClock::now();
        arriving_.insert(connection.get());
        connections_.push_back(std::move(connection));
    } catch (const std::exception& error) {  // whatever a stranger has sent, the others go on
        log::warn("pelisto::quic", "Could not accept a connection", {{"error", error.what()}});
    }
}

void Endpoint::send_retry(const Burst& datagram, const ngtcp2_pkt_hd& header) {
    const ngtcp2_cid id = Switchboard::random_id();
    const sockaddr_in6 to = datagram.peer.for_system();
    std::array<std::uint8_t, NGTCP2_CRYPTO_MAX_RETRY_TOKENLEN> token;
    const ngtcp2_ssize token_size = ngtcp2_crypto_generate_retry_token(
        token.data(), switchboard_->secret().data(), switchboard_->secret().size(), header.version,
        reinterpret_cast<const sockaddr*>(&to), sizeof to, &id, &header.dcid, now());
    if (token_size < 0) return;
    std::array<std::uint8_t, 256> packet;
    const ngtcp2_ssize size =
        ngtcp2_crypto_write_retry(packet.data(), packet.size(), header.version, &header.scid, &id,
                                  &header.dcid, token.data(), static_cast<std::size_t>(token_size));
    if (size <= 0) return;
    const ByteView retry = ByteView(packet).first(static_cast<std::size_t>(size));
    switchboard_->answer({datagram.peer, retry, retry.size()});
}

std::shared_ptr<Connection> Endpoint::take_arrived() {
    if (arrived_.empty()) return nullptr;
    auto connection = std::move(arrived_.front());
    arrived_.pop_front();
    return connection;
}

// ---- Dialling ----

// Closes an attempt that is dropped, or that another one has overtaken.
class Endpoint::Attempt {
public:
    explicit Attempt(std::shared_ptr<Connection> connection) : connection_(std::move(connection)) {}
    Attempt(Attempt&&) noexcept = default;
    Attempt& operator=(Attempt&& other) noexcept {
        std::swap(connection_, other.connection_);
        return *this;
    }
    ~Attempt() {
        if (connection_) connection_->close(0, "");
    }

    Connection& connection() const { return *connection_; }
    std::shared_ptr<Connection> release() { return std::exchange(connection_, nullptr); }

private:
    std::shared_ptr<Connection> connection_;
};

async::Task<Endpoint::Attempt> Endpoint::finish_handshake(Attempt attempt) {
    co_await attempt.connection().established();
    co_return attempt;
}

async::Task<Result<std::shared_ptr<Connection>, End>> Endpoint::dial(Key key, std::vector<Address> known) {
    const bool to_relay = relay_ && relay_->relay() == key;
    const std::string protocol = to_relay ? kRelayProtocol : switchboard_->protocol;
    async::TaskSet<Attempt> attempts;
    std::set<Address> tried;
    const auto try_at = [&](const Address& address) {
        if (!tried.insert(address).second) return;
        connections_.push_back(Connection::dial(switchboard_, key, address, protocol));
        attempts.spawn(finish_handshake(Attempt(connections_.back())));
    };
    for (const Address& address : known) try_at(address);

    std::optional<Discovery::Search> search;
    async::Task<Address> found;
    async::Task<Address> relayed;
    if (discovery_ && !to_relay) found = search.emplace(*discovery_, key).next();
    if (relay_ && !to_relay) relayed = relay_->find(key);
    async::Sleep patience = async::sleep(relayed ? kTimeForRelay : found ? kTimeForAnswers : 0s);
    End latest{End::By::Silence};
    using Dialled = std::optional<Result<std::shared_ptr<Connection>, End>>;
    for (;;) {
        Dialled dialled = co_await async::first_of<Dialled>(
            on(attempts.next(),
               [&](auto ended) -> Dialled {
                   Attempt attempt = *std::move(ended.value);
                   if (attempt.connection().is_open()) return attempt.release();
                   latest = *attempt.connection().end();
                   return std::nullopt;
               }),
            on(found,
               [&](const Address& address) {
                   try_at(address);
                   found = search->next();
               }),
            on(relayed, try_at),
            on(when(attempts.size() == 0, patience), [&] { return std::unexpected(latest); }));
        if (dialled) co_return *std::move(dialled);
    }
}

// ---- Moving ----

// A peer sends to the address from which it has heard us last (RFC 9000, section 9). So whoever moves has to
// send something, or nothing would reach him there.
void Endpoint::look_again(bool has_moved) {
    if (discovery_) discovery_->look_again();
    if (relay_) relay_->look_again();
    for (const auto& connection : std::vector(connections_)) {
        if (connection->is_open()) connection->ask(has_moved);
    }
}

async::Task<> Endpoint::follow_network() {
    for (;;) {
        co_await port_->network_changed();
        look_again(true);
        co_await async::sleep(kBetweenLooks);  // changes come in heaps
    }
}

// ---- Ending ----

// What goes through the relay ends before the connection to it: nobody would hear of it after that.
void Endpoint::close_all(std::uint64_t code, std::string_view reason) {
    if (relay_) relay_->stop();
    const auto all = std::vector(connections_);
    for (const auto& connection : all) {
        if (is_relayed(connection->address())) connection->close(code, reason);
    }
    for (const auto& connection : all) connection->close(code, reason);
}

async::Task<> Endpoint::shut_down(std::uint64_t code, std::string reason) {
    shut_down_ = true;
    changed_.wake_all();
    close_all(code, reason);
    const auto nobody_is_left = [this] {  // of those who have ever answered: a silent relay hasn't
        return std::ranges::none_of(connections_, &Connection::established_);
    };
    co_await async::with_timeout(kMostFarewell,
                                 async::Until(changed_, nobody_is_left, [] { return async::Unit(); }));
}

}  // namespace pelisto::quic
