#pragma once

#include "async/task.h"
#include "base/bytes.h"
#include "base/result.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>

#include <pelisto/v1/folder.pb.h>

// What folder.proto says about folders that another device shares, as whoever works on one sees it.
namespace pelisto::folders {

// v1::Cancelled: whoever wanted it has gone.
template <class T>
using FolderResult = Result<T, v1::FolderError>;

// The contents of an open file, which is closed there when this is dropped. After a failure it gives and
// takes nothing any more.
class RemoteFile {
public:
    virtual ~RemoteFile() = default;

    // At least one byte and at most so many, but none at the end of the file.
    virtual async::Task<FolderResult<Bytes>> read(std::uint64_t offset, std::size_t most) = 0;

    // All of the bytes, at most proto::kLargestPayload. They outlive the task.
    virtual async::Task<FolderResult<void>> write(std::uint64_t offset, ByteView bytes) = 0;
};

// Several programs may work in it at once. Its files don't outlive it.
class RemoteFolder {
public:
    struct OpenFile {
        v1::FolderAttrs attributes;
        std::string handle;
        std::unique_ptr<RemoteFile> contents;
    };

    virtual ~RemoteFolder() = default;

    // The node that all others are found from.
    virtual const std::string& root() const = 0;

    // Does what `op` says; session and number are not for the caller to set.
    virtual async::Task<FolderResult<v1::FolderOpResult>> request(v1::FolderOpRequest operation) = 0;

    virtual async::Task<FolderResult<OpenFile>> open(std::string node, v1::FolderOpenRequest::Mode mode) = 0;

    // Makes a file where there is none of that name, and opens it to be written. The mode is of POSIX.
    virtual async::Task<FolderResult<OpenFile>> create(std::string parent, std::string name,
                                                       std::uint32_t mode) = 0;

    // Removes a file before anything else is asked, and without waiting for it: whoever wanted the file may
    // be a task that ends at once. Files that were dropped before are closed by then.
    virtual void discard(std::string parent, std::string name) = 0;
};

}  // namespace pelisto::folders
