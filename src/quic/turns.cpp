/*
 * Keeps waiting streams in one queue for each priority, highest first. A stream's priority has to
 * stay the same while it waits, because remove and pass look only in the queue of that number.
 */
#include "quic/turns.h"

#include "quic/stream.h"

#include <algorithm>

namespace pelisto::quic {

void Turns::add(StreamState& stream) {
    auto& equals = waiting_[stream.priority];
    if (std::ranges::find(equals, &stream) == equals.end()) equals.push_back(&stream);
}

void Turns::remove(StreamState& stream) {
    const auto found = waiting_.find(stream.priority);
    if (found == waiting_.end()) return;
    std::erase(found->second, &stream);
    // No empty queue may stay: first takes the front unchecked.
    if (found->second.empty()) waiting_.erase(found);
}

StreamState* Turns::first() const {
    return waiting_.empty() ? nullptr : waiting_.begin()->second.front();
}

void Turns::pass(StreamState& stream) {
    const auto found = waiting_.find(stream.priority);
    if (found == waiting_.end() || found->second.front() != &stream) return;
    found->second.pop_front();
    found->second.push_back(&stream);
}

}  // namespace pelisto::quic
