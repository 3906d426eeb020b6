#include "folders/stored_gzip.h"

#include <algorithm>
#include <string_view>

#include <zlib.h>

// RFC 1952 has the frame, RFC 1951 the blocks.
namespace pelisto::folders {
namespace {

using namespace std::string_view_literals;

constexpr std::uint64_t kLargestBlock = 65'535;
constexpr std::size_t kBlockHead = 5;
constexpr std::string_view kHead = "\x1F\x8B\x08\0\0\0\0\0\0\xFF"sv;
constexpr std::size_t kEnd = 8;
constexpr char kNoBlock = '\6';  // begins a block of a type that doesn't exist

void append_number(std::string& text, std::uint64_t number, int bytes) {
    for (; bytes > 0; --bytes, number >>= 8) text += static_cast<char>(number & 0xFF);
}

}  // namespace

std::uint64_t StoredGzip::size() const {
    const std::uint64_t blocks = (file_size_ + kLargestBlock - 1) / kLargestBlock;
    return kHead.size() + blocks * kBlockHead + file_size_ + kEnd;
}

std::string StoredGzip::wrap(ByteView bytes) {
    std::string wrapped;
    wrapped.reserve(bytes.size() + bytes.size() / 1000 + 100);
    if (wrapped_ == 0) wrapped += kHead;
    checksum_ = static_cast<std::uint32_t>(::crc32_z(checksum_, bytes.data(), bytes.size()));
    while (!bytes.empty()) {
        const std::uint64_t of_block = wrapped_ % kLargestBlock;
        if (of_block == 0) {
            const std::uint64_t size = std::min(kLargestBlock, file_size_ - wrapped_);
            wrapped += size == file_size_ - wrapped_ ? '\1' : '\0';  // whether it is the last one
            append_number(wrapped, size, 2);
            append_number(wrapped, ~size, 2);
        }
        const ByteView part = bytes.first(std::min<std::uint64_t>(bytes.size(), kLargestBlock - of_block));
        wrapped += text_of(part);
        wrapped_ += part.size();
        bytes = bytes.subspan(part.size());
    }
    if (wrapped_ == file_size_) {
        append_number(wrapped, checksum_, 4);
        append_number(wrapped, file_size_, 4);
    }
    return wrapped;
}

// Fills the block that has begun, and is no head for the next one, nor the checksum.
const std::string& StoredGzip::no_rest() {
    static const std::string text(kLargestBlock + kBlockHead + kEnd, kNoBlock);
    return text;
}

}  // namespace pelisto::folders
