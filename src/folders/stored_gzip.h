#pragma once

#include "base/bytes.h"

#include <cstdint>
#include <string>

namespace pelisto::folders {

// The bytes of a file as gzip has them where it doesn't compress: a form in which one can say that the rest
// is missing. There are programs that take whatever comes for the whole file, but not what they can't unpack.
class StoredGzip {
public:
    explicit StoredGzip(std::uint64_t file_size) : file_size_(file_size) {}

    // Of all that wrap() will give. Files of no length have no such form here.
    std::uint64_t size() const;

    // The next bytes of the file, with what goes before and after them.
    std::string wrap(ByteView bytes);

    // What is sent in place of the rest, from any byte on. Nobody can unpack it.
    static const std::string& no_rest();

private:
    std::uint64_t file_size_;
    std::uint64_t wrapped_ = 0;
    std::uint32_t checksum_ = 0;
};

}  // namespace pelisto::folders
