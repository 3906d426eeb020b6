#pragma once

#include <cstddef>

#include <ngtcp2/ngtcp2.h>

namespace pelisto::quic {

// Where the transport's library keeps what belongs to one connection, and how much that is. No window bounds
// it: 56 KB of single bytes with gaps between them take 1 MB.
class Memory {
public:
    Memory();
    Memory(const Memory&) = delete;
    Memory& operator=(const Memory&) = delete;

    const ngtcp2_mem* functions() const { return &functions_; }
    std::size_t used() const { return used_; }

private:
    const ngtcp2_mem functions_;
    std::size_t used_ = 0;
};

}  // namespace pelisto::quic
