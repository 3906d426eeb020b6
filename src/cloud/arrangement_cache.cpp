/*
 * Keeps each text in a file of its own and does the disk work through one shared queue. A call
 * works out its file at once and queues a job that owns copies of all it needs, so the job can
 * finish without the cache object or the caller.
 */
#include "cloud/arrangement_cache.h"

#include "base/file.h"
#include "base/text.h"

#include <cstddef>
#include <system_error>
#include <utility>

namespace pelisto::cloud {
namespace {

constexpr std::size_t kLargestFile = 16 << 20;  // the document store takes none above 1 MiB

CloudResult<std::optional<std::string>> read_text(const std::filesystem::path& file) {
    auto text = read_file(file, kLargestFile);
    // Just a missing file means that nothing is stored; one that is too large, unreadable or not
    // UTF-8 is a failure.
    if (!text && text.error() == std::errc::no_such_file_or_directory) return std::nullopt;
    if (!text || !is_utf8(*text)) return std::unexpected(CloudFailure::CredentialStorage);
    return std::move(*text);
}

CloudResult<void> write_text(const std::filesystem::path& file, const std::string& text) {
    if (!make_folder(file.parent_path()) || !replace_file(file, text)) {
        return std::unexpected(CloudFailure::CredentialStorage);
    }
    return {};
}

}  // namespace

FileCache::FileCache(std::filesystem::path folder) : folder_(std::move(folder)) {}

async::Task<CloudResult<std::optional<std::string>>> FileCache::read(const std::string& key) const {
    return order_.run([file = file_of(key)] { return read_text(file); });
}

async::Task<CloudResult<void>> FileCache::write(const std::string& key, std::string text) const {
    return order_.run([file = file_of(key), text = std::move(text)] { return write_text(file, text); });
}

}  // namespace pelisto::cloud
