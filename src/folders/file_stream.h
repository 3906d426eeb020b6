#pragma once

#include "folders/farewells.h"
#include "folders/remote_folder.h"
#include "link/data_stream.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <utility>

namespace pelisto::folders {

// What proto::read_stream_header reads from.
struct FrameBytes {
    async::Task<std::ptrdiff_t> read_some(std::span<std::uint8_t> to);

    quic::Stream stream;
};

// That a file is open on another device, which is told in the end that it isn't needed any more.
class OpenHandle {
public:
    OpenHandle(std::shared_ptr<Farewells> farewells, v1::FolderStop stop)
        : farewells_(std::move(farewells)),
          stop_(std::move(stop)) {}
    OpenHandle(OpenHandle&&) noexcept = default;
    OpenHandle& operator=(OpenHandle&&) = delete;
    ~OpenHandle() {
        if (farewells_) farewells_->add(std::move(stop_));
    }

private:
    std::shared_ptr<Farewells> farewells_;
    v1::FolderStop stop_;
};

// The contents of a file that is open on another device, over the stream that carries them. A read or write
// fails after 30 seconds in which nothing of it has passed.
class FileStream final : public RemoteFile {
public:
    FileStream(OpenHandle open, link::DataStream stream)
        : open_(std::move(open)),
          stream_(std::move(stream)) {}

    async::Task<FolderResult<Bytes>> read(std::uint64_t offset, std::size_t most) override;
    async::Task<FolderResult<void>> write(std::uint64_t offset, ByteView bytes) override;

private:
    // Gives what the answer has of the file.
    static async::Task<FolderResult<Bytes>> converse(quic::Stream& stream, v1::FolderFrameHeader request,
                                                     ByteView payload);
    async::Task<FolderResult<Bytes>> exchange(v1::FolderFrameHeader request, ByteView payload);

    OpenHandle open_;
    std::optional<link::DataStream> stream_;  // until a failure
    std::uint64_t last_write_ = 0;
};

}  // namespace pelisto::folders
