#pragma once

#include "async/task.h"
#include "link/goodbye.h"
#include "proto/envelope.h"
#include "quic/connection.h"

#include <cstdint>
#include <memory>

namespace pelisto::link {

// Each link has one stream of numbered messages in both directions. This is the end that reads it.
class ControlReader {
public:
    explicit ControlReader(quic::Stream stream) : stream_(std::move(stream)) {}

    // After a failure nobody knows where in the stream one is.
    async::Task<LinkResult<proto::Envelope>> next();

    // As proto::read_frame has it.
    async::Task<std::ptrdiff_t> read_some(std::span<std::uint8_t> to);

private:
    LinkError error_of(const proto::FrameError& error) const;

    quic::Stream stream_;
    std::optional<quic::StreamEnd> end_;
    std::uint64_t last_ = 0;
};

// The end that writes it: one message after the other.
class ControlWriter {
public:
    ControlWriter(std::shared_ptr<quic::Connection> connection, quic::Stream stream)
        : connection_(std::move(connection)),
          stream_(std::move(stream)) {}

    // A message that is dropped half-way takes the whole connection with it, since the peer couldn't find
    // where the next one begins.
    async::Task<LinkResult<void>> write(proto::Body body);

    // The last message. Waits a second at most for the peer to have it.
    async::Task<> goodbye(GoodbyeReason reason);

private:
    async::Task<> say_goodbye(GoodbyeReason reason);

    std::shared_ptr<quic::Connection> connection_;
    quic::Stream stream_;
    std::uint64_t last_ = 0;
};

}  // namespace pelisto::link
