#pragma once

#include "base/bytes.h"

#include <deque>

namespace pelisto::quic {

// Bytes of a stream between its user and the transport, known by their offset in it. They stand in pieces
// that never move, so that others may point at them until they are dropped.
class ByteQueue {
public:
    ByteQueue() = default;
    ByteQueue(const ByteQueue&) = delete;
    ByteQueue& operator=(const ByteQueue&) = delete;
    ~ByteQueue() { clear(); }

    std::uint64_t end() const { return end_; }
    void append(ByteView bytes);

    // What stands together from there on; empty at the end.
    ByteView at(std::uint64_t offset) const;

    // Frees what lies before, in whole pieces.
    void drop_until(std::uint64_t offset);
    void clear();

private:
    // All pieces but the last one are full.
    std::deque<Bytes> pieces_;
    std::uint64_t start_ = 0;
    std::uint64_t end_ = 0;
};

}  // namespace pelisto::quic
