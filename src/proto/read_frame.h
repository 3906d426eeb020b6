#pragma once

#include "async/task.h"
#include "proto/envelope.h"
#include "proto/frame.h"

#include <cstddef>
#include <type_traits>

namespace pelisto::proto {

// Reads one frame and not a byte more, and gives what `decode` makes of it. The stream is anything that reads
// as async::Stream does, and outlives the task. After a failure nobody knows where in the stream one is.
template <class Stream, class Decode>
async::Task<std::invoke_result_t<Decode, ByteView>> read_frame(Stream& stream, FrameForm form,
                                                               Decode decode) {
    FrameReader frame(form);
    while (!frame.is_whole()) {
        const std::ptrdiff_t count = co_await stream.read_some(frame.wanted());
        auto taken = count > 0 ? frame.filled(static_cast<std::size_t>(count)) : cut_off(count);
        if (!taken) co_return failure(taken);
    }
    co_return decode(frame.bytes());
}

template <class Stream>
async::Task<Result<Envelope, FrameError>> read_control(Stream& stream) {
    return read_frame(stream, kControlFrames, decode_control);
}

}  // namespace pelisto::proto
