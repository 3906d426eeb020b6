#pragma once

#include "async/async.h"
#include "base/result.h"
#include "quic/byte_queue.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

namespace pelisto::quic {

class Connection;

// Why a stream gives or takes no more.
struct StreamEnd {
    enum class By : std::uint8_t {
        Reset,       // the end that writes gave it up (RESET_STREAM), with this code
        Stopped,     // the end that reads wants no more (STOP_SENDING), with this code if it is known
        Connection,  // the whole connection has ended
    };
    By by{};
    std::uint64_t code = 0;

    std::string text() const;
    bool operator==(const StreamEnd&) const = default;
};
template <class T>
using StreamResult = Result<T, StreamEnd>;

// What a connection knows of one of its streams.
struct StreamState {
    StreamState(Connection* its_connection, std::int64_t its_id) : connection(its_connection), id(its_id) {}

    Connection* connection;  // null once the stream or the connection has ended
    const std::int64_t id;
    bool arriving = false;  // the peer has opened it, and nobody has taken it yet

    ByteQueue received;
    std::uint64_t read = 0;
    std::uint64_t widened = 0;  // the flow control window, since the reader keeps up
    bool received_all = false;
    std::optional<StreamEnd> reading_ended;
    async::WaitList reading;

    // Sent or not, until it is acknowledged: the library points into it.
    ByteQueue written;
    std::uint64_t sent = 0;
    std::uint64_t acknowledged = 0;
    int priority = 0;
    bool finished = false;
    bool finish_sent = false;
    bool finish_alone = false;  // its FIN went without bytes, and is acknowledged apart from them
    bool finish_acknowledged = false;
    bool delivered = false;
    bool blocked = false;  // by flow control: the peer has not read enough
    std::optional<StreamEnd> writing_ended;
    async::WaitList writing;

    // What is written waits for no more than this before it in its own stream.
    static constexpr std::uint64_t kMostUnsent = 128 << 10;

    std::uint64_t unsent() const { return written.end() - sent; }
    bool has_something_to_send() const {
        return !writing_ended && !blocked && (unsent() > 0 || (finished && !finish_sent));
    }
    void end_reading(const StreamEnd& end);
    void end_writing(const StreamEnd& end);
};

// A row of bytes in one direction or both. Copies are the same stream, so that one task may read and another
// one write. Letting go of it ends nothing: the connection still delivers what was written. Whoever has
// enough says so with reset and stop.
class Stream {
public:
    explicit Stream(std::shared_ptr<StreamState> state) : state_(std::move(state)) {}

    // Gives how much was read, 0 at the end.
    auto read_some(std::span<std::uint8_t> to) {
        return async::Until(
            state_->reading,
            [state = state_] {
                return state->read < state->received.end() || state->received_all || state->reading_ended;
            },
            [state = state_, to] { return take_received(*state, to); });
    }

    // Gives how much was taken. Waits while too much is unsent, so that others find a short queue.
    auto write_some(ByteView from) {
        return async::Until(
            state_->writing, [state = state_] { return state->writing_ended || has_room(*state); },
            [state = state_, from] { return put(*state, from); });
    }

    // Nothing more will be written. False if the stream takes nothing any more.
    bool finish();

    // Ready once all of it has reached the other end, which knows that it is all.
    auto delivered() {
        return async::Until(
            state_->writing, [state = state_] { return state->delivered || state->writing_ended; },
            [state = state_]() -> StreamResult<void> {
                if (state->delivered) return {};
                return std::unexpected(*state->writing_ended);
            });
    }

    void reset(std::uint64_t code);  // drops what was not delivered
    void stop(std::uint64_t code);   // nothing more will be read

    // Streams of a higher priority are sent first, equal ones in turn.
    void set_priority(int priority);

private:
    static StreamResult<std::size_t> take_received(StreamState& state, std::span<std::uint8_t> to);
    static bool has_room(const StreamState& state);
    static StreamResult<std::size_t> put(StreamState& state, ByteView from);

    std::shared_ptr<StreamState> state_;
};

// All of the bytes.
async::Task<StreamResult<void>> write_all(Stream stream, Bytes bytes);

// As many as fit, or fewer at the end of the stream.
async::Task<StreamResult<std::size_t>> read_all(Stream stream, std::span<std::uint8_t> to);

}  // namespace pelisto::quic
