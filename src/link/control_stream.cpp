/*
 * Carries a link's control messages over one stream, each in an envelope whose sequence number
 * counts up from one in either direction. The reader checks the numbers and remembers how its
 * stream ended, so that a bare read error can be turned back into its cause. The writer encodes a
 * whole envelope before a byte leaves, and a goodbye also finishes the stream. Writes mustn't
 * overlap, since both would take the same number.
 */
#include "link/control_stream.h"

#include "async/loop.h"
#include "async/select.h"
#include "link/data_stream.h"
#include "proto/read_frame.h"

#include <cerrno>
#include <limits>

#include <pelisto/v1/session.pb.h>

namespace pelisto::link {
namespace {

using namespace std::chrono_literals;

constexpr Duration kGoodbyeLimit = 1s;

// Gives the connection up if a message was begun and not ended.
class IncompleteWrite {
public:
    explicit IncompleteWrite(quic::Connection& connection) : connection_(connection) {}
    IncompleteWrite(const IncompleteWrite&) = delete;
    IncompleteWrite& operator=(const IncompleteWrite&) = delete;
    ~IncompleteWrite() {
        if (begun_) connection_.close(1, "incomplete control write");
    }
    void begin() { begun_ = true; }
    void end() { begun_ = false; }

private:
    quic::Connection& connection_;
    bool begun_ = false;
};

}  // namespace

// The frame reader gets only byte counts and negative errno values, so the real cause is kept in
// end_ for error_of.
async::Task<std::ptrdiff_t> ControlReader::read_some(std::span<std::uint8_t> to) {
    const auto count = co_await stream_.read_some(to);
    if (count) co_return static_cast<std::ptrdiff_t>(*count);
    end_ = count.error();
    co_return -ECONNRESET;
}

LinkError ControlReader::error_of(const proto::FrameError& error) const {
    if (error.kind != proto::FrameError::Kind::Stream) return {LinkError::Protocol, std::string(error.text)};
    return {LinkError::Io, end_ ? end_->text() : std::string(error.text)};
}

async::Task<LinkResult<proto::Envelope>> ControlReader::next() {
    auto envelope = co_await proto::read_control(*this);
    if (!envelope) co_return std::unexpected(error_of(envelope.error()));
    // A repeated or skipped number fails: after 4 only 5 passes. The check for zero matters when
    // last_ is the largest 64-bit value, as last_ + 1 then wraps to 0 and would match a message
    // numbered 0.
    if (envelope->seq != last_ + 1 || envelope->seq == 0) {
        co_return std::unexpected(LinkError(
            LinkError::Protocol, last_ == 0 ? "First sequence must be one" : "Invalid control sequence"));
    }
    last_ = envelope->seq;
    co_return *std::move(envelope);
}

async::Task<LinkResult<void>> ControlWriter::write(proto::Body body) {
    if (last_ == std::numeric_limits<std::uint64_t>::max())
        co_return std::unexpected(LinkError(LinkError::Protocol, "Control sequence exhausted"));
    const std::int64_t sent_at = async::utc_now().unix_milliseconds();
    // A negative time would become a huge one in the unsigned cast below.
    if (sent_at < 0)
        co_return std::unexpected(LinkError(LinkError::Transport, "the clock stands before the year 1970"));
    const auto frame = proto::encode_envelope(
        {.seq = last_ + 1, .sent_at_ms = static_cast<std::uint64_t>(sent_at), .body = std::move(body)});
    if (!frame)
        co_return std::unexpected(LinkError(LinkError::InvalidInput, "Control envelope exceeds size limit"));

    IncompleteWrite incomplete(*connection_);
    // One call may take only a part: if 60 of 100 bytes are taken, the next round offers the other
    // 40. Leaving between rounds closes the connection through the guard.
    for (ByteView rest = *frame; !rest.empty();) {
        const auto taken = co_await stream_.write_some(rest);
        incomplete.begin();
        if (!taken) co_return std::unexpected(transport_error(taken.error()));
        rest = rest.subspan(*taken);
    }
    incomplete.end();
    // A message that was refused above, for its size say, uses up no number, so the next one still
    // fits the peer's count.
    ++last_;
    co_return LinkResult<void>();
}

async::Task<> ControlWriter::say_goodbye(GoodbyeReason reason) {
    v1::Goodbye goodbye;
    goodbye.set_reason(static_cast<v1::Goodbye::Reason>(reason));
    const auto written = co_await write(std::move(goodbye));
    if (!written || !stream_.finish()) co_return;
    co_await stream_.delivered();
}

async::Task<> ControlWriter::goodbye(GoodbyeReason reason) {
    co_await async::with_timeout(kGoodbyeLimit, say_goodbye(reason));
}

}  // namespace pelisto::link
