/*
 * Carries bytes between the tasks that use a stream and the StreamState that its connection works
 * on. Reading empties received and lets the connection make room for more; writing fills written
 * and tells the connection of it. An end is recorded in the state and wakes the waiting tasks,
 * which look at the state again.
 */
#include "quic/stream.h"

#include "quic/connection.h"

#include <algorithm>

namespace pelisto::quic {
std::string StreamEnd::text() const {
    switch (by) {
        case By::Reset: return "the stream was reset with code " + std::to_string(code);
        case By::Stopped: return "the other end reads no more of the stream";
        case By::Connection: break;
    }
    return "the connection has ended";
}

void StreamState::end_reading(const StreamEnd& end) {
    // After everything has arrived an end no longer matters, and the reader still gets all of it.
    // Of several ends the first is kept.
    if (!received_all && !reading_ended) reading_ended = end;
    reading.wake_all();
}

void StreamState::end_writing(const StreamEnd& end) {
    if (!delivered && !writing_ended) writing_ended = end;
    writing.wake_all();
}

StreamResult<std::size_t> Stream::take_received(StreamState& state, std::span<std::uint8_t> to) {
    std::size_t taken = 0;
    while (taken < to.size()) {
        const ByteView next = state.received.at(state.read);
        if (next.empty()) break;
        const ByteView part = next.first(std::min(next.size(), to.size() - taken));
        std::ranges::copy(part, to.subspan(taken).begin());
        taken += part.size();
        state.read += part.size();
    }
    state.received.drop_until(state.read);
    // What arrived before the end is given first; the error comes only when nothing is left.
    if (taken == 0 && !state.received_all && state.reading_ended)
        return std::unexpected(*state.reading_ended);
    if (state.connection && !state.received_all) state.connection->make_room(state, taken);
    return taken;
}

bool Stream::has_room(const StreamState& state) {
    return state.unsent() < StreamState::kMostUnsent;
}

StreamResult<std::size_t> Stream::put(StreamState& state, ByteView from) {
    if (state.writing_ended) return std::unexpected(*state.writing_ended);
    if (state.finished) return std::unexpected(StreamEnd{StreamEnd::By::Stopped});
    // has_room has held before, so the subtraction can't wrap. With 130,000 bytes unsent of
    // 131,072 allowed, 1,072 of 5,000 are taken.
    const ByteView taken =
        from.first(std::min<std::uint64_t>(StreamState::kMostUnsent - state.unsent(), from.size()));
    state.written.append(taken);
    state.connection->has_more(state);
    return taken.size();
}

bool Stream::finish() {
    if (state_->writing_ended) return false;
    // Finishing twice is harmless: the connection is told once, and both calls give true.
    if (!std::exchange(state_->finished, true)) state_->connection->has_more(*state_);
    return true;
}

void Stream::reset(std::uint64_t code) {
    if (!state_->connection || state_->delivered || state_->writing_ended) return;
    state_->connection->reset(*state_, code);
}

void Stream::stop(std::uint64_t code) {
    if (!state_->connection || state_->received_all || state_->reading_ended) return;
    state_->connection->stop(*state_, code);
}

void Stream::set_priority(int priority) {
    if (state_->connection) state_->connection->set_priority(*state_, priority);
}

// Takes the bytes by value, so that they live in the coroutine while it waits; write_some only
// keeps a view.
async::Task<StreamResult<void>> write_all(Stream stream, Bytes bytes) {
    ByteView rest = bytes;
    while (!rest.empty()) {
        auto taken = co_await stream.write_some(rest);
        if (!taken) co_return failure(taken);
        rest = rest.subspan(*taken);
    }
    co_return StreamResult<void>();
}

async::Task<StreamResult<std::size_t>> read_all(Stream stream, std::span<std::uint8_t> to) {
    std::size_t size = 0;
    while (size < to.size()) {
        auto count = co_await stream.read_some(to.subspan(size));
        if (!count) co_return failure(count);
        if (*count == 0) break;
        size += *count;
    }
    co_return size;
}

}  // namespace pelisto::quic
