/*
 * Puts a frame together in two phases: the length byte by byte, so that nothing behind it is taken
 * too early, then the content in pieces of any size. Whether bytes_ is empty tells the phase.
 */
#include "proto/frame.h"

namespace pelisto::proto {

std::span<std::uint8_t> FrameReader::wanted() {
    if (bytes_.empty()) return {&prefix_byte_, 1};
    return std::span(bytes_).subspan(filled_);
}

Result<void, FrameError> FrameReader::filled(std::size_t count) {
    if (count == 0) return {};
    if (bytes_.empty()) return add_to_size();
    filled_ += count;
    return {};
}

Result<void, FrameError> FrameReader::add_to_size() {
    const int bits_left = form_.prefix_bits - prefix_bits_read_;
    // With 64 bits, nine bytes give 63, so the tenth may only be 0 or 1. That rules out a
    // continuation bit too, which keeps the shift below in range.
    if (bits_left < 8 && prefix_byte_ >> bits_left != 0) {
        return std::unexpected(FrameError{.kind = FrameError::Kind::Prefix, .text = "Invalid length varint"});
    }
    size_ |= std::uint64_t{prefix_byte_ & 0x7FU} << prefix_bits_read_;
    prefix_bits_read_ += 7;
    if (prefix_byte_ >= 0x80) return {};
    // A length of 0 would leave bytes_ empty, and the reader would go on as if still in the
    // prefix. The upper limit has to be checked before the memory is taken.
    if (size_ == 0 || size_ > form_.largest) {
        return std::unexpected(FrameError{.kind = FrameError::Kind::Size,
                                          .text = "Invalid envelope length",
                                          .value = size_,
                                          .limit = form_.largest});
    }
    bytes_.resize(size_);
    return {};
}

std::unexpected<FrameError> cut_off(std::ptrdiff_t result) {
    return std::unexpected(FrameError{
        .kind = FrameError::Kind::Stream,
        .text = result == 0 ? "The stream ended inside a frame" : "The stream failed",
        .cause = std::error_code(static_cast<int>(-result), std::system_category()),
    });
}

}  // namespace pelisto::proto
