/*
 * Keeps a stream's bytes in pieces of one size, so that a division leads from an offset to its
 * piece. append fills the last piece before it takes another, and drop_until hands finished ones
 * to a pool that all queues of a thread share.
 */
#include "quic/byte_queue.h"

#include <algorithm>

namespace pelisto::quic {
namespace {

constexpr std::size_t kPieceSize = 16'384;

// Used pieces serve again. The allocator would give their memory back to the system and fetch it anew each
// time, which costs more than half of the speed.
thread_local std::vector<Bytes> spare_pieces;
constexpr std::size_t kMostSpare = 256;

Bytes new_piece() {
    Bytes piece;
    if (spare_pieces.empty()) {
        // Reserved in full, a piece never reallocates while append fills it, so views from at stay
        // valid.
        piece.reserve(kPieceSize);
    } else {
        piece = std::move(spare_pieces.back());
        spare_pieces.pop_back();
    }
    return piece;
}

void spare(Bytes piece) {
    piece.clear();
    if (spare_pieces.size() < kMostSpare) spare_pieces.push_back(std::move(piece));
}

}  // namespace

void ByteQueue::append(ByteView bytes) {
    end_ += bytes.size();
    while (!bytes.empty()) {
        if (pieces_.empty() || pieces_.back().size() == kPieceSize) pieces_.push_back(new_piece());
        Bytes& last = pieces_.back();
        const ByteView part = bytes.first(std::min(bytes.size(), kPieceSize - last.size()));
        last.insert(last.end(), part.begin(), part.end());
        bytes = bytes.subspan(part.size());
    }
}

// The offset must lie between start_ and end_. With start_ at 0, offset 20,000 is in piece 1 at
// place 3,616.
ByteView ByteQueue::at(std::uint64_t offset) const {
    const auto place = static_cast<std::size_t>(offset - start_);
    const std::size_t piece = place / kPieceSize;
    if (piece >= pieces_.size()) return {};
    return ByteView(pieces_[piece]).subspan(place % kPieceSize);
}

void ByteQueue::drop_until(std::uint64_t offset) {
    // With start_ at 0, offset 20,000 frees the first piece alone. A last piece that isn't full
    // goes too once the offset reaches its end, which is how clear empties the queue.
    while (!pieces_.empty() && start_ + pieces_.front().size() <= offset) {
        start_ += pieces_.front().size();
        spare(std::move(pieces_.front()));
        pieces_.pop_front();
    }
}

void ByteQueue::clear() {
    drop_until(end_);
}

}  // namespace pelisto::quic
