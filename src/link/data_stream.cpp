/*
 * Opens and accepts the named streams that run beside a link's messages. The opener sends a
 * header, made of four fixed bytes, a two-byte length and the name, and the accepting side reads
 * it before the stream is handed on. The name decides the feature, which in turn settles direction
 * and priority on both sides. A DataStream keeps its state in parts_, which is null after a move;
 * from then on it may only be destroyed or assigned to.
 */
#include "link/data_stream.h"

#include "async/select.h"
#include "base/text.h"

#include <algorithm>
#include <array>

namespace pelisto::link {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view kMagic = "PLF1";
constexpr std::size_t kLongestName = 128;
constexpr Duration kHeaderLimit = 30s;
constexpr std::uint64_t kDropped = 1;  // what the peer is told of a stream that nobody wants any more

std::unexpected<LinkError> protocol(std::string text) {
    return std::unexpected(LinkError(LinkError::Protocol, std::move(text)));
}

async::Task<LinkResult<std::string>> read_exactly(quic::Stream stream, std::size_t size) {
    Bytes bytes(size);
    const auto read = co_await quic::read_all(stream, bytes);
    if (!read) co_return std::unexpected(transport_error(read.error()));
    if (*read < size)
        co_return std::unexpected(LinkError(LinkError::Transport, "the stream ended inside its header"));
    co_return std::string(text_of(bytes));
}

async::Task<LinkResult<std::string>> read_name(quic::Stream stream) {
    const auto magic = co_await read_exactly(stream, kMagic.size());
    if (!magic) co_return std::unexpected(magic.error());
    if (*magic != kMagic) co_return protocol("Invalid stream header");
    const auto length = co_await read_exactly(stream, 2);
    if (!length) co_return std::unexpected(length.error());
    const ByteView digits = bytes_of(*length);
    // High byte first: 0 and 12 give 12, 1 and 0 give 256. The range is checked before the name is
    // read, so a peer can't make this side reserve up to 65535 bytes for it.
    const std::size_t size = static_cast<std::size_t>(digits[0]) << 8 | digits[1];
    if (size == 0 || size > kLongestName) co_return protocol("Invalid transfer id length");
    auto name = co_await read_exactly(stream, size);
    if (!name) co_return name;
    // Checked first so that bad bytes count as a Protocol error; validate_stream_name would call
    // them InvalidInput.
    if (!is_utf8(*name)) co_return protocol("Invalid transfer id encoding");
    const auto valid = validate_stream_name(*name);
    if (!valid) co_return std::unexpected(valid.error());
    co_return name;
}

}  // namespace

LinkError transport_error(const quic::StreamEnd& end) {
    return {LinkError::Transport, end.text()};
}

LinkResult<void> validate_stream_name(std::string_view name) {
    const bool valid = !name.empty() && name.size() <= kLongestName && std::ranges::all_of(name, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
               c == '_';
    });
    if (!valid) return std::unexpected(LinkError(LinkError::InvalidInput, "Invalid transfer id"));
    return {};
}

// The reading half is stopped even after finish(), which concerns only the writing half. A
// finished writing half isn't reset, as that could discard bytes still on their way.
DataStream::~DataStream() {
    if (!parts_) return;
    if (parts_->can_read) parts_->stream.stop(kDropped);
    if (parts_->can_write && !parts_->finished) parts_->stream.reset(kDropped);
}

async::Task<LinkResult<DataStream>> DataStream::open(std::shared_ptr<quic::Connection> connection,
                                                     std::string name) {
    const auto valid = validate_stream_name(name);
    if (!valid) co_return std::unexpected(valid.error());
    const auto feature = feature_of_stream(name);
    if (!feature) co_return std::unexpected(LinkError(LinkError::InvalidInput, "Unknown stream feature"));

    const bool two_way = has_two_way_streams(*feature);
    auto stream = co_await connection->open(two_way ? quic::Direction::Both : quic::Direction::One);
    if (!stream) co_return std::unexpected(transport_error(stream.error()));
    stream->set_priority(send_priority(*feature));

    Bytes header(kMagic.begin(), kMagic.end());
    // A valid name has at most 128 bytes, so the high byte of its length is 0 and the low byte
    // holds it all. A name of 6 bytes makes a header of 4 + 2 + 6 = 12.
    header.push_back(0);
    header.push_back(static_cast<std::uint8_t>(name.size()));
    header.insert(header.end(), name.begin(), name.end());
    // Built before the write, so that the destructor resets the stream if the header fails or is
    // abandoned. The name may be moved only here, after the header has copied it.
    DataStream result({.name = std::move(name), .stream = *stream, .can_read = two_way, .can_write = true});
    const auto written = co_await quic::write_all(*stream, std::move(header));
    if (!written) co_return std::unexpected(transport_error(written.error()));
    co_return result;
}

async::Task<std::optional<DataStream>> DataStream::accept(quic::Stream stream, quic::Direction direction) {
    const bool two_way = direction == quic::Direction::Both;
    DataStream result({.name = {}, .stream = stream, .can_read = true, .can_write = two_way});
    // The limit covers the whole header, not each read. The outer result is empty on a timeout,
    // the inner one holds a read error; both end as nullopt, and the destructor of result stops
    // the stream.
    auto name = co_await async::with_timeout(kHeaderLimit, read_name(stream));
    if (!name || !*name) co_return std::nullopt;
    const auto feature = feature_of_stream(**name);
    if (!feature || has_two_way_streams(*feature) != two_way) co_return std::nullopt;
    result.parts_->name = *std::move(*name);
    stream.set_priority(send_priority(*feature));
    co_return result;
}

LinkResult<void> DataStream::finish() {
    if (parts_->finished) return {};
    if (!parts_->can_write) return std::unexpected(LinkError(LinkError::Closed));
    if (!parts_->stream.finish()) return std::unexpected(LinkError(LinkError::Transport, "closed stream"));
    parts_->finished = true;
    return {};
}

// May follow finish(), which does nothing the second time. Success clears can_write, so another
// call here gets past finish() but returns Closed and doesn't wait again.
async::Task<LinkResult<void>> DataStream::finish_and_wait() {
    const auto finished = finish();
    if (!finished) co_return finished;
    if (!parts_->can_write) co_return std::unexpected(LinkError(LinkError::Closed));
    const auto delivered = co_await parts_->stream.delivered();
    if (delivered) {
        parts_->can_write = false;
        co_return LinkResult<void>();
    }
    if (delivered.error().by == quic::StreamEnd::By::Stopped)
        co_return std::unexpected(LinkError(LinkError::Closed));
    co_return std::unexpected(transport_error(delivered.error()));
}

}  // namespace pelisto::link
