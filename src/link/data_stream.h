#pragma once

#include "async/task.h"
#include "link/error.h"
#include "link/link_feature.h"
#include "link/link_session.h"
#include "quic/connection.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace pelisto::link {

// One transfer beside the messages of a link: a file, a terminal, a screen. Its name tells the feature that
// it is for. Both halves stop when it is dropped, unless it was finished: then the rest is still delivered.
class DataStream {
public:
    // Opens one and tells the peer its name.
    static async::Task<LinkResult<DataStream>> open(std::shared_ptr<quic::Connection> connection,
                                                    std::string name);

    // Reads the header with the name from a stream that the peer has opened. None if it is invalid, or
    // doesn't come within half a minute; the peer finds the stream stopped then.
    static async::Task<std::optional<DataStream>> accept(quic::Stream stream, quic::Direction direction);

    DataStream(DataStream&& other) noexcept = default;
    DataStream& operator=(DataStream&& other) noexcept {
        std::swap(parts_, other.parts_);
        return *this;
    }
    ~DataStream();

    const std::string& name() const { return parts_->name; }
    bool can_read() const { return parts_->can_read; }
    bool can_write() const { return parts_->can_write; }

    // To read and write with. Copies may do so side by side, while this one lives.
    quic::Stream& bytes() { return parts_->stream; }

    // Nothing more will be written.
    LinkResult<void> finish();

    // Waits until the peer has all of it.
    async::Task<LinkResult<void>> finish_and_wait();

    // Its link stays open for as long as the stream is there.
    void keep_open(LinkLease lease) { parts_->lease = std::move(lease); }

private:
    struct Parts {
        std::string name;
        quic::Stream stream;
        bool can_read = false;
        bool can_write = false;
        bool finished = false;
        LinkLease lease{};
    };
    explicit DataStream(Parts parts) : parts_(std::make_unique<Parts>(std::move(parts))) {}

    std::unique_ptr<Parts> parts_;
};

// Letters, digits, "-" and "_", at most 128 of them.
LinkResult<void> validate_stream_name(std::string_view name);

LinkError transport_error(const quic::StreamEnd& end);

}  // namespace pelisto::link
