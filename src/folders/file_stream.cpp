/*
 * Reads and writes an open remote file by one exchange at a time over its stream: a header and
 * perhaps a payload go out, then a header and its payload come back. The reply has to fit the
 * request before its payload is read. The stream is put back for the next call only after a
 * success, so the first failure ends the use of the file, and later calls get Offline.
 */
#include "folders/file_stream.h"

#include "async/select.h"
#include "engine/files_error.h"
#include "proto/stream_header.h"

#include <cerrno>
#include <chrono>
#include <utility>

namespace pelisto::folders {
namespace {

using namespace std::chrono_literals;
using async::Task;
using Header = v1::FolderFrameHeader;

// Counted anew for each piece that passes, not for a whole transfer.
constexpr Duration kLongestSilence = 30s;

// This and receive() go on for as long as something passes: a piece may take its time on a slow line.
Task<FolderResult<void>> send(quic::Stream& stream, ByteView bytes) {
    while (!bytes.empty()) {
        const auto count = co_await async::with_timeout(kLongestSilence, stream.write_some(bytes));
        // The outer result is empty when time ran out, the inner one when the stream failed.
        if (!count) co_return std::unexpected(v1::Timeout);
        if (!*count) co_return std::unexpected(v1::Offline);
        bytes = bytes.subspan(**count);
    }
    co_return FolderResult<void>();
}

Task<FolderResult<Bytes>> receive(quic::Stream& stream, std::size_t size) {
    Bytes bytes(size);
    for (std::size_t filled = 0; filled < size;) {
        const auto count =
            co_await async::with_timeout(kLongestSilence, stream.read_some(std::span(bytes).subspan(filled)));
        if (!count) co_return std::unexpected(v1::Timeout);
        // No bytes means that the stream ended before the promised size was there. A size of 0
        // never gets here and gives empty contents.
        if (!*count || **count == 0) co_return std::unexpected(v1::Offline);
        filled += **count;
    }
    co_return bytes;
}

// Ties a reply to its request by number and place, so that bytes for another place aren't taken
// for these. ReadData may bring less than was asked for, but not more. EndOfFile tells where the
// file ends: for a read at 100, an end at 80 or 100 fits, one at 120 doesn't, as there would be
// bytes to read.
bool is_answer(const Header& reply, const Header& request) {
    const bool reads = request.kind() == Header::Read;
    const bool is_there = reply.offset() == request.offset();
    if (reply.seq() != request.seq()) return false;
    switch (reply.kind()) {
        case Header::ReadData: return reads && is_there && reply.payload_bytes() <= request.payload_bytes();
        case Header::EndOfFile: return reads && reply.offset() <= request.offset();
        case Header::WriteDone: return !reads && is_there;
        case Header::Failed: return is_there;
        default: return false;
    }
}

v1::FolderError why(const Header& failure) {
    const auto checked = engine::files::checked(failure.error());
    // A failure whose error passes the check names no reason, which is itself a breach of the
    // protocol.
    return checked ? v1::ProtocolError : checked.error();
}

}  // namespace

Task<std::ptrdiff_t> FrameBytes::read_some(std::span<std::uint8_t> to) {
    const auto count = co_await stream.read_some(to);
    // The header's reader expects a signed count, with failures as negative error numbers.
    co_return count ? static_cast<std::ptrdiff_t>(*count) : -ECONNRESET;
}

Task<FolderResult<Bytes>> FileStream::converse(quic::Stream& stream, Header request, ByteView payload) {
    const auto encoded = proto::encode_stream_header(request);
    if (!encoded) co_return std::unexpected(v1::ProtocolError);
    for (const ByteView part : {ByteView(*encoded), payload}) {
        const auto sent = co_await send(stream, part);
        if (!sent) co_return std::unexpected(sent.error());
    }

    FrameBytes bytes{stream};
    const auto header = co_await async::with_timeout(kLongestSilence, proto::read_stream_header(bytes));
    if (!header) co_return std::unexpected(v1::Timeout);
    if (!*header || !is_answer(**header, request)) co_return std::unexpected(v1::ProtocolError);
    if ((*header)->kind() == Header::Failed) co_return std::unexpected(why(**header));
    co_return co_await receive(stream, (*header)->payload_bytes());
}

// A stream whose exchange failed, or was given up half-way, is of no use any more.
Task<FolderResult<Bytes>> FileStream::exchange(Header request, ByteView payload) {
    // Taken out before the first wait: if the task is dropped midway, the stream goes with it, and
    // no later call finds half a reply in it. A second call during an exchange finds none either
    // and gets Offline, so calls have to follow one another.
    auto stream = std::exchange(stream_, std::nullopt);
    if (!stream) co_return std::unexpected(v1::Offline);
    auto reply = co_await converse(stream->bytes(), std::move(request), payload);
    if (reply) stream_ = std::move(stream);
    co_return reply;
}

Task<FolderResult<Bytes>> FileStream::read(std::uint64_t offset, std::size_t most) {
    Header request;
    request.set_kind(Header::Read);
    request.set_offset(offset);
    // The header has 32 bits for the size, so the caller has to keep below 4 GiB; write() has the
    // same limit.
    request.set_payload_bytes(static_cast<std::uint32_t>(most));
    return exchange(std::move(request), {});
}

Task<FolderResult<void>> FileStream::write(std::uint64_t offset, ByteView bytes) {
    Header request;
    request.set_kind(Header::Write);
    request.set_offset(offset);
    request.set_payload_bytes(static_cast<std::uint32_t>(bytes.size()));
    // Writes count from 1, while reads leave the number unset, at 0. The bytes are only a view,
    // which the caller has to keep until the write is done.
    request.set_seq(++last_write_);
    const auto reply = co_await exchange(std::move(request), bytes);
    if (!reply) co_return std::unexpected(reply.error());
    co_return FolderResult<void>();
}

}  // namespace pelisto::folders
