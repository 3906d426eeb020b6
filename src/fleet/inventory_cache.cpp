/*
 * Keeps device lists as JSON files, one per account, and reads them back by account or by latest
 * change. The public methods work out the paths and hand closures to order_; read, latest_in and
 * write do the file work there. A missing file is an empty list, other failures come back as text.
 */
#include "fleet/inventory_cache.h"

#include "base/digest.h"
#include "base/file.h"
#include "base/json.h"

namespace pelisto::fleet {
namespace {

using Devices = std::vector<model::DeviceRecord>;

// 4,194,304 bytes, a size that is itself still allowed. The same limit holds for writing, so a
// stored list isn't too large to be read back.
constexpr std::size_t kLargestFile = 4 << 20;
constexpr const char* kEnding = ".inventory.json";
constexpr const char* kTooLarge = "Fleet inventory exceeds limit";

Result<Devices, std::string> read(const std::filesystem::path& file) {
    const auto text = read_file(file, kLargestFile);
    // This also serves load_latest where latest_in found nothing, since an empty path can't be
    // opened.
    if (!text && text.error() == std::errc::no_such_file_or_directory) return Devices();
    if (!text && text.error() == std::errc::file_too_large) return std::unexpected(kTooLarge);
    if (!text) return std::unexpected(text.error().message());
    auto devices = json::read_text<Devices>(*text);
    if (!devices) return std::unexpected(devices.error().text());
    return *std::move(devices);
}

std::filesystem::path latest_in(const std::filesystem::path& folder) {
    std::filesystem::path latest;
    std::filesystem::file_time_type time;
    std::error_code error;
    // A folder that can't be listed ends the loop at once; an error on the way ends it with the
    // latest file found so far.
    for (std::filesystem::directory_iterator file(folder, error), end; !error && file != end;
         file.increment(error)) {
        if (!file->path().native().ends_with(kEnding)) continue;
        std::error_code gone;
        const auto its_time = file->last_write_time(gone);
        // A file that vanished since it was listed is passed over. While latest is empty, time
        // holds nothing to compare with; among equal times the first one listed stays.
        if (gone || (!latest.empty() && its_time <= time)) continue;
        latest = file->path();
        time = its_time;
    }
    return latest;
}

Result<void, std::string> write(const std::filesystem::path& file, Devices devices) {
    for (model::DeviceRecord& device : devices) device = for_inventory_file(std::move(device));
    // Both checks come before replace_file, so a list that is refused leaves the old file
    // untouched.
    const auto text = json::write_text(devices);
    if (!text) return std::unexpected(text.error().text());
    if (text->size() > kLargestFile) return std::unexpected(kTooLarge);
    const auto written = replace_file(file, *text);
    if (!written) return std::unexpected(written.error().message());
    return {};
}

}  // namespace

async::Task<Result<Devices, std::string>> InventoryCache::load(std::string_view account) const {
    // The path is worked out before the work is queued, so the account's text needn't outlive the
    // call.
    return order_.run([file = file_of(account)] { return read(file); });
}

async::Task<Result<Devices, std::string>> InventoryCache::load_latest() const {
    return order_.run([folder = folder_] { return read(latest_in(folder)); });
}

async::Task<Result<void, std::string>> InventoryCache::store(std::string_view account,
                                                             Devices devices) const {
    return order_.run(
        [file = file_of(account), devices = std::move(devices)] { return write(file, devices); });
}

// People's identifiers are no names for files.
std::filesystem::path InventoryCache::file_of(std::string_view account) const {
    return folder_ / (to_hex(sha256(bytes_of(account))) + kEnding);
}

}  // namespace pelisto::fleet
