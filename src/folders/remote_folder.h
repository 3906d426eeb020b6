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

// The contents of an open file. After a failure it gives and takes nothing any more.
class RemoteFile {
public:
    virtual ~RemoteFile() = default;

    // At least one byte and at most so many, but none at the end of the file.
    virtual async::Task<FolderResult<Bytes>> read(std::uint64_t offset, std::size_t most) = 0;

    // All of the bytes, at most proto::kLargestPayload. They outlive the task.
    virtual async::Task<FolderResult<void>> write(std::uint64_t offset, ByteView bytes) = 0;
};

// One request at a time, and each is awaited at once.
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

    // Gives the contents of a file that was made, which is open already.
    virtual async::Task<FolderResult<std::unique_ptr<RemoteFile>>> attach(std::string handle) = 0;

    // Closes all files that are still open, also those whose users were dropped.
    virtual async::Task<FolderResult<void>> close_files() = 0;

    // Takes what the other device tells by itself, while nothing is asked. Ready once the folder is gone.
    virtual async::Task<> gone() = 0;
};

}  // namespace pelisto::folders
