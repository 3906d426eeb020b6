#pragma once

#include "quic/switchboard.h"

namespace pelisto::quic {

// Packets on their way out, put together so that one call of the system takes many (UDP_SEGMENT, see udp(7)).
class Bundle {
public:
    static constexpr std::size_t kMostPackets = 64;

    // Packets larger than usual are probes of the path's MTU: each goes alone, for it may be lost.
    Bundle(Switchboard& switchboard, std::size_t usual_size)
        : switchboard_(switchboard),
          usual_size_(usual_size) {}

    // Where the next packet has to be written, which add then takes.
    std::uint8_t* room();
    void add(std::size_t size, const Address& to, std::uint8_t congestion);
    void flush();

private:
    bool fits(std::size_t size, const Address& to, std::uint8_t congestion) const;

    Switchboard& switchboard_;
    const std::size_t usual_size_;
    Burst burst_;
    std::size_t used_ = 0;
};

}  // namespace pelisto::quic
