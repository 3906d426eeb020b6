#include "quic/connection.h"

#include "quic/assertions.h"

#include <algorithm>
#include <bit>
#include <stdexcept>

namespace pelisto::quic {
namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t kWindow = 8 << 20;
constexpr std::uint64_t kStreamWindow = 1 << 20;
constexpr std::uint64_t kLargestStreamWindow = 8 << 20;  // where the reader keeps up with a long line
constexpr std::uint64_t kStrangersWindow = 64 << 10;
constexpr std::size_t kStrangersMemory = 160 << 10;  // a handshake takes 32 KB, and what fills the window 72
constexpr std::uint64_t kStreams = 100;              // open at the same time, in each direction
constexpr Duration kHandshakeLimit = 10s;

// Of one who claims to answer slowly. Nothing limits how many strangers do.
constexpr Duration kLongestFarewell = 5s;
constexpr Duration kLongestFarewellOfStranger = 1s;
constexpr Duration kBetweenAnswers = 20ms;  // less than between two probes of an honest peer

ngtcp2_duration nanoseconds(Duration length) {
    return static_cast<ngtcp2_duration>(length.count());
}

// The library wants to know both ends of a path. Ours is always the same: the system picks the interface, and
// a device that changes its network keeps its links.
class PathTo {
public:
    explicit PathTo(const Address& peer) : remote_(peer.for_system()) {
        local_.sin6_family = AF_INET6;
        local_.sin6_port = 1;
    }
    const ngtcp2_path* get() const { return &path_; }

private:
    sockaddr_in6 local_{};
    sockaddr_in6 remote_;
    const ngtcp2_path path_{{reinterpret_cast<sockaddr*>(&local_), sizeof local_},
                            {reinterpret_cast<sockaddr*>(&remote_), sizeof remote_},
                            nullptr};
};

ngtcp2_settings settings() {
    ngtcp2_settings settings;
    ngtcp2_settings_default(&settings);
    settings.initial_ts = now();
    settings.handshake_timeout = nanoseconds(kHandshakeLimit);
    // CUBIC takes each lost packet for a sign of a full line, and leaves half of one by radio empty.
    settings.cc_algo = NGTCP2_CC_ALGO_BBR;
    return settings;
}

ngtcp2_transport_params parameters(Duration silence_limit) {
    ngtcp2_transport_params parameters;
    ngtcp2_transport_params_default(&parameters);
    parameters.initial_max_data = kWindow;
    parameters.initial_max_stream_data_bidi_local = kStreamWindow;
    parameters.initial_max_stream_data_bidi_remote = kStreamWindow;
    parameters.initial_max_stream_data_uni = kStreamWindow;
    parameters.initial_max_streams_bidi = kStreams;
    parameters.initial_max_streams_uni = kStreams;
    parameters.max_idle_timeout = nanoseconds(silence_limit);
    return parameters;
}

void check(int error) {
    if (error != 0) throw std::runtime_error(ngtcp2_strerror(error));
}

}  // namespace

std::string End::text() const {
    const std::string details = reason.empty() ? "code " + std::to_string(code) : reason;
    switch (by) {
        case By::Us: return "closed: " + details;
        case By::Peer: return "closed by the peer: " + details;
        case By::Silence: return "no answer";
        case By::Refused: return "nobody listens there";
        case By::Restart: return "the peer has started again";
        case By::Fault: break;
    }
    return "broken off: " + details;
}

// ---- Beginning ----

Connection::Connection(std::shared_ptr<Switchboard> switchboard) : switchboard_(std::move(switchboard)) {}

Connection::~Connection() {
    release();
}

std::shared_ptr<Connection> Connection::dial(std::shared_ptr<Switchboard> switchboard, const Key& key,
                                             const Address& address, const std::string& protocol) {
    const std::shared_ptr<Connection> self(new Connection(std::move(switchboard)));
    self->tls_ = std::make_unique<Tls>(self->switchboard_->identity, protocol, key);
    const ngtcp2_cid own_id = Switchboard::random_id();
    const ngtcp2_cid their_id = Switchboard::random_id(NGTCP2_MIN_INITIAL_DCIDLEN + 10);
    const ngtcp2_settings settings = quic::settings();
    const ngtcp2_transport_params parameters = quic::parameters(self->switchboard_->silence_limit);
    check(ngtcp2_conn_client_new(&self->connection_, &their_id, &own_id, PathTo(address).get(),
                                 NGTCP2_PROTO_VER_V1, &callbacks(), &settings, &parameters, nullptr,
                                 self.get()));
    self->tls_->attach(self->connection_);
    self->switchboard_->add(own_id, *self);
    self->touch();
    return self;
}

