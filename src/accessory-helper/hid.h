#pragma once

#include "accessory-helper/helper_error.h"
#include "accessory-helper/sysfs.h"
#include "base/bytes.h"
#include "base/result.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct hid_device_;

// The HID library, with its errors as values and its texts in UTF-8. Every report begins with its number,
// which is 0 for devices that don't number their reports.
namespace pelisto::accessory_helper::hid {

// One interface of a device, as the library lists it. The same path may stand in several records, once for
// each usage.
struct DeviceRecord {
    std::string path;
    std::uint16_t vendor = 0;
    std::uint16_t product = 0;
    int interface_number = -1;  // -1 where it is unknown
    std::uint16_t usage_page = 0;
    std::uint16_t usage = 0;
    std::optional<std::string> serial;
    std::optional<std::string> name;
};

// What is attached to the machine. It holds the library, so there is one for the whole process.
class DeviceList {
public:
    explicit DeviceList(const Sysfs& sysfs);
    DeviceList(const DeviceList&) = delete;
    DeviceList& operator=(const DeviceList&) = delete;
    ~DeviceList();

    // Looks again. Cheap enough for once a second: the library, which takes a fifth of a millisecond for each
    // device, is asked only when the kernel's list has changed. Fails in the library's words.
    Result<void, std::string> refresh();

    const std::vector<DeviceRecord>& records() const { return records_; }

private:
    const Sysfs& sysfs_;
    bool ready_;
    std::optional<std::vector<Sysfs::Node>> nodes_;
    std::vector<DeviceRecord> records_;
};

// An open device. It is closed at the end of its life.
class Device {
public:
    static Result<Device, HelperError> open(const std::string& path, const Sysfs& sysfs);

    // Filled up with zeros to the length that the device takes.
    Result<void, HelperError> write(ByteView report);
    // These two give the number of bytes that came; none after the time-out.
    Result<std::size_t, HelperError> read(std::span<std::uint8_t> report, std::chrono::milliseconds timeout);
    Result<std::size_t, HelperError> get_feature_report(std::span<std::uint8_t> report);
    Result<void, HelperError> send_feature_report(ByteView report);

private:
    struct Close {
        void operator()(hid_device_* device) const;
    };
    using Handle = std::unique_ptr<hid_device_, Close>;

    Device(Handle handle, std::optional<std::size_t> output_size)
        : handle_(std::move(handle)),
          output_size_(output_size) {}

    Handle handle_;
    std::optional<std::size_t> output_size_;
};

}  // namespace pelisto::accessory_helper::hid
