#pragma once

#include "base/bytes.h"

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace pelisto::accessory_helper {

// What the kernel itself tells of HID devices, beyond what the HID library does. Devices are named by their
// path, such as "/dev/hidraw3".
class Sysfs {
public:
    explicit Sysfs(std::filesystem::path root = "/sys") : root_(std::move(root)) {}

    // All HID devices. One that was unplugged and came back has another number, also under its old name.
    struct Node {
        std::string name;
        std::uint64_t number;
        bool operator==(const Node&) const = default;
    };
    std::optional<std::vector<Node>> nodes() const;

    // The folder of the USB device that a HID device is an interface of. It names the socket in the machine.
    std::optional<std::string> usb_device_folder(std::string_view device) const;

    // Bytes of an output report that the device takes, with the leading report number.
    std::optional<std::size_t> output_report_size(std::string_view device) const;

private:
    std::filesystem::path folder_of(std::string_view device) const;

    std::filesystem::path root_;
};

// Bytes of the output report in a HID report descriptor, without the report number. Nothing where the device
// numbers its reports or describes none that can be.
std::optional<std::size_t> described_output_size(ByteView descriptor);

}  // namespace pelisto::accessory_helper