std::shared_ptr<Connection> Connection::accept(std::shared_ptr<Switchboard> switchboard,
                                               const FirstPacket& first) {
    const std::shared_ptr<Connection> self(new Connection(std::move(switchboard)));
    self->tls_ =
        std::make_unique<Tls>(self->switchboard_->identity, self->switchboard_->protocol, std::nullopt);
    self->admitted_ = false;
    self->first_id_ = first.header.dcid;
    const ngtcp2_cid own_id = Switchboard::random_id();

    ngtcp2_settings settings = quic::settings();
    ngtcp2_transport_params parameters = quic::parameters(self->switchboard_->silence_limit);
    parameters.initial_max_data = kStrangersWindow;
    parameters.initial_max_streams_bidi = 1;
    parameters.initial_max_streams_uni = 0;
    confirm_ids(first.header, first.before_retry, settings, parameters);
    parameters.stateless_reset_token_present = 1;
    self->switchboard_->write_reset_token(parameters.stateless_reset_token, own_id);

    check(ngtcp2_conn_server_new(&self->connection_, &first.header.scid, &own_id,
                                 PathTo(first.datagram.peer).get(), first.header.version, &callbacks(),
                                 &settings, &parameters, self->memory_.functions(), self.get()));
    self->tls_->attach(self->connection_);
    self->switchboard_->add(own_id, *self);
    self->switchboard_->add(self->first_id_, *self);
    self->receive(first.datagram);
    return self;
}

void Connection::admit() {
    if (end_ || std::exchange(admitted_, true)) return;
    ngtcp2_conn_extend_max_offset(connection_, kWindow - kStrangersWindow + withheld_);
    ngtcp2_conn_extend_max_streams_bidi(connection_, kStreams - 1);
    ngtcp2_conn_extend_max_streams_uni(connection_, kStreams);
    keep_alive();
    touch();
}

// Links speak after 30 seconds of silence, and have 15 more for the answer. Only a peer that gives up before
// that needs a PING, so often that one may get lost. Who isn't admitted gets none: a relay's guests speak by
// themselves, and one that has gone would be kept here.
void Connection::keep_alive() {
    constexpr Duration kEnough = 45s;
    constexpr Duration kMostOften = 1s;  // whatever a stranger claims to need
    const Duration patience = patience_of_peer(connection_);
    if (admitted_ && patience < kEnough) {
        ping_after_silence(connection_, std::max(patience / 3, kMostOften));
    } else {
        stop_pinging(connection_);
    }
}

void Connection::renew_room() {
    if (end_) return;
    ngtcp2_conn_extend_max_offset(connection_, std::exchange(withheld_, 0));
    touch();
}

// ---- Going on ----

Address Connection::address() const {
    return end_ ? last_address_ : address_of(ngtcp2_conn_get_path(connection_)->remote);
}

void Connection::mark() {
    if (!std::exchange(touched_, true)) switchboard_->touched.push_back(this);
}

void Connection::touch() {
    mark();
    switchboard_->work.notify();
}

void Connection::receive(const Burst& datagram) {
    if (end_) return answer_late_packet();
    mark();
    const async::Instant time = async::MonoClock::now();
    const ngtcp2_pkt_info info{datagram.congestion};
    const std::uint64_t in_flight = path_state(connection_).bytes_in_flight;
    const int error = outlive([&] {
        return ngtcp2_conn_read_pkt(connection_, PathTo(datagram.peer).get(), &info, datagram.bytes.data(),
                                    datagram.bytes.size(),
                                    static_cast<ngtcp2_tstamp>(time.time_since_epoch().count()));
    });
    was_heard_ |= path_state(connection_).bytes_in_flight < in_flight;  // nobody tells of a PING
    if (std::exchange(was_heard_, false)) last_heard_ = time;
    if (error != 0) return fail(error);
    if (!admitted_ && memory_.used() > kStrangersMemory) fail(NGTCP2_ERR_DROP_CONN);
}

async::Instant Connection::due() const {
    if (end_) return drained_;
    const ngtcp2_tstamp expiry = ngtcp2_conn_get_expiry(connection_);  // all ones: never
    return async::Instant(Duration(std::min<ngtcp2_tstamp>(expiry, Duration::max().count())));
}

void Connection::expire() {
    mark();
    if (end_) return;
    if (const int error = outlive([&] { return ngtcp2_conn_handle_expiry(connection_, now()); })) fail(error);
}

