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

constexpr Duration kPatience = 30s;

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
    return checked ? v1::ProtocolError : checked.error();
}

}  // namespace

Task<std::ptrdiff_t> FrameBytes::read_some(std::span<std::uint8_t> to) {
    const auto count = co_await stream.read_some(to);
    co_return count ? static_cast<std::ptrdiff_t>(*count) : -ECONNRESET;
}

Task<FolderResult<FileStream::Frame>> FileStream::converse(quic::Stream& stream, Header request,
                                                           ByteView payload) {
    auto frame = proto::encode_stream_header(request);
    if (!frame) co_return std::unexpected(v1::ProtocolError);
    frame->insert(frame->end(), payload.begin(), payload.end());
    const auto written = co_await quic::write_all(stream, *std::move(frame));
    if (!written) co_return std::unexpected(v1::Offline);

    FrameBytes bytes{stream};
    const auto header = co_await proto::read_stream_header(bytes);
    if (!header || !is_answer(*header, request)) co_return std::unexpected(v1::ProtocolError);
    if (header->kind() == Header::Failed) co_return std::unexpected(why(*header));
    Frame reply{*header, Bytes(header->payload_bytes())};
    const auto read = co_await quic::read_all(stream, reply.payload);
    if (!read || *read < reply.payload.size()) co_return std::unexpected(v1::Offline);
    co_return reply;
}

// A stream whose exchange failed, or was given up half-way, is of no use any more.
Task<FolderResult<FileStream::Frame>> FileStream::exchange(Header request, ByteView payload) {
    auto stream = std::exchange(stream_, std::nullopt);
    if (!stream) co_return std::unexpected(v1::Offline);
    auto reply =
        co_await async::with_timeout(kPatience, converse(stream->bytes(), std::move(request), payload));
    if (!reply) co_return std::unexpected(v1::Timeout);
    if (*reply) stream_ = std::move(stream);
    co_return *std::move(reply);
}

Task<FolderResult<Bytes>> FileStream::read(std::uint64_t offset, std::size_t most) {
    Header request;
    request.set_kind(Header::Read);
    request.set_offset(offset);
    request.set_payload_bytes(static_cast<std::uint32_t>(most));
    auto reply = co_await exchange(std::move(request), {});
    if (!reply) co_return failure(reply);
    co_return std::move(reply->payload);
}

Task<FolderResult<void>> FileStream::write(std::uint64_t offset, ByteView bytes) {
    Header request;
    request.set_kind(Header::Write);
    request.set_offset(offset);
    request.set_payload_bytes(static_cast<std::uint32_t>(bytes.size()));
    request.set_seq(++last_write_);
    const auto reply = co_await exchange(std::move(request), bytes);
    if (!reply) co_return std::unexpected(reply.error());
    co_return FolderResult<void>();
}

}  // namespace pelisto::folders
