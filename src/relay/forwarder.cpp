/*
 * Splits what arrives at the relay's port. Bursts with a relay header go straight on to another
 * guest, charged to the sender's allowance; the rest is kept for the endpoint, which fetches it
 * through readable and receive. run does the splitting from construction on, and looks guests up
 * anew for each burst in the map that it shares with the relay.
 */
#include "relay/forwarder.h"

#include <algorithm>

namespace pelisto::relay {
namespace {

using namespace std::chrono_literals;

constexpr Duration kAhead = 250ms;
constexpr std::uint8_t kCongested = 3;
constexpr int kBurstsInOneTurn = 50;
constexpr std::size_t kMostKept = 1'000;  // as a socket's buffer: what comes beyond that is lost

}  // namespace

quic::Burst Allowance::take(quic::Burst burst) {
    const async::Instant now = async::MonoClock::now();
    paid_until_ = std::max(paid_until_, now);
    // Each burst moves paid_until_ on by its size over the speed, and what still fits before now +
    // kAhead may go. At 2,000,000 bytes a second a rested guest has 250 ms, or 500,000 bytes;
    // after 60,000 of them, 30 ms are used and 440,000 bytes are left.
    const auto left = std::chrono::duration<double>(now + kAhead - paid_until_).count();
    if (burst.congestion != 0 && 2 * left < std::chrono::duration<double>(kAhead).count())
        burst.congestion = kCongested;
    const auto speed = static_cast<double>(bytes_a_second_);
    const auto room = static_cast<std::size_t>(std::max(left, 0.0) * speed);
    // Cuts at a whole datagram: with room for 3,000 bytes and a size of 1,200, two go, 2,400
    // bytes.
    if (room < burst.bytes.size()) burst.bytes = burst.bytes.first(room - room % burst.size);
    paid_until_ += std::chrono::duration_cast<Duration>(
        std::chrono::duration<double>(static_cast<double>(burst.bytes.size()) / speed));
    return burst;
}

async::Task<> Forwarder::run() {
    for (;;) {
        co_await port_->readable();
        std::optional<quic::Burst> burst;
        do {
            for (int i = 0; i < kBurstsInOneTurn && (burst = bursts_.next()); ++i) {
                const auto header = quic::RelayHeader::read(burst->first());
                if (header) {
                    pass_on(*header, *burst);
                } else {
                    keep(*burst);
                }
            }
            // Lets other tasks run. After a full turn `burst` still holds the last one, so the
            // loop goes on; only an empty port leads back to readable.
            co_await async::yield();
        } while (burst);
    }
}

void Forwarder::pass_on(const quic::RelayHeader& header, quic::Burst burst) {
    const auto from = guests_->find(header.from);
    const auto to = guests_->find(header.to);
    if (from == guests_->end() || to == guests_->end()) return;
    if (from->second.connection->address() != burst.peer) return;
    const quic::Address there = to->second.connection->address();
    if (there == burst.peer) return;  // guests who claim the relay's own address would have it busy for ever
    burst = from->second.allowance.take(burst);
    burst.peer = there;
    if (!burst.bytes.empty()) port_->send(burst);  // what finds no room is lost, as anywhere on the way
}

void Forwarder::keep(const quic::Burst& burst) {
    if (kept_.size() >= kMostKept) return;
    kept_.push_back({burst, Bytes(burst.bytes.begin(), burst.bytes.end())});
    waiting_.wake_all();
}

std::optional<quic::Burst> Forwarder::receive() {
    if (kept_.empty()) return std::nullopt;
    latest_ = std::move(kept_.front());
    kept_.pop_front();
    // The burst still refers to the memory it was read into, so it is pointed at its own copy.
    // That lasts until the next receive overwrites latest_.
    latest_.burst.bytes = latest_.bytes;
    return latest_.burst;
}

async::Task<> Forwarder::readable() {
    co_await async::Until(waiting_, [this] { return !kept_.empty(); }, [] { return async::Unit(); });
}

}  // namespace pelisto::relay