void Connection::ask(bool has_moved) {
    is_narrow_ |= has_moved;  // as the way from here may be
    question_.emplace(connection_, has_moved);
    write();
    touch();
}

// The answer is an acknowledgement, which leaves nothing in flight. On a busy connection stream data or other
// acknowledgements come first, and on a long way the next questions are in flight by then. Whatever comes
// counts once a round trip has passed since the question: it can't have been under way before it then. A mere
// packet doesn't count, since anybody could have sent it.
async::Task<bool> Connection::answers(Duration limit) {
    const auto self = shared_from_this();
    async::Instant last = async::later(async::MonoClock::now(), limit);
    std::optional<async::Instant> since;
    while (is_open()) {
        if (!since) {
            ask();
            if (end_) break;
            if (awaits_answer(connection_)) {
                since = async::MonoClock::now() + path_state(connection_).shortest_round_trip;
                last = async::later(*since, limit);
            }
        } else if (last_heard_ > *since || !awaits_answer(connection_)) {
            co_return true;
        }
        if (async::MonoClock::now() >= last) break;
        co_await async::sleep(1ms);
    }
    co_return false;
}

// ---- Streams ----

std::shared_ptr<StreamState> Connection::add_stream(std::int64_t id) {
    auto stream = std::make_shared<StreamState>(this, id);
    streams_[id] = stream;
    ngtcp2_conn_set_stream_user_data(connection_, id, stream.get());
    return stream;
}

// In place of a stream of the other end that is over. One that nobody has taken yet keeps its place: what
// waits here would have no end.
void Connection::allow_another(std::int64_t id) {
    if (ngtcp2_is_bidi_stream(id)) {
        ngtcp2_conn_extend_max_streams_bidi(connection_, 1);
    } else {
        ngtcp2_conn_extend_max_streams_uni(connection_, 1);
    }
}

bool Connection::can_open(Direction direction) const {
    if (!established_) return false;
    return (direction == Direction::Both ? ngtcp2_conn_get_streams_bidi_left(connection_)
                                         : ngtcp2_conn_get_streams_uni_left(connection_)) > 0;
}

StreamResult<Stream> Connection::open_now(Direction direction) {
    if (end_) return std::unexpected(StreamEnd{StreamEnd::By::Connection, end_->code});
    std::int64_t id = 0;
    check(direction == Direction::Both ? ngtcp2_conn_open_bidi_stream(connection_, &id, nullptr)
                                       : ngtcp2_conn_open_uni_stream(connection_, &id, nullptr));
    return Stream(add_stream(id));
}

std::optional<Stream> Connection::take_arrived(Direction direction) {
    auto& streams = arrived_[static_cast<std::size_t>(direction)];
    if (streams.empty()) return std::nullopt;
    const std::shared_ptr<StreamState> stream = std::move(streams.front());
    streams.pop_front();
    stream->arriving = false;
    if (end_) return Stream(stream);
    // The library never says that a one-way stream is over which was reset before its first byte.
    const bool was_never_begun = stream->reading_ended && stream->received.end() == 0;
    if (stream->connection && direction == Direction::One && was_never_begun) {
        ngtcp2_conn_set_stream_user_data(connection_, stream->id, nullptr);
        closed(stream->id, stream->reading_ended->code, stream.get());
        touch();
    } else if (!stream->connection) {
        allow_another(stream->id);
        touch();
    }
    return Stream(stream);
}

void Connection::has_more(StreamState& stream) {
    if (stream.has_something_to_send()) turns_.add(stream);
    touch();
}

// The library can widen windows by itself (max_stream_window), but then now and then takes a peer that keeps
// to what it was allowed for one that doesn't, and ends the connection.
void Connection::make_room(StreamState& stream, std::size_t taken) {
    const bool keeps_up = stream.read == stream.received.end();
    const std::uint64_t wider =
        keeps_up ? std::min<std::uint64_t>(taken, kLargestStreamWindow - kStreamWindow - stream.widened) : 0;
    stream.widened += wider;
    ngtcp2_conn_extend_max_stream_offset(connection_, stream.id, taken + wider);
    touch();
}

void Connection::reset(StreamState& stream, std::uint64_t code) {
    turns_.remove(stream);
    ngtcp2_conn_shutdown_stream_write(connection_, 0, stream.id, code);
    stream.end_writing({StreamEnd::By::Reset, code});
    touch();
}

