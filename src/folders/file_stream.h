#pragma once

#include "folders/remote_folder.h"
#include "link/data_stream.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace pelisto::folders {

// What proto::read_stream_header reads from.
struct FrameBytes {
    async::Task<std::ptrdiff_t> read_some(std::span<std::uint8_t> to);

    quic::Stream stream;
};

// The contents of a file that is open on another device, over the stream that carries them. Each read and
// write has 30 seconds.
class FileStream final : public RemoteFile {
public:
    explicit FileStream(link::DataStream stream) : stream_(std::move(stream)) {}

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

    std::optional<link::DataStream> stream_;  // until a failure
    std::uint64_t last_write_ = 0;
};

}  // namespace pelisto::folders
