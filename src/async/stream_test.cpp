/*
 * Runs streams over local socket pairs inside a loop: a large transfer up to the end of the
 * stream, a socket filled until it takes no more, and a reader dropped at its waits. Short time
 * limits stand for "not ready", so an empty result from with_timeout is the expected answer there.
 */
#include "async/stream.h"

#include "async/async.h"
#include "async/testing.h"

#include <cerrno>

#include <gtest/gtest.h>
#include <sys/socket.h>

namespace pelisto::async {
namespace {

using namespace std::chrono_literals;

std::pair<Stream, Stream> connected() {
    int ends[2];
    EXPECT_EQ(::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    return {Stream(ends[0]), Stream(ends[1])};
}

// One write may take only a part, so this goes on from `written`. After a failure it gives what
// went out before.
Task<std::size_t> write_all(Stream& stream, std::size_t size) {
    const Bytes bytes(size, 0x5A);
    std::size_t written = 0;
    while (written < size) {
        const std::ptrdiff_t count = co_await stream.write_some(ByteView(bytes).subspan(written));
        if (count < 0) break;
        written += static_cast<std::size_t>(count);
    }
    co_return written;
}

Task<std::size_t> read_all(Stream& stream) {
    Bytes piece(10'000);
    std::size_t size = 0;
    for (;;) {
        const std::ptrdiff_t count = co_await stream.read_some(piece);
        if (count <= 0) co_return size;
        size += static_cast<std::size_t>(count);
    }
}

// Owns its stream, so the end is closed when this coroutine's frame is destroyed. read_all() on
// the other side returns only after that.
Task<std::size_t> write_and_close(Stream stream) {
    co_return co_await write_all(stream, 3'000'000);
}

Task<> transfer() {
    auto [one, other] = connected();
    std::uint8_t byte = 0;
    // Nobody writes, and what arrives later belongs to whoever reads then.
    const auto early = co_await with_timeout(1ms, one.read_some({&byte, 1}));
    EXPECT_FALSE(early);
    // The dropped read has left its reactor wait outstanding, and this one shares it, since both
    // use the reading direction.
    const auto silent = co_await with_timeout(1ms, one.readable());
    EXPECT_FALSE(silent);
    const auto [sent, received] = co_await join(write_and_close(std::move(other)), read_all(one));
    EXPECT_EQ(sent, 3'000'000);
    EXPECT_EQ(received, 3'000'000);
    // The other end is closed by now. Without MSG_NOSIGNAL this write would raise SIGPIPE instead
    // of giving an error.
    const std::ptrdiff_t failed = co_await one.write_some({&byte, 1});
    EXPECT_EQ(failed, -EPIPE);
}

TEST(Stream, CarriesBytesBothWaysUntilTheEnd) {
    for (const Loop::Time time : {Loop::Time::Virtual, Loop::Time::Real}) {
        Loop loop(time);
        loop.run(transfer());
    }
}

Task<> leave_bytes_behind(std::shared_ptr<std::size_t> taken) {
    *taken = 0;
    auto [one, other] = connected();
    // Declared after `other`, so the writer dies before the stream it refers to.
    TaskSet<std::size_t> writer;
    writer.spawn(write_all(other, 4));
    co_await one.readable();
    std::uint8_t byte = 0;
    for (int i = 0; i < 4; ++i) {
        co_await one.read_some({&byte, 1});
        ++*taken;
        co_await yield();
    }
}

Task<> fill_and_empty() {
    auto [one, other] = connected();
    co_await one.writable();
    std::vector<std::uint8_t> bytes(100'000);
    for (bool full = false; !full;) {
        const auto written = co_await with_timeout(1ms, one.write_some(bytes));
        // Partial writes count as progress; only a write that gets nowhere for 1ms means full.
        full = !written;
    }
    const auto early = co_await with_timeout(1ms, one.writable());
    EXPECT_FALSE(early);
    for (bool empty = false; !empty;) {
        const auto read = co_await with_timeout(1ms, other.read_some(bytes));
        empty = !read;
    }
    co_await one.writable();
}

TEST(Stream, TellsWhenThereIsRoom) {
    Loop loop(Loop::Time::Virtual);
    loop.run(fill_and_empty());
}

TEST(Stream, CanBeDroppedAtAnyMoment) {
    const auto taken = std::make_shared<std::size_t>(0);
    testing::abandon_everywhere([&] { return leave_bytes_behind(taken); }, [] {});
    // Each run starts the count at 0, so 4 means that the last one read every byte.
    EXPECT_EQ(*taken, 4);
}

}  // namespace
}  // namespace pelisto::async
