#pragma once

#include "base/bytes.h"

#include <cstdint>
#include <string>

namespace pelisto::folders {

// The bytes of a file as gzip has them where it doesn't compress. Programs that take a file that ends too
// early for a whole one do notice that of a compressed one, since it has a checksum at its end.
class StoredGzip {
public:
    explicit StoredGzip(std::uint64_t file_size) : file_size_(file_size) {}

    // Of all that wrap() will give. Files of no length have no such form here.
    std::uint64_t size() const;

    // The next bytes of the file, with what goes before and after them.
    std::string wrap(ByteView bytes);

private:
    std::uint64_t file_size_;
    std::uint64_t wrapped_ = 0;
    std::uint32_t checksum_ = 0;
};

}  // namespace pelisto::folders
