/*
 * Remembers the serials and latest measurements of accessories by their USB key, and shares the
 * serials with other helpers through a JSON file. New serials enter the list in memory and a
 * pending set. A save takes a lock, reads the file again, merges the pending ones and replaces the
 * file, and the merged list becomes the one in memory. Measurements stay in memory only. Lists run
 * from oldest to newest, and the oldest go first when there are too many.
 */
#include "accessory-helper/device_memory.h"

#include "accessory-helper/output.h"
#include "base/environment.h"
#include "base/file.h"
#include "base/json.h"
#include "base/text.h"

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <utility>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

namespace pelisto::accessory_helper::hid {
namespace {

constexpr std::size_t kMostSerials = 128;
constexpr std::size_t kLargestFile = 1 << 20;

// Keeps other helpers from saving. It waits until they are done, and ends with the object or the process.
class SaveLock {
public:
    explicit SaveLock(const std::filesystem::path& path)
        : descriptor_(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600)) {
        if (descriptor_ < 0) {
            error_ = errno;
            return;
        }
        // Waits for the lock without a limit. A signal may interrupt the wait, which is then
        // simply resumed.
        while (::flock(descriptor_, LOCK_EX) != 0) {
            if (errno == EINTR) continue;
            error_ = errno;
            return;
        }
    }
    SaveLock(const SaveLock&) = delete;
    SaveLock& operator=(const SaveLock&) = delete;
    ~SaveLock() {
        // Closing the descriptor releases the lock.
        if (descriptor_ >= 0) ::close(descriptor_);
    }

    std::error_code error() const { return {error_, std::generic_category()}; }

private:
    int descriptor_;
    int error_ = 0;
};

std::filesystem::path beside(std::filesystem::path file, const std::string& extension) {
    return file.replace_extension(extension);
}

// Adds the serials to those in the file, where other helpers may have saved theirs since. Gives all of them.
Result<KnownSerials, std::error_code> add_to_file(const std::filesystem::path& file,
                                                  const std::map<PhysicalUsbKey, std::string>& added,
                                                  Timestamp now) {
    // The folder comes first, because the lock file is created in it.
    if (auto made = make_folder(file.parent_path()); !made) return failure(made);
    const SaveLock lock(beside(file, "lock"));
    if (lock.error()) return std::unexpected(lock.error());

    // Read under the lock, which is held until the function returns. Otherwise two helpers could
    // start from the same list, and the later one would erase what the other had saved.
    KnownSerials serials = load_serials(file);
    for (const auto& [key, serial] : added) set_serial(serials, key, serial);
    // A clock set before the start of 1970 counts as zero, which keeps a minus sign out of the
    // file name.
    const Duration since_1970 = std::max(now - Timestamp(), Duration::zero());
    const std::string temporary =
        std::to_string(::getpid()) + "." + std::to_string(since_1970.count()) + ".tmp";
    auto replaced = replace_file(file, json::write_text(serials).value(), beside(file, temporary));
    if (!replaced) return failure(replaced);
    return serials;
}

}  // namespace

using json::field;

constinit const json::Record PhysicalUsbKey::json_table{"PhysicalUsbKey",
                                                        {
                                                            field<&PhysicalUsbKey::vendor>("vendor"),
                                                            field<&PhysicalUsbKey::product>("product"),
                                                            field<&PhysicalUsbKey::port>("port"),
                                                        }};

constinit const json::Record KnownSerial::json_table{
    "KnownSerial", {field<&KnownSerial::key>("key"), field<&KnownSerial::serial>("serial")}};

DeviceMemory::DeviceMemory(std::optional<std::filesystem::path> file, const Clock& clock)
    : file_(std::move(file)),
      clock_(clock) {
    if (file_) known_ = load_serials(*file_);
}

// Only a serial that is new or changed is queued for the file. The measurement is replaced each
// time, even if the reading has no serial.
void DeviceMemory::remember(const PhysicalUsbKey& key, const AccessoryReading& reading,
                            std::int64_t observed_at_ms) {
    const std::string* known = serial(key);
    if (reading.serial && (known == nullptr || *known != *reading.serial)) {
        set_serial(known_, key, *reading.serial);
        if (file_) pending_[key] = *reading.serial;
    }
    measurements_[key] = {reading.components, reading.serial, observed_at_ms};
    // Serials left from a failed save are still pending, so the next reading of any accessory
    // tries again. Pending is filled only if there is a file, which save relies on.
    if (!pending_.empty()) save();
}

const std::string* DeviceMemory::serial(const PhysicalUsbKey& key) const {
    // Searches from the newest, so if a loaded file names a key twice, the later entry wins. The
    // pointer returned is good only until the list next changes.
    const auto found = std::find_if(known_.rbegin(), known_.rend(),
                                    [&](const KnownSerial& known) { return known.key == key; });
    return found == known_.rend() ? nullptr : &found->serial;
}

const Measurement* DeviceMemory::measurement(const PhysicalUsbKey& key) const {
    const auto found = measurements_.find(key);
    return found == measurements_.end() ? nullptr : &found->second;
}

void DeviceMemory::save() {
    auto saved = add_to_file(*file_, pending_, clock_.utc_now());
    if (!saved) {
        print_diagnostic("Could not save HID serials: " + saved.error().message());
        return;
    }
    // Brings in what other helpers have saved as well.
    known_ = std::move(*saved);
    pending_.clear();
}

std::optional<std::filesystem::path> serials_file() {
    if (const auto file = environment_variable("PELISTO_HELPER_CACHE")) return *file;
    const auto folder = environment_variable("LOCALAPPDATA");
    if (!folder) return std::nullopt;
    return std::filesystem::path(*folder) / "Pelisto" / "hid-serials.json";
}

// A file that is absent, too large or unreadable gives an empty list, so the helper starts afresh
// instead of failing.
KnownSerials load_serials(const std::filesystem::path& file) {
    const auto text = read_file(file, kLargestFile);
    if (!text) return {};
    auto serials = json::read_text<KnownSerials>(*text);
    if (!serials) return {};
    std::erase_if(*serials, [](const KnownSerial& known) { return trim(known.serial).empty(); });
    if (serials->size() > kMostSerials) {
        // Blank serials are already gone and take up no room here. Of 130 entries, the first two
        // are dropped.
        serials->erase(serials->begin(), serials->end() - static_cast<std::ptrdiff_t>(kMostSerials));
    }
    return std::move(*serials);
}

void set_serial(KnownSerials& serials, const PhysicalUsbKey& key, const std::string& serial) {
    // Removing the old entry first keeps each key single and moves it to the newest end, so it is
    // the last to be dropped.
    std::erase_if(serials, [&](const KnownSerial& known) { return known.key == key; });
    serials.push_back({key, serial});
    if (serials.size() > kMostSerials) serials.erase(serials.begin());
}

}  // namespace pelisto::accessory_helper::hid
