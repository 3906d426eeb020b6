#pragma once

#include "async/channel.h"
#include "folders/remote_folder.h"
#include "link/data_stream.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>

namespace pelisto::folders {

// What proto::read_stream_header reads from.
struct FrameBytes {
    async::Task<std::ptrdiff_t> read_some(std::span<std::uint8_t> to);

    quic::Stream stream;
};

// That a file is open on another device: its handle, which is told as unused in the end.
class OpenHandle {
public:
    OpenHandle(async::Sender<std::string> unused, std::string handle)
        : unused_(std::move(unused)),
          handle_(std::move(handle)) {}
    OpenHandle(OpenHandle&& other) noexcept
        : unused_(std::move(other.unused_)),
          handle_(std::exchange(other.handle_, "")) {}
    OpenHandle& operator=(OpenHandle&&) = delete;
    ~OpenHandle() {
        if (!handle_.empty()) unused_.try_send(handle_);
    }

private:
    async::Sender<std::string> unused_;
    std::string handle_;
};

// The contents of a file that is open on another device, over the stream that carries them. Each read and
// write has 30 seconds.
class FileStream final : public RemoteFile {
public:
    FileStream(OpenHandle open, link::DataStream stream)
        : open_(std::move(open)),
          stream_(std::move(stream)) {}

    async::Task<FolderResult<Bytes>> read(std::uint64_t offset, std::size_t most) override;
    async::Task<FolderResult<void>> write(std::uint64_t offset, ByteView bytes) override;

private:
    struct Frame {
        v1::FolderFrameHeader header;
        Bytes payload{};
    };
    static async::Task<FolderResult<Frame>> converse(quic::Stream& stream, v1::FolderFrameHeader request,
                                                     ByteView payload);
    async::Task<FolderResult<Frame>> exchange(v1::FolderFrameHeader request, ByteView payload);

    OpenHandle open_;
    std::optional<link::DataStream> stream_;  // until a failure
    std::uint64_t last_write_ = 0;
};

}  // namespace pelisto::folders
