#pragma once

#include "quic/memory.h"
#include "quic/ngtcp2.h"
#include "quic/port.h"
#include "quic/question.h"
#include "quic/stream.h"
#include "quic/switchboard.h"
#include "quic/tls.h"
#include "quic/turns.h"

#include <array>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace pelisto::quic {

// How a connection ended.
struct End {
    enum class By : std::uint8_t {
        Us,       // closed here
        Peer,     // closed there; code and reason are the peer's
        Silence,  // nothing came any more, or nobody ever answered
        Refused,  // nobody listens there, or there is no way
        Restart,  // a stateless reset: the peer has started again and knows nothing of it
        Fault,    // a broken rule, such as another key than the one that was dialled
    };
    By by{};
    std::uint64_t code = 0;
    std::string reason{};

    std::string text() const;
};

enum class Direction : std::uint8_t { Both, One };

// The link to one peer, who has proved its key. It lives in its endpoint; those who hold it see it end.
// Letting go of it doesn't end it: close it.
class Connection : public std::enable_shared_from_this<Connection> {
public:
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;
    ~Connection();

    const Key& peer() const { return peer_; }
    Address address() const;  // where the peer is now: it may migrate (RFC 9000, section 9)

    // Where it has last shown that it hears us. Anybody can claim to be elsewhere, with a false sender
    // address.
    const Address& proved_address() const { return proved_address_; }

    bool is_open() const { return established_ && !end_; }

    // When bytes of a stream last came, or an acknowledgement of ours.
    async::Instant last_heard() const { return last_heard_; }

    // Whether since then the peer's machine has said that nobody has its port any more, or packets have come
    // from elsewhere: one that was dialled can't move (RFC 9000, section 9). Anybody could do both, so ask
    // it.
    bool is_doubtful() const { return doubted_ > last_heard_; }

    // What the transport's library keeps of one that the peer has dialled.
    std::size_t memory() const { return memory_.used(); }

    const std::optional<End>& end() const { return end_; }
    auto ended() {
        return async::Until(
            changed_, [self = shared_from_this()] { return self->end_.has_value(); },
            [self = shared_from_this()] { return *self->end_; });
    }

    // Waits while the peer allows no more streams. It learns of a new one with the first bytes.
    auto open(Direction direction) {
        return async::Until(
            changed_,
            [self = shared_from_this(), direction] { return self->end_ || self->can_open(direction); },
            [self = shared_from_this(), direction] { return self->open_now(direction); });
    }

    // The next stream that the peer opens. None when the connection has ended.
    auto accept(Direction direction) {
        return async::Until(
            changed_,
            [self = shared_from_this(), direction] {
                return self->end_ || !self->arrived_[static_cast<std::size_t>(direction)].empty();
            },
            [self = shared_from_this(), direction] { return self->take_arrived(direction); });
    }

    // An accepted peer may open one stream and send 64 KB, no more, until somebody has said that it is
    // welcome. From then on it gets a PING in time, if it is one that soon gives up a silent connection.
    void admit();

    // Lets a peer that isn't admitted send as much again as it has sent. For whoever reads all of that.
    void renew_room();

    // The peer learns code and reason. What is not delivered yet is dropped.
    void close(std::uint64_t code, std::string_view reason);

    // Asks whether the peer is still there, and waits no longer than so for a sign of life, once one can be
    // here: the way there and back comes on top.
    async::Task<bool> answers(Duration limit);

private:
    friend class Endpoint;
    friend class Stream;
    struct FirstPacket;

    explicit Connection(std::shared_ptr<Switchboard> switchboard);

