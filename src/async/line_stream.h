#pragma once

#include "async/stream.h"
#include "async/task.h"
#include "base/result.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace pelisto::async {

// The longest line, with its line feed, unless a reader says otherwise.
inline constexpr std::size_t kLineLimit = 1 << 20;

enum class LineError : std::uint8_t {
    Incomplete,  // the other end stopped before the line feed
    TooLong
};

// A connection that carries lines. Its operations are awaited at once, and one of each kind at a time.
class LineStream {
public:
    explicit LineStream(Stream stream) : stream_(std::move(stream)) {}

    // Without its line feed, which counts for the limit. What there is of an incomplete line is left.
    Task<Result<std::string, LineError>> read_line(std::size_t limit = kLineLimit);

    // Whether the other end took all of it.
    Task<bool> write(std::string_view text);

    // Reads and drops whatever comes: the rest of a line that is too long, until its line feed...
    Task<> skip_line();
    // ...or everything, until the other end has nothing more to say.
    Task<> ended();

    // As Stream has them: for bytes between lines, and for whoever works for the other end.
    Task<std::ptrdiff_t> read_some(std::span<std::uint8_t> to);
    Stream::Ready left() { return stream_.left(); }

    // For those who go on with bytes: those that came after the last line, and the connection itself.
    std::string take_received() { return std::move(received_); }
    Stream take_stream() { return std::move(stream_); }

private:
    Task<bool> receive();

    Stream stream_;
    std::string received_;  // and not read yet
};

}  // namespace pelisto::async
