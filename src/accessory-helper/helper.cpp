/*
 * Checks the arguments, then scans once or for ever and prints each snapshot as one line of JSON.
 * Failures travel upwards as text until run turns them into a diagnostic and exit status 1. A scan
 * works on the records that the device list holds, so a refresh has to come before it. What the
 * scans learn is kept in the Helper between rounds: serials and measurements, the last inventory
 * and the failures already told.
 */
#include "accessory-helper/helper.h"

#include "accessory-helper/output.h"
#include "accessory-helper/scan.h"
#include "base/json.h"

#include <algorithm>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace pelisto::accessory_helper {
namespace {

using std::chrono::seconds;

constexpr Duration kBetweenScans = seconds(60);
// Also the first delay after a scan in which everything failed.
constexpr Duration kBetweenLooks = seconds(1);

constexpr const char* kUsage =
    "Usage: pelisto-accessory-helper [--once]\n"
    "UTF-8 JSON Lines on stdout; diagnostics on stderr. GPL-3.0-only.";

// What ends the program, in words for the person who reads its standard error.
using Ended = Result<void, std::string>;

Ended print(std::string line) {
    if (auto printed = print_line(std::move(line)); !printed) {
        return std::unexpected(printed.error().message());
    }
    return {};
}

Ended print(const Snapshot& snapshot) {
    auto line = json::write_text(snapshot);
    if (!line) return std::unexpected(line.error().text());
    return print(std::move(*line));
}

// Keeps references to the clock and to sysfs, so both must outlive it.
class Helper {
public:
    Helper(Clock& clock, const Sysfs& sysfs, const std::optional<std::filesystem::path>& serials_file)
        : clock_(clock),
          sysfs_(sysfs),
          devices_(sysfs),
          memory_(serials_file, clock) {}

    Ended scan_once() {
        if (auto looked = devices_.refresh(); !looked) return looked;
        auto scan = this->scan();
        if (!scan) return failure(scan);
        // A machine without accessories does not count as failed and gets a line with an empty
        // list.
        if (!scan->all_failed) return print(scan->snapshot);
        return std::unexpected("Every supported accessory failed to read (I/O or permission denied)");
    }

    Ended scan_for_ever() {
        for (;;) {
            if (auto looked = devices_.refresh(); !looked) return looked;
            auto inventory = hid::inventory(devices_.records());
            const Duration now = clock_.elapsed();
            // The first round has nothing to compare with, so scanned_ must be tested before the
            // other two conditions read it.
            if (!scanned_ || inventory != scanned_->inventory || now >= scanned_->next) {
                auto scan = this->scan();
                if (!scan) return failure(scan);
                if (auto printed = print(scan->snapshot); !printed) return printed;
                // From the start of one scan to that of the next, however long they take. A failure of all
                // may pass soon.
                scanned_ = {std::move(inventory), now + (scan->all_failed ? retry_ : kBetweenScans)};
                // Doubled after its use above, so failed scans are followed by delays of 1, 2, 4,
                // 8, 16, 32 and then 60 seconds. One scan that does not fail altogether brings it
                // back to 1.
                retry_ = scan->all_failed ? std::min(2 * retry_, kBetweenScans) : kBetweenLooks;
            }
            const Duration left = scanned_->next - clock_.elapsed();
            // With 25 seconds left it waits 1, with 0.4 left it waits 0.4, and where the scan took
            // longer than its delay the negative rest becomes zero.
            clock_.wait(std::clamp(left, Duration::zero(), kBetweenLooks));
        }
    }

private:
    struct Scanned {
        // A change in a value sets off a scan just as a new or missing key does.
        std::map<std::string, bool> inventory;
        Duration next;
    };
    struct Scan {
        Snapshot snapshot;
        bool all_failed;  // there are accessories, and none could be read
    };

    Result<Scan, std::string> scan() {
        const Timestamp now = clock_.utc_now();
        if (now < Timestamp()) return std::unexpected("the system clock stands before 1970");
        auto result = hid::read(devices_.records(), memory_, now.unix_milliseconds(), clock_, sysfs_);
        // What fails mostly does so again each time, as where only root may read: that is told once.
        if (result.failures != told_) std::ranges::for_each(result.failures, print_diagnostic);
        // Replaced even by an empty list, so a failure that went away is told again when it
        // returns.
        told_ = std::move(result.failures);
        return Scan{{.observed_at_ms = now.unix_milliseconds(), .accessories = std::move(result.readings)},
                    result.all_failed};
    }

    Clock& clock_;
    const Sysfs& sysfs_;
    hid::DeviceList devices_;
    hid::DeviceMemory memory_;
    std::optional<Scanned> scanned_;
    std::vector<std::string> told_;
    Duration retry_ = kBetweenLooks;
};

Ended run_until_it_ends(std::span<const std::string_view> arguments, Clock& clock, const Sysfs& sysfs,
                        const std::optional<std::filesystem::path>& serials_file) {
    const bool once = arguments.size() == 1 && arguments[0] == "--once";
    // Answered before a Helper exists, so help does not start the HID library.
    if (arguments.size() == 1 && arguments[0] == "--help") return print(kUsage);
    if (!arguments.empty() && !once) return std::unexpected("Expected no arguments or --once");
    Helper helper(clock, sysfs, serials_file);
    return once ? helper.scan_once() : helper.scan_for_ever();
}

}  // namespace

// Status 0 comes from help or a successful single scan; the endless loop returns on failure alone.
int run(std::span<const std::string_view> arguments, Clock& clock, const Sysfs& sysfs,
        const std::optional<std::filesystem::path>& serials_file) {
    const Ended ended = run_until_it_ends(arguments, clock, sysfs, serials_file);
    if (ended) return 0;
    print_diagnostic("pelisto-accessory-helper: " + ended.error());
    return 1;
}

}  // namespace pelisto::accessory_helper
