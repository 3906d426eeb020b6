#pragma once

#include "async/stream.h"
#include "async/task.h"
#include "base/bytes.h"
#include "base/result.h"
#include "quic/stream.h"

#include <array>
#include <cstddef>
#include <string>
#include <system_error>

namespace pelisto::terminal {

using IoResult = Result<std::size_t, std::error_code>;

// What a read or a write came to, whichever kind of stream it was on.
IoResult io_result(std::ptrdiff_t done);
IoResult io_result(const quic::StreamResult<std::size_t>& done);

// Copies from one stream to another until there is no more, beginning with what was received already. The
// other stream is left open. Both have to outlive the task.
template <class From, class To>
async::Task<std::error_code> copy_bytes(std::string received, From& from, To& to) {
    std::array<std::uint8_t, 8192> buffer;
    ByteView left = bytes_of(received);
    for (;;) {
        while (!left.empty()) {
            const IoResult written = io_result(co_await to.write_some(left));
            if (!written) co_return written.error();
            if (*written == 0) co_return std::make_error_code(std::errc::io_error);
            left = left.subspan(*written);
        }
        const IoResult read = io_result(co_await from.read_some(buffer));
        if (!read) co_return read.error();
        if (*read == 0) co_return std::error_code();
        left = ByteView(buffer).first(*read);
    }
}

}  // namespace pelisto::terminal
