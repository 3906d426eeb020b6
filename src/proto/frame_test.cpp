/*
 * Feeds FrameReader by hand, then reads frames through a socket pair. feed stops at a failure, at
 * a whole frame or at the end of its input, so its count shows whether a byte too many was taken.
 * In the last test one coroutine writes single bytes while another reads envelopes and a stream
 * header from the same stream, each read beginning where the one before stopped.
 */
#include "proto/frame.h"

#include "async/async.h"
#include "async/stream.h"
#include "proto/read_frame.h"
#include "proto/stream_header.h"
#include "proto/testing.h"

#include <gtest/gtest.h>
#include <pelisto/v1/session.pb.h>
#include <sys/socket.h>

namespace pelisto::proto {
namespace {

using testing::from_digits;

struct Fed {
    std::size_t taken = 0;
    Result<void, FrameError> result;
};

// One byte after the other, as the slowest stream would give them.
Fed feed(FrameReader& reader, ByteView stream) {
    Fed fed;
    while (fed.result && !reader.is_whole() && fed.taken < stream.size()) {
        reader.wanted().front() = stream[fed.taken++];
        fed.result = reader.filled(1);
    }
    return fed;
}

TEST(FrameReader, TakesOneFrameAndNoMore) {
    FrameReader reader(kControlFrames);
    // 83 00 is a length of 3 spread over two bytes, which is accepted. With three bytes of content
    // that makes 5, and 0d stays behind.
    EXPECT_EQ(feed(reader, from_digits("83000a0b0c0d")).taken, 5U);
    EXPECT_TRUE(reader.is_whole());
    EXPECT_EQ(to_hex(reader.bytes()), "0a0b0c");

    // Content may also come in larger pieces; the span shrinks by what is there.
    FrameReader quick(kControlFrames);
    quick.wanted().front() = 3;
    EXPECT_TRUE(quick.filled(1));
    EXPECT_EQ(quick.wanted().size(), 3U);
    EXPECT_TRUE(quick.filled(2));
    EXPECT_EQ(quick.wanted().size(), 1U);
    EXPECT_FALSE(quick.is_whole());
}

TEST(FrameReader, RefusesABadLengthAtOnce) {
    // The largest length passes and one more fails: 80808008 is 8 << 21, or 16 MiB, and 8020 is 32
    // << 7, or 4096. In a tenth byte 01 still fits and gives 2^63, which is too large, while 02
    // exceeds 64 bits. With 32 bits the fifth byte has room for four, so 0f fits and 10 doesn't.
    const struct {
        FrameForm form;
        std::string_view stream;
        std::optional<FrameError::Kind> error;
        std::size_t taken;
        std::uint64_t size = 0;
    } cases[] = {
        {kControlFrames, "00ff", FrameError::Kind::Size, 1, 0},
        {kControlFrames, "80808008", {}, 4},
        {kControlFrames, "81808008ff", FrameError::Kind::Size, 4, (16 << 20) + 1},
        {kControlFrames, "80808080808080808001ff", FrameError::Kind::Size, 10, std::uint64_t{1} << 63},
        {kControlFrames, "80808080808080808002ff", FrameError::Kind::Prefix, 10},
        {kControlFrames, "80808080808080808080ff", FrameError::Kind::Prefix, 10},
        {kStreamHeaders, "8020", {}, 2},
        {kStreamHeaders, "8120ff", FrameError::Kind::Size, 2, 4097},
        {kStreamHeaders, "808080800fff", FrameError::Kind::Size, 5, 0xF000'0000},
        {kStreamHeaders, "8080808010ff", FrameError::Kind::Prefix, 5},
        {kStreamHeaders, "8080808080ff", FrameError::Kind::Prefix, 5},
    };
    for (const auto& [form, stream, error, taken, size] : cases) {
        SCOPED_TRACE(stream);
        FrameReader reader(form);
        const auto [count, result] = feed(reader, from_digits(stream));
        EXPECT_EQ(count, taken);
        EXPECT_EQ(result.has_value(), !error);
        if (result || !error) continue;
        const bool is_size = error == FrameError::Kind::Size;
        EXPECT_EQ(result.error(),
                  (FrameError{.kind = *error,
                              .text = is_size ? "Invalid envelope length" : "Invalid length varint",
                              .value = size,
                              .limit = is_size ? form.largest : 0}));
    }
}

async::Task<> write_slowly(async::Stream stream, Bytes bytes) {
    // `bytes` is a parameter by value, so it lives in the coroutine for as long as the writes
    // point into it.
    for (const std::uint8_t byte : bytes) {
        co_await async::sleep(std::chrono::milliseconds(1));
        co_await stream.write_some({&byte, 1});
    }
}

async::Task<> read_until_the_end(async::Stream stream) {
    const auto ping = co_await read_control(stream);
    EXPECT_EQ(ping, (Envelope{.seq = 1, .body = v1::Ping()}));

    const auto header = co_await read_stream_header(stream);
    EXPECT_TRUE(header);
    if (header) EXPECT_EQ(header->kind(), v1::FolderFrameHeader::EndOfFile);

    // The frame is the single byte 00. It is read in full before decoding fails, so the next read
    // still begins at a length.
    const auto malformed = co_await read_control(stream);
    EXPECT_EQ(malformed,
              std::unexpected(FrameError{.kind = FrameError::Kind::Message, .text = "Malformed envelope"}));

    // The length says 5 but only 5a follows, so the stream ends inside the frame.
    const auto rest = co_await read_control(stream);
    EXPECT_EQ(rest, cut_off(0));
}

async::Task<> write_and_read() {
    int ends[2];
    EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    co_await async::join(write_slowly(async::Stream(ends[0]), from_digits("0408015a00 020805 0100 055a")),
                         read_until_the_end(async::Stream(ends[1])));
}

TEST(ReadFrame, LeavesWhatFollowsInTheStream) {
    async::Loop(async::Loop::Time::Virtual).run(write_and_read());
}

}  // namespace
}  // namespace pelisto::proto
