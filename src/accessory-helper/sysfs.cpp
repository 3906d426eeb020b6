#include "accessory-helper/sysfs.h"

#include "base/file.h"

#include <memory>

#include <dirent.h>

namespace pelisto::accessory_helper {
namespace {

constexpr std::size_t kLargestDescriptor = 4096;
constexpr std::uint64_t kLargestReportBits = 131'072;

struct CloseFolder {
    void operator()(DIR* folder) const { ::closedir(folder); }
};

}  // namespace

std::optional<std::vector<Sysfs::Node>> Sysfs::nodes() const {
    const std::unique_ptr<DIR, CloseFolder> folder(::opendir((root_ / "class/hidraw").c_str()));
    if (!folder) return std::nullopt;
    std::vector<Node> nodes;
    while (const dirent* entry = ::readdir(folder.get())) nodes.emplace_back(entry->d_name, entry->d_ino);
    return nodes;
}

std::optional<std::string> Sysfs::usb_device_folder(std::string_view device) const {
    // The HID device lies in the folder of its USB interface, and that in the folder of the USB device.
    std::error_code error;
    const auto folder = std::filesystem::canonical(folder_of(device), error).parent_path().parent_path();
    if (error || !std::filesystem::exists(folder / "idVendor", error)) return std::nullopt;
    return folder.string();
}

std::optional<std::size_t> Sysfs::output_report_size(std::string_view device) const {
    const auto descriptor = read_file(folder_of(device) / "report_descriptor", kLargestDescriptor);
    if (!descriptor) return std::nullopt;
    const auto size = described_output_size(bytes_of(*descriptor));
    if (!size) return std::nullopt;
    return *size + 1;
}

std::filesystem::path Sysfs::folder_of(std::string_view device) const {
    return root_ / "class/hidraw" / std::filesystem::path(device).filename() / "device";
}

// A descriptor is a list of items: a byte that holds the kind and the size of what follows, then the value.
// "Report size" and "report count" hold until they change, and count for each "output" that follows.
std::optional<std::size_t> described_output_size(ByteView descriptor) {
    struct Globals {
        std::uint64_t size = 0;
        std::uint64_t count = 0;
    };
    Globals now;
    std::vector<Globals> pushed;
    std::uint64_t bits = 0;
    while (!descriptor.empty()) {
        const std::uint8_t item = descriptor[0];
        const std::size_t length = (item & 3) == 3 ? 4 : item & 3;
        if (descriptor.size() <= length) return std::nullopt;
        std::uint64_t value = 0;
        for (std::size_t i = length; i > 0; --i) value = value << 8 | descriptor[i];
        descriptor = descriptor.subspan(1 + length);

        switch (item & 0xFC) {
            case 0x74: now.size = value; break;
            case 0x94: now.count = value; break;
            case 0x84:  // a report number
            case 0xFC:  // a long item, which no device uses
                return std::nullopt;
            case 0xA4: pushed.push_back(now); break;
            case 0xB4:
                if (pushed.empty()) return std::nullopt;
                now = pushed.back();
                pushed.pop_back();
                break;
            case 0x90:
                if (now.size * now.count > kLargestReportBits - bits) return std::nullopt;
                bits += now.size * now.count;
                break;
            default: break;
        }
    }
    if (bits == 0) return std::nullopt;
    return (bits + 7) / 8;
}

}  // namespace pelisto::accessory_helper
