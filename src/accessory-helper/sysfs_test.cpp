/*
 * Runs the sysfs look-ups against an imitation of the kernel's tree in a temporary folder, and the
 * descriptor reader against byte strings written in hex. The two meet in the first test: the size
 * asked for by device path is one more than the descriptor's own, as it counts the report number.
 */
#include "accessory-helper/sysfs.h"

#include "base/file.h"
#include "base/testing.h"

#include <gtest/gtest.h>

namespace pelisto::accessory_helper {
namespace {

TEST(Sysfs, NamesTheUsbDeviceOfEachInterface) {
    const pelisto::testing::TestFolder root;
    // As in sysfs, "device" is a link, so the USB folder is among the parents of the link's
    // target, not of the node.
    const auto attach = [&](const char* node, const std::filesystem::path& device) {
        std::filesystem::create_directories(root / "devices" / device);
        std::filesystem::create_directories(root / "class/hidraw" / node);
        std::filesystem::create_symlink(root / "devices" / device, root / "class/hidraw" / node / "device");
    };
    attach("hidraw0", "pci/usb1/1-2/1-2:1.0/0003:1532:0083.0001");
    attach("hidraw1", "pci/usb1/1-2/1-2:1.1/0003:1532:0083.0002");
    attach("hidraw2", "virtual/misc/uhid/0005:1532:0083.0003");
    // Only a USB device's folder has idVendor. Both interfaces lie below this one; hidraw2 has
    // none above it.
    ASSERT_TRUE(replace_file(root / "devices/pci/usb1/1-2/idVendor", "1532\n"));

    const Sysfs sysfs(root.path());
    const auto folder = std::filesystem::canonical(root / "devices/pci/usb1/1-2").string();
    EXPECT_EQ(sysfs.usb_device_folder("/dev/hidraw0"), folder);
    EXPECT_EQ(sysfs.usb_device_folder("/dev/hidraw1"), folder);
    EXPECT_EQ(sysfs.usb_device_folder("/dev/hidraw2"), std::nullopt);
    EXPECT_EQ(sysfs.usb_device_folder("/dev/hidraw3"), std::nullopt);

    // 8 bits (75 08) times 63 (95 3F) in an output item (91) make 63 bytes, and 64 with the report
    // number.
    ASSERT_TRUE(
        replace_file(root / "class/hidraw/hidraw1/device/report_descriptor", "\x75\x08\x95\x3F\x91\x02"));
    EXPECT_EQ(sysfs.output_report_size("/dev/hidraw1"), 64);
    EXPECT_EQ(sysfs.output_report_size("/dev/hidraw0"), std::nullopt);
}

TEST(Sysfs, FindsTheOutputReportInADescriptor) {
    struct Case {
        const char* descriptor;
        std::optional<std::size_t> size;
    };
    // Bits are size times count, summed over output items (91) only: 3 x 1 + 1 x 5 = 8 is one
    // byte. Counts are little-endian, so 0001 is 256. Between a4 and b4 the count is 1, then 4
    // again: 1 + 4 = 5. With ffffffff twice, one product still fits 64 bits, but the sum of two
    // does not.
    for (const auto& [descriptor, size] : {
             // A vendor's page, 64 bytes in, 64 bytes out.
             Case{"06c0ff 0901 a101 1500 26ff00 7508 9540 0901 8102 9540 0901 9102 c0", 64},
             Case{"7501 9503 9102 7505 9501 9101", 1},               // a keyboard's lights: 3 bits and 5
             Case{"7508 960001 9102 97 02000000 9102", 258},         // counts of two and of four bytes
             Case{"7508 9504 a4 9501 9102 b4 9102", 5},              // kept and taken back
             Case{"7508 9540 8102", std::nullopt},                   // no output at all
             Case{"8501 7508 9540 9102", std::nullopt},              // numbered reports
             Case{"7508 97ffffffff 9102", std::nullopt},             // larger than any report
             Case{"77ffffffff 97ffffffff 9102 9102", std::nullopt},  //
             Case{"7508 9540 9102 b4", std::nullopt},                // nothing to take back
             Case{"7508 9540 9102 97ffff", std::nullopt},            // cut off
             Case{"", std::nullopt},
         }) {
        std::string digits = descriptor;
        std::erase(digits, ' ');
        EXPECT_EQ(described_output_size(*from_hex(digits)), size) << descriptor;
    }
}

}  // namespace
}  // namespace pelisto::accessory_helper
