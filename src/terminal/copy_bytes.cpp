#include "terminal/copy_bytes.h"

namespace pelisto::terminal {

IoResult io_result(std::ptrdiff_t done) {
    if (done >= 0) return static_cast<std::size_t>(done);
    return std::unexpected(std::error_code(static_cast<int>(-done), std::generic_category()));
}

IoResult io_result(const quic::StreamResult<std::size_t>& done) {
    if (done) return *done;
    const bool link_ended = done.error().by == quic::StreamEnd::By::Connection;
    return std::unexpected(
        std::make_error_code(link_ended ? std::errc::not_connected : std::errc::connection_reset));
}

}  // namespace pelisto::terminal
