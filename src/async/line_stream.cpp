/*
 * Turns a byte stream into lines by way of one buffer, received_. receive() appends what arrives,
 * and the readers take from the front, so bytes that came along with one line are there for the
 * next call, whether it asks for a line or for bytes.
 */
#include "async/line_stream.h"

#include <algorithm>

namespace pelisto::async {
namespace {

constexpr std::size_t kChunk = 65'536;

}  // namespace

// False at the end. That a connection broke tells no more than that it ended.
Task<bool> LineStream::receive() {
    Bytes chunk(kChunk);
    const std::ptrdiff_t count = co_await stream_.read_some(chunk);
    if (count <= 0) co_return false;
    received_ += text_of(ByteView(chunk).first(static_cast<std::size_t>(count)));
    co_return true;
}

Task<Result<std::string, LineError>> LineStream::read_line(std::size_t limit) {
    std::size_t searched = 0;
    for (;;) {
        const std::size_t end = received_.find('\n', searched);
        // The line feed counts: with a limit of 4, "abc\n" passes, while "abcd" fails before its
        // end is seen. The text stays in received_.
        if (std::min(end, received_.size()) >= limit) co_return std::unexpected(LineError::TooLong);
        if (end != std::string::npos) {
            std::string line = received_.substr(0, end);
            received_.erase(0, end + 1);
            co_return line;
        }
        // What has been searched holds no line feed, so the next search starts at the new bytes.
        searched = received_.size();
        const bool more = co_await receive();
        if (!more) co_return std::unexpected(LineError::Incomplete);
    }
}

// The stream may take only a part at a time. The text is a view, so its owner must keep it until
// this has ended.
Task<bool> LineStream::write(std::string_view text) {
    while (!text.empty()) {
        const std::ptrdiff_t count = co_await stream_.write_some(bytes_of(text));
        if (count < 0) co_return false;
        text.remove_prefix(static_cast<std::size_t>(count));
    }
    co_return true;
}

Task<std::ptrdiff_t> LineStream::read_some(std::span<std::uint8_t> to) {
    // Buffered bytes came first and have to go out first. If 10 are there and 4 fit, 6 stay for
    // the next call.
    if (received_.empty()) co_return co_await stream_.read_some(to);
    const std::size_t count = received_.copy(reinterpret_cast<char*>(to.data()), to.size());
    received_.erase(0, count);
    co_return static_cast<std::ptrdiff_t>(count);
}

Task<> LineStream::skip_line() {
    while (!received_.contains('\n')) {
        received_.clear();
        const bool more = co_await receive();
        if (!more) co_return;
    }
}

Task<> LineStream::ended() {
    bool more = true;
    while (more) {
        received_.clear();
        more = co_await receive();
    }
}

}  // namespace pelisto::async
