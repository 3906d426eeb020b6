#pragma once

#include "async/line_stream.h"
#include "async/task.h"
#include "folders/dav_operations.h"
#include "folders/remote_folder.h"

#include <cstdint>
#include <functional>
#include <memory>

namespace pelisto::folders {

// A folder that comes and goes with its device.
struct ShownFolder {
    std::weak_ptr<RemoteFolder> current{};
    std::function<void()> missed;  // for whenever somebody asks in vain, as the device is away
};

// A file for a client that can't be told that the rest is missing. Where the device is lost, the next read
// waits for it, and goes on if the file is still the same. It keeps no folder meanwhile, and fails when the
// client has left.
class AwaitedFile final : public RemoteFile {
public:
    // The folder is that of the contents. Client and `shown` outlive the file.
    AwaitedFile(std::shared_ptr<RemoteFolder> folder, std::unique_ptr<RemoteFile> contents, SeenFile seen,
                const ShownFolder& shown, async::LineStream& client)
        : folder_(std::move(folder)),
          contents_(std::move(contents)),
          seen_(std::move(seen)),
          shown_(shown),
          client_(client) {}

    async::Task<FolderResult<Bytes>> read(std::uint64_t offset, std::size_t most) override;
    async::Task<FolderResult<void>> write(std::uint64_t offset, ByteView bytes) override;

private:
    async::Task<FolderResult<Bytes>> read_later(std::uint64_t offset, std::size_t most);
    async::Task<FolderResult<Bytes>> read_anew(std::uint64_t offset, std::size_t most);
    void let_go();

    std::shared_ptr<RemoteFolder> folder_;
    std::unique_ptr<RemoteFile> contents_;
    const SeenFile seen_;
    const ShownFolder& shown_;
    async::LineStream& client_;
};

}  // namespace pelisto::folders
