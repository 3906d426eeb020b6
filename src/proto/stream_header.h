#pragma once

#include "proto/frame.h"
#include "proto/read_frame.h"

#include <pelisto/v1/folder.pb.h>

// The header in front of each frame on the stream of an open file; the schema tells what its kinds mean and
// how much of the file follows.
namespace pelisto::proto {

inline constexpr FrameForm kStreamHeaders{.prefix_bits = 32, .largest = 4096};
inline constexpr std::uint32_t kLargestPayload = 1 << 20;

// With its length in front. Both functions refuse a kind that doesn't exist and a payload that it doesn't
// allow.
Result<Bytes, FrameError> encode_stream_header(const v1::FolderFrameHeader& header);
Result<v1::FolderFrameHeader, FrameError> decode_stream_header(ByteView bytes);

template <class Stream>
async::Task<Result<v1::FolderFrameHeader, FrameError>> read_stream_header(Stream& stream) {
    return read_frame(stream, kStreamHeaders, decode_stream_header);
}

}  // namespace pelisto::proto