    // For the endpoint.
    static std::shared_ptr<Connection> dial(std::shared_ptr<Switchboard> switchboard, const Key& key,
                                            const Address& address, const std::string& protocol);
    static std::shared_ptr<Connection> accept(std::shared_ptr<Switchboard> switchboard,
                                              const FirstPacket& first);
    auto established() {
        return async::Until(
            changed_, [self = shared_from_this()] { return self->established_ || self->end_; },
            [self = shared_from_this()] { return self->is_open(); });
    }
    bool is_handshaking() const { return !established_ && !end_; }
    void receive(const Burst& datagram);
    void refuse();
    void write();
    async::Instant due() const;
    void expire();
    void ask(bool has_moved = false);
    bool is_over() const { return end_ && drained_ <= async::MonoClock::now(); }
    void release();

    // For its streams.
    void has_more(StreamState& stream);
    void make_room(StreamState& stream, std::size_t taken);
    void reset(StreamState& stream, std::uint64_t code);
    void stop(StreamState& stream, std::uint64_t code);
    void set_priority(StreamState& stream, int priority);

    static const ngtcp2_callbacks& callbacks();
    void received(ByteView data, bool is_last, StreamState* stream);
    void acknowledged(std::uint64_t offset, std::uint64_t size, StreamState* stream);
    void was_reset(StreamState& stream, std::uint64_t code);
    void closed(std::int64_t id, std::uint64_t code, StreamState* stream);
    std::shared_ptr<StreamState> add_stream(std::int64_t id);
    void allow_another(std::int64_t id);

    bool can_open(Direction direction) const;
    StreamResult<Stream> open_now(Direction direction);
    std::optional<Stream> take_arrived(Direction direction);

    struct Offer;  // of a stream's bytes for one packet
    void took(StreamState& stream, const Offer& offer, std::size_t taken);
    bool set_aside(StreamState& stream, int error);
    void look_for_stopped_writers();
    std::size_t largest_packet();
    void keep_alive();

    void mark();  // as touched: it is served in this turn of the endpoint, or in the next
    void touch();
    void fail(int error);
    void send_close(const ngtcp2_ccerr& frame);
    void answer_late_packet();
    void finish(End end, bool silently = false);
    void drop_library();

    struct Entry {  // under which the endpoint finds it
        async::Instant due = async::Instant::max();
        Address place;
        async::Instant begun;  // if the peer has dialled
    };
    Entry entry_;

    const std::shared_ptr<Switchboard> switchboard_;
    std::unique_ptr<Tls> tls_;
    Memory memory_;                      // of a connection that the peer has dialled
    ngtcp2_conn* connection_ = nullptr;  // null once it has ended
    ngtcp2_cid first_id_{};              // to which an accepted peer sent its first packet
    Key peer_{};
    Address proved_address_;
    Address last_address_;  // once it has ended
    bool established_ = false;
    bool has_spoken_ = false;  // since then
    bool admitted_ = true;
    bool touched_ = false;
    bool peer_restarted_ = false;
    bool is_narrow_ = false;       // the way: its MTU may have shrunk, so all packets are small
    std::uint64_t withheld_ = 0;   // what a peer that isn't admitted has sent: its window stays closed
    async::Instant last_heard_;    // something that only the peer can have sent
    async::Instant last_at_rest_;  // when it last owed us no answer
    bool was_heard_ = false;       // in the datagram at hand
    async::Instant doubted_;
    std::optional<Address> elsewhere_;  // from where packets have come, too
    std::optional<Question> question_;
    async::WaitList changed_;

    std::optional<End> end_;
    std::vector<ngtcp2_cid> ids_;  // under which late packets come
    Bytes farewell_;               // our CONNECTION_CLOSE: answers what still comes
    std::uint64_t late_packets_ = 0;
    async::Instant next_answer_;  // whatever their number
    async::Instant drained_;

    std::unordered_map<std::int64_t, std::shared_ptr<StreamState>> streams_;
    std::array<std::deque<std::shared_ptr<StreamState>>, 2> arrived_;  // by direction
    Turns turns_;
};

// The datagram with which somebody begins a connection, as the endpoint has read it.
struct Connection::FirstPacket {
    const Burst& datagram;
    const ngtcp2_pkt_hd& header;
    std::optional<ngtcp2_cid> before_retry;  // the id that it was sent to then
};

}  // namespace pelisto::quic
