#include "quic/bundle.h"

#include <algorithm>

namespace pelisto::quic {
namespace {

// Of one datagram before the system cuts it up. A relay's header has room in front of each packet.
constexpr std::size_t kMostBytes = 64'000;
constexpr std::size_t kMostPacket = 1'500;

thread_local std::array<std::uint8_t, kMostBytes + kMostPacket> buffer;

}  // namespace

std::uint8_t* Bundle::room() {
    return buffer.data() + used_;
}

bool Bundle::fits(std::size_t size, const Address& to, std::uint8_t congestion) const {
    if (size > burst_.size || (burst_.size > usual_size_ && size < burst_.size)) return false;
    return to == burst_.peer && congestion == burst_.congestion && used_ + size <= kMostBytes &&
           used_ / burst_.size < kMostPackets;
}

void Bundle::add(std::size_t size, const Address& to, std::uint8_t congestion) {
    if (used_ > 0 && !fits(size, to, congestion)) {
        const std::uint8_t* packet = room();
        flush();
        std::copy_n(packet, size, buffer.data());
    }
    if (used_ == 0) burst_ = {.peer = to, .size = size, .congestion = congestion};
    used_ += size;
    if (size < burst_.size) flush();  // only the last one may be shorter
}

void Bundle::flush() {
    if (used_ == 0) return;
    burst_.bytes = ByteView(buffer).first(used_);
    switchboard_.send(burst_);
    used_ = 0;
}

}  // namespace pelisto::quic