void Connection::stop(StreamState& stream, std::uint64_t code) {
    ngtcp2_conn_shutdown_stream_read(connection_, 0, stream.id, code);
    stream.end_reading({StreamEnd::By::Stopped, code});
    stream.received.clear();
    stream.read = stream.received.end();
    touch();
}

void Connection::set_priority(StreamState& stream, int priority) {
    turns_.remove(stream);
    stream.priority = priority;
    if (stream.has_something_to_send()) turns_.add(stream);
}

// ---- Ending ----

void Connection::close(std::uint64_t code, std::string_view reason) {
    if (end_) return;
    send_close(close_frame(code, bytes_of(reason)));
    finish({End::By::Us, code, std::string(reason)});
}

void Connection::refuse() {
    finish({End::By::Refused}, true);
}

void Connection::fail(int error) {
    switch (error) {
        case NGTCP2_ERR_DRAINING: {
            if (peer_restarted_) return finish({End::By::Restart});
            const ngtcp2_ccerr& heard = *ngtcp2_conn_get_ccerr(connection_);
            return finish(
                {End::By::Peer, heard.error_code, std::string(text_of({heard.reason, heard.reasonlen}))});
        }
        case NGTCP2_ERR_IDLE_CLOSE:
        case NGTCP2_ERR_HANDSHAKE_TIMEOUT: return finish({End::By::Silence}, true);
        case NGTCP2_ERR_DROP_CONN:
        case NGTCP2_ERR_RETRY: return finish({End::By::Fault, 0, ngtcp2_strerror(error)}, true);
        default: break;
    }
    const ngtcp2_ccerr frame = close_frame_after(connection_, error);
    send_close(frame);
    finish({End::By::Fault, frame.error_code, ngtcp2_strerror(error)});
}

void Connection::send_close(const ngtcp2_ccerr& frame) {
    std::array<std::uint8_t, NGTCP2_MAX_UDP_PAYLOAD_SIZE> packet;
    ngtcp2_path_storage to;
    ngtcp2_path_storage_zero(&to);
    ngtcp2_pkt_info info;
    const ngtcp2_ssize size = outlive([&] {
        return ngtcp2_conn_write_connection_close(connection_, &to.path, &info, packet.data(), packet.size(),
                                                  &frame, now());
    });
    if (size <= 0) return;
    farewell_.assign(packet.begin(), packet.begin() + size);
    switchboard_->send({address_of(to.path.remote), farewell_, farewell_.size()});
    if (elsewhere_) switchboard_->send({*elsewhere_, farewell_, farewell_.size()});
}

// The 1st, 2nd, 4th, 8th and so on (RFC 9000, section 10.2.1): somebody may have set two ends on each other,
// so that what comes is the farewell of another connection that is over. And whatever comes after a pause: an
// honest peer has sent much at once, heard nothing in a gap of the air, and now probes.
void Connection::answer_late_packet() {
    if (farewell_.empty()) return;
    const async::Instant now = async::MonoClock::now();
    if (!std::has_single_bit(++late_packets_) && now < next_answer_) return;
    next_answer_ = now + kBetweenAnswers;
    switchboard_->answer({last_address_, farewell_, farewell_.size()});
}

// All ways to end lead through here: whoever waits for anything of this connection wakes. Its ids stay known
// for three probe timeouts, so that late packets find the farewell (RFC 9000, section 10.2). A silent end
// needs none.
void Connection::finish(End end, bool silently) {
    if (end_) return;
    last_address_ = address();
    end_ = std::move(end);
    const StreamEnd closed{StreamEnd::By::Connection, end_->code};
    for (const auto& [id, stream] : streams_) {
        stream->connection = nullptr;
        stream->end_reading(closed);
        stream->end_writing(closed);
    }
    streams_.clear();
    turns_.clear();
    changed_.wake_all();
    drained_ = async::MonoClock::now();
    const Duration longest = admitted_ ? kLongestFarewell : kLongestFarewellOfStranger;
    if (!silently) drained_ += std::min(3 * probe_timeout(connection_), longest);
    drop_library();
    touch();
}

// At once: strangers can have hundreds of connections end in a second, and each would keep all that it took
// until nothing can come any more.
void Connection::drop_library() {
    if (!connection_) return;
    ids_ = own_ids(connection_);
    ids_.push_back(first_id_);
    ngtcp2_conn_del(std::exchange(connection_, nullptr));
    tls_.reset();
}

void Connection::release() {
    drop_library();
    for (const ngtcp2_cid& id : std::exchange(ids_, {})) switchboard_->remove(id);
    if (touched_) std::erase(switchboard_->touched, this);
}

}  // namespace pelisto::quic
