#pragma once

#include "base/bytes.h"
#include "base/result.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <system_error>

namespace pelisto::proto {

// Why a frame could not be written or read.
struct FrameError {
    enum class Kind : std::uint8_t {
        Prefix,   // the length in front of the frame has too many bits
        Size,     // `value` bytes, where 1 to `limit` are allowed
        Message,  // the bytes are no message, or not one that may stand there
        Type,     // `value` is no kind of frame
        Payload,  // `value` bytes are to follow, which the kind of frame doesn't allow
        Stream,   // ended before the frame was whole, or failed: then there is a `cause`
    };

    Kind kind;
    std::string_view text;
    std::uint64_t value = 0;
    std::uint64_t limit = 0;
    std::error_code cause;

    bool operator==(const FrameError&) const = default;
};

// How a stream is cut into frames: in front of each stands its length, as a varint.
struct FrameForm {
    int prefix_bits;
    std::uint32_t largest;
};

// Puts one frame together from what a stream gives; read_frame.h does the reading.
class FrameReader {
public:
    explicit FrameReader(FrameForm form) : form_(form) {}

    bool is_whole() const { return !bytes_.empty() && filled_ == bytes_.size(); }

    // Where the next bytes of the stream belong; never empty before the frame is whole.
    std::span<std::uint8_t> wanted();

    // So many of them are there now. Fails as soon as the frame can't be right.
    Result<void, FrameError> filled(std::size_t count);

    // The frame without its length, once it is whole.
    ByteView bytes() const { return bytes_; }

private:
    Result<void, FrameError> add_to_size();

    FrameForm form_;
    std::uint8_t prefix_byte_ = 0;
    int prefix_bits_read_ = 0;
    std::uint64_t size_ = 0;
    Bytes bytes_;  // has its size as soon as the length is known
    std::size_t filled_ = 0;
};

// Why a frame was not read to its end: the stream has ended (0) or failed (-errno).
std::unexpected<FrameError> cut_off(std::ptrdiff_t result);

}  // namespace pelisto::proto
